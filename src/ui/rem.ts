/** A length of so many pixels for those who read text at its usual size; it grows with the text. */
export function rem(pixels: number): string {
  return `${pixels / 16}rem`;
}

/** The other way round, for what was measured. */
export function atUsualSize(pixels: number): number {
  return (pixels * 16) / Number.parseFloat(getComputedStyle(document.documentElement).fontSize);
}
