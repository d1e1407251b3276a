import { decodePathSegment, singleLeadingSlash } from "@/links/path-segments";
import { FORMER_PULL_REQUEST_WORDS, REPO_SUBPAGE_SEGMENTS } from "@/links/repository-sub-page";

/** Where an old address leads today. */
export type LegacyDestination =
  | { kind: "redirect"; to: string }
  /** A repository named by its naddr: its path is only known once that is decoded. */
  | { kind: "naddr"; naddr: string; subPath: string };

/** Pull requests once stood under other words. Only the word that begins the page is one, not a folder named so. */
function withCurrentPullRequestWord(path: string): string {
  const segments = path.split("/");
  const page = segments.findIndex((segment, position) => position > 0 && REPO_SUBPAGE_SEGMENTS.has(segment));
  const isOldWord = FORMER_PULL_REQUEST_WORDS.has(segments[page] ?? "");
  return isOldWord && page < segments.length - 1 ? segments.with(page, "prs").join("/") : path;
}

function searchPath(query: string, search: string, hash: string): string {
  const parameters = new URLSearchParams(search);
  parameters.set("q", decodePathSegment(query));
  return `/search?${parameters}${hash}`;
}

/** Null for an address that is in use today. */
export function legacyDestination(path: string, search: string, hash: string): LegacyDestination | null {
  const redirect = (to: string): LegacyDestination => ({ kind: "redirect", to });
  const address = path.replace(/^\//, "");
  if (/^[rpe]\//.test(address)) return redirect(singleLeadingSlash(address.slice(2)) + search + hash);
  const query = /^(?:repo|search)\/(.+)$/s.exec(address)?.[1];
  if (query) return redirect(searchPath(query, search, hash));
  if (/^repos(\/|$)/.test(address)) return redirect(`/search${search}${hash}`);

  const current = withCurrentPullRequestWord(address);
  if (/^naddr1[^/]*\//i.test(current)) {
    const [naddr = "", ...subPath] = current.split("/");
    return { kind: "naddr", naddr, subPath: subPath.join("/") };
  }
  return current === address ? null : redirect(singleLeadingSlash(current) + search + hash);
}
