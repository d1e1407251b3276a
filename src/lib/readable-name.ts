/** Signs that nobody sees, and that have browsers write what follows from right to left: "evil" reads as "live". */
export const TURNING_SIGNS = /[\u202a-\u202e\u2066-\u2069]/g;

/** A name of blanks and signs without any shape would leave nothing to read or to press. */
const VISIBLE_SIGN = /[^\p{Default_Ignorable_Code_Point}\p{Z}\p{C}\u2800]/u;

/** For names and titles, which nobody needs to the letter. Empty when nobody would see anything of it. */
export function readableName(text: string): string {
  return VISIBLE_SIGN.test(text) ? text.replace(TURNING_SIGNS, "").trim() : "";
}
