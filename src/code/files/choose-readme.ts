import { fileKindFromPath } from "@/lib/file-kind";
import type { FileEntry, LinkEntry, TreeListingEntry } from "./tree-listing";

/** These go before translations and other texts whose name only begins so. */
const PLAIN_NAMES = [
  "readme.md",
  "readme.markdown",
  "readme",
  "readme.txt",
  "readme.rst",
  "readme.adoc",
  "readme.org",
];

/** The file that introduces a directory. A banner for it may come first in the list, but is no text. */
export function chooseReadme(listing: readonly TreeListingEntry[]): FileEntry | LinkEntry | undefined {
  const candidates = listing.filter((entry): entry is FileEntry | LinkEntry => {
    const kind = fileKindFromPath(entry.name)?.kind;
    const isFile = entry.type === "file" || entry.type === "link";
    return isFile && /^readme/i.test(entry.name) && (kind === undefined || kind === "markdown");
  });
  const [plain] = PLAIN_NAMES.flatMap((plainName) =>
    candidates.filter(({ name }) => name.toLowerCase() === plainName),
  );
  return plain ?? candidates[0];
}
