import { inAppPathFromUrl } from "@/device/in-app-path";
import type { RepoAddress } from "@/events/coordinates";
import { withoutNostrScheme } from "@/lib/identifier-patterns";
import { classifyIdentifier } from "@/links/classify-identifier";
import { decodePathSegment, encodePathSegment, pathSegments } from "@/links/path-segments";
import { buildUserPath } from "@/links/person-identifier";
import { buildRepositoryPath } from "@/links/repository-path";
import { repositoryNamedIn } from "@/repo/finding/repository-reference";

export interface NamedPage {
  readonly path: string;
  /** What the page shows, where the text tells. */
  readonly repository?: RepoAddress;
  readonly person?: string;
}

/** The page that a text names by itself: it is an identifier, or the address of a repository or a page of this client. */
export function pageNamedBy(query: string): NamedPage | undefined {
  const ownPath = inAppPathFromUrl(query);
  if (ownPath !== undefined) {
    const [first = "", ...others] = pathSegments(ownPath);
    const named = pageNamedBy(others.length > 0 ? ownPath : decodePathSegment(first));
    return named && { ...named, path: ownPath };
  }
  const thing = classifyIdentifier(query);
  switch (thing?.type) {
    case "person":
      return { path: buildUserPath(thing.pubkey), person: thing.pubkey };
    case "repository":
      return repositoryPage(thing.pointer, thing.pointer.relays);
    case "event":
    case "address":
      return { path: `/${encodePathSegment(withoutNostrScheme(query))}` };
    case "name":
      return isSurelyName(thing.nip05) ? { path: `/${thing.nip05}` } : undefined;
  }
  const found = repositoryNamedIn(query);
  if (found?.type === "npub") return repositoryPage(found, found.relayHints);
  if (!found || !(isSurelyName(found.nip05) || /^nostr:/i.test(query))) return undefined;
  return { path: buildRepositoryPath("", found.identifier, found.relayHints, found.nip05) }; // its page looks the name up
}

/** Many a word with a dot in it could be a domain. */
const isSurelyName = (nip05: string) => !nip05.startsWith("_@");

function repositoryPage(repository: RepoAddress, relays?: readonly string[]): NamedPage {
  return { path: buildRepositoryPath(repository.pubkey, repository.identifier, relays), repository };
}
