/** A text as people type it who search for it: without accents and capitals. */
export function plainLetters(text: string): string {
  const isAscii = !/[^\p{ASCII}]/u.test(text);
  return (isAscii ? text : text.normalize("NFD").replace(/\p{M}/gu, "")).toLowerCase();
}
