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

/** A text as people type it who search for it: without accents, capitals and signs that nobody sees. */
export function plainLetters(text: string): string {
  const isAscii = !/[^\p{ASCII}]/u.test(text);
  if (isAscii) return text.toLowerCase();
  return text
    .normalize("NFD")
    .replace(/\p{M}|\p{Default_Ignorable_Code_Point}/gu, "")
    .toLowerCase()
    .replace(/[ıøłđðþæœß]/g, (letter) => PLAIN[letter] ?? letter);
}

/** Rare, Cyrillic and Greek letters, each above the Latin one that it looks like, small or as a capital. */
const OTHER_SCRIPTS = "ɑɡԁԛԝӏавеѕіјкмнорстухһαβεζηικμνορτυχ";
const AS_LATIN = "agdqwiabesijkmhopctyxhabezhikmnoptyx";
const ANY_OTHER_SCRIPT = new RegExp(`[${OTHER_SCRIPTS}]`, "g");

const ALIKE: Readonly<Record<string, string>> = { l: "i", "1": "i", "0": "o", rn: "m", vv: "w" };

/** The same text for all names that people take for one another at a glance. */
export function asItLooks(name: string): string {
  const latin = plainLetters(name.normalize("NFKD"))
    .replace(ANY_OTHER_SCRIPT, (letter) => AS_LATIN[OTHER_SCRIPTS.indexOf(letter)] ?? letter)
    .replace(/[^\p{L}\p{N}]/gu, "");
  return latin.replace(/[l10]|rn|vv/g, (sign) => ALIKE[sign] ?? sign) || name;
}
