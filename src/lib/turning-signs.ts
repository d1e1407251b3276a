/** Signs that nobody sees, and that have browsers write what follows from right to left: "evil" reads as "live". */
export const TURNING_SIGNS = /[\u202a-\u202e\u2066-\u2069]/g;

/** For names and titles, which nobody needs to the letter. */
export function withoutTurningSigns(text: string): string {
  return text.replace(TURNING_SIGNS, "");
}
