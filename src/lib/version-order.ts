import { compareNames } from "./name-order";

/** The numbers of a version such as "v1.10.0"; undefined for any other name. */
function parseVersionParts(name: string): number[] | undefined {
  const version = name.replace(/^v/i, "");
  if (!/^\d/.test(version)) return undefined;
  return version.split(".").map((part) => Number.parseInt(part, 10) || 0);
}

/** How people write a version. */
export function withVersionPrefix(version: string): string {
  return /^v/i.test(version) ? version : `v${version}`;
}

/** Sorts higher versions first, and names that are no versions backwards. */
export function compareVersions(a: string, b: string): number {
  const [partsOfA, partsOfB] = [parseVersionParts(a), parseVersionParts(b)];
  if (!partsOfA || !partsOfB) return compareNames(b, a);
  for (let position = 0; position < Math.max(partsOfA.length, partsOfB.length); position += 1) {
    const difference = (partsOfB[position] ?? 0) - (partsOfA[position] ?? 0);
    if (difference !== 0) return difference;
  }
  return 0;
}
