const PLAIN_ORDER = " _-,;:!?.'\"()[]{}@*/\\&#%`^+<=>|~$0123456789abcdefghijklmnopqrstuvwxyz";

/** The place of each plain character in the order, by its code; capitals stand with their small letters. */
const places = new Uint8Array(127);
for (let place = 0; place < PLAIN_ORDER.length; place++) {
  const character = PLAIN_ORDER.charAt(place);
  places[character.charCodeAt(0)] = place + 1;
  places[character.toUpperCase().charCodeAt(0)] = place + 1;
}

let collator: Intl.Collator | undefined;

/**
 * As people sort names, and the same on every device. The first comparison by the browser takes some 10 ms, which most
 * pages don't have to wait for: nearly all names are plain.
 */
export function compareNames(a: string, b: string): number {
  let capitals = 0;
  const length = Math.max(a.length, b.length);
  for (let i = 0; i < length; i++) {
    const codeOfA = a.charCodeAt(i);
    const codeOfB = b.charCodeAt(i);
    const placeOfA = i < a.length ? places[codeOfA] : -1;
    const placeOfB = i < b.length ? places[codeOfB] : -1;
    if (!placeOfA || !placeOfB) {
      collator ??= new Intl.Collator("en");
      return collator.compare(a, b);
    }
    if (placeOfA !== placeOfB) return placeOfA - placeOfB;
    capitals ||= codeOfB - codeOfA; // small letters go first
  }
  return capitals;
}
