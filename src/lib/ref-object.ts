interface RefPlace {
  readonly commitId: string;
  readonly tagId?: string;
}

/** The object that a ref names by itself: an annotated tag, not its commit. */
export function objectIdOf(ref: RefPlace): string;
export function objectIdOf(ref: RefPlace | undefined): string | undefined;
export function objectIdOf(ref: RefPlace | undefined): string | undefined {
  return ref?.tagId ?? ref?.commitId;
}
