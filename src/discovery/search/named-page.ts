import { inAppPathFromUrl } from "@/device/in-app-path";
import type { RepoAddress } from "@/events/coordinates";
import { withoutNostrScheme } from "@/lib/identifier-patterns";
import { classifyIdentifier, pubkeyFromIdentifier } from "@/links/classify-identifier";
import { decodePathSegment, encodePathSegment, pathSegments } from "@/links/path-segments";
import { buildUserPath } from "@/links/person-identifier";
import { buildRepositoryPath } from "@/links/repository-path";
import { repositoryNamedIn } from "@/repo/finding/repository-reference";

export interface NamedPage {
  readonly path: string;
  /** The text says by itself where it leads: no relay finds more by it, or has to hear of a private repository. */
  readonly isAddress: boolean;
  /** What the page shows, where the text tells. */
  readonly repository?: RepoAddress;
  readonly person?: string;
}

/** The page that a text names by itself: it is an identifier, or the address of a repository or a page of this client. */
export function pageNamedBy(query: string): NamedPage | undefined {
  const ownPath = inAppPathFromUrl(query);
  if (ownPath !== undefined) return { ...shownAt(ownPath), path: ownPath, isAddress: true };
  const thing = classifyIdentifier(query);
  switch (thing?.type) {
    case "person":
      return { path: buildUserPath(thing.pubkey), isAddress: false, person: thing.pubkey };
    case "repository":
      return repositoryPage(thing.pointer, thing.pointer.relays);
    case "event":
    case "address":
      return { path: `/${encodePathSegment(withoutNostrScheme(query))}`, isAddress: true };
    case "name":
      return isSurelyName(thing.nip05) ? { path: `/${thing.nip05}`, isAddress: false } : undefined;
  }
  const found = repositoryNamedIn(query.replace(/^(https?:.*)\.git$/i, "$1")); // servers that hold it add that
  if (found?.type === "npub") return repositoryPage(found, found.relayHints);
  if (found && (isSurelyName(found.nip05) || /^nostr:/i.test(query))) {
    const path = buildRepositoryPath("", found.identifier, found.relayHints, found.nip05); // its page looks the name up
    return { path, isAddress: true };
  }
  // In quotes, or within another client's link.
  const identifier = /^\S*?\b((?:npub|nprofile|note|nevent)1[a-z0-9]+)\b\S*$/i.exec(query)?.[1];
  return identifier === undefined || identifier === query ? undefined : pageNamedBy(identifier);
}

function shownAt(ownPath: string): Pick<NamedPage, "repository" | "person"> {
  const path = ownPath.replace(/[?#].*/, "");
  const repository = repositoryNamedIn(path);
  if (repository?.type === "npub") return { repository };
  const person = pubkeyFromIdentifier(decodePathSegment(pathSegments(path).join("/")));
  return person === undefined ? {} : { person };
}

/** Many a word with a dot in it could be a domain. */
const isSurelyName = (nip05: string) => !nip05.startsWith("_@");

function repositoryPage(repository: RepoAddress, relays?: readonly string[]): NamedPage {
  const path = buildRepositoryPath(repository.pubkey, repository.identifier, relays);
  return { path, isAddress: true, repository };
}
