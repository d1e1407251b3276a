/** Letters of their own to Unicode, but not to most people who search for them. */
const PLAIN: Readonly<Record<string, string>> = {
  ı: "i",
  ø: "o",
  ł: "l",
  đ: "d",
  ð: "d",
  þ: "th",
  æ: "ae",
  œ: "oe",
  ß: "ss",
};

/** A text as people type it who search for it: without accents and capitals. */
export function plainLetters(text: string): string {
  const isAscii = !/[^\p{ASCII}]/u.test(text);
  if (isAscii) return text.toLowerCase();
  return text
    .normalize("NFD")
    .replace(/\p{M}/gu, "")
    .toLowerCase()
    .replace(/[ıøłđðþæœß]/g, (letter) => PLAIN[letter] ?? letter);
}
