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

interface Version {
  name: string;
  parts: number[] | undefined;
}

function compareVersions(a: Version, b: Version): number {
  if (!a.parts || !b.parts) return compareNames(b.name, a.name);
  for (let position = 0; position < Math.max(a.parts.length, b.parts.length); position += 1) {
    const difference = (b.parts[position] ?? 0) - (a.parts[position] ?? 0);
    if (difference !== 0) return difference;
  }
  return 0;
}

/** Higher versions first, and names that are no versions backwards. */
export function sortByVersion<Item extends { readonly name: string }>(items: readonly Item[]): Item[] {
  return items
    .map((item) => ({ item, name: item.name, parts: parseVersionParts(item.name) }))
    .sort(compareVersions)
    .map(({ item }) => item);
}
