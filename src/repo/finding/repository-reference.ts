/*
 * Four readers are tried in a fixed order and the first route wins, so an naddr anywhere in the
 * text goes before a web address beside it. The nostr and web readers strip what surrounds a path
 * and hand it to findInPath, which moves along the segments until parseRepositoryPath accepts a
 * stretch of them. Text that fits no form gives undefined.
 */
import { IN_APP_HOSTS } from "@/device/built-in-services";
import { decodeRepoCoordinate } from "@/events/coordinates";
import { parseUrl } from "@/lib/url-text";
import { classifyIdentifier } from "@/links/classify-identifier";
import { isKnownGitHost } from "@/links/clone-url-text";
import { decodePathSegment, pathSegments } from "@/links/path-segments";
import { isRelayHostSegment } from "@/links/relay-segment";
import { parseRepositoryPath, type RepositoryRoute } from "@/links/repository-path";

/** Finds the repository that a text names, in whatever form people have at hand: an naddr, a clone URL, a page's address, a coordinate. */
export function repositoryNamedIn(text: string): RepositoryRoute | undefined {
  return readNaddr(text) ?? readNostrUrl(text) ?? readCoordinate(text) ?? readWebAddress(text);
}

function readNaddr(text: string): RepositoryRoute | undefined {
  // The characters after "naddr1" are those of bech32, which lacks 1, b, i and o; punctuation
  // around the code stays out of the match.
  const thing = classifyIdentifier(/\bnaddr1[02-9ac-hj-np-z]+\b/i.exec(text)?.[0] ?? "");
  if (thing?.type !== "repository") return undefined;
  const { pubkey, identifier, relays = [] } = thing.pointer;
  return { type: "npub", pubkey, identifier, relayHints: relays };
}

function readNostrUrl(text: string): RepositoryRoute | undefined {
  const address = /\bnostr:\/\/(\S+)/i.exec(text)?.[1];
  // A query or fragment would otherwise stick to the last segment and become part of the name.
  return address === undefined ? undefined : findInPath(address.replace(/[?#].*/, ""));
}

function readCoordinate(text: string): RepositoryRoute | undefined {
  // Only what stands before the first "|" is decoded.
  const repository = decodeRepoCoordinate(text.split("|", 1)[0]?.trim());
  return repository && { type: "npub", ...repository, relayHints: [] };
}

function readWebAddress(text: string): RepositoryRoute | undefined {
  // Splitting at brackets as well as spaces frees the address in a Markdown link or between angle
  // brackets.
  for (const word of text.split(/[\s()<>]+/)) {
    const url = word.includes("://") ? parseUrl(word) : undefined;
    const isOwnHost = !url || IN_APP_HOSTS.has(url.host.toLowerCase());
    const path = url ? url.pathname : word;
    // With a scheme, only http and https count, and no path ending in ".git"; a word with "://"
    // that can't be parsed is passed over.
    const isPage = url ? /^https?:$/.test(url.protocol) && !path.endsWith(".git") : !word.includes("://");
    const found = isPage ? findInPath(isOwnHost ? withoutProductPrefix(path) : path) : undefined;
    // There, "ada.quill" is a user and no domain.
    const isUserOfGitHost = url && found?.type === "nip05" && isKnownGitHost(url.host);
    if (found && !isUserOfGitHost) return found;
  }
  return undefined;
}

/** Earlier addresses of this client had a letter before the owner. */
function withoutProductPrefix(path: string): string {
  const segments = pathSegments(path);
  // The host has to go first, or the letter behind it isn't seen: host/r/owner/name becomes
  // owner/name.
  if (IN_APP_HOSTS.has(segments[0]?.toLowerCase() ?? "")) segments.shift();
  if (segments[0] === "r" || segments[0] === "p") segments.shift();
  return segments.join("/");
}

/** Other clients put words of their own before and after owner, relay and name. */
function findInPath(path: string): RepositoryRoute | undefined {
  const segments = pathSegments(path);
  for (let start = 0; start < segments.length - 1; start++) {
    const hasRelay = isRelayHostSegment(decodePathSegment(segments[start + 1] ?? ""));
    // For owner/relay/name all three are tried first, as owner/relay alone could pass for an owner
    // and a name.
    for (const length of hasRelay ? [3, 2] : [2]) {
      const route = parseRepositoryPath(segments.slice(start, start + length).join("/"));
      if (route) return route;
    }
  }
  return undefined;
}
