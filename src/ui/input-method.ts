/** Enter may only end a word that is being composed, as in Japanese. Safari tells of that by the key code alone. */
export function belongsToInputMethod({ isComposing, keyCode }: KeyboardEvent): boolean {
  return isComposing || keyCode === 229;
}
