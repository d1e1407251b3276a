import { decode } from "nostr-tools/nip19";
import { IN_APP_HOSTS } from "@/device/built-in-services";
import { decodeRepoCoordinate, repoCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { emptyUpstreamEntry, looksLikeGitUrl, type UpstreamEntry } from "@/events/repository/upstreams";
import { parseUrl } from "@/lib/url-text";
import { isKnownGitHost } from "@/links/clone-url-text";
import { buildNostrCloneUrl } from "@/links/nostr-clone-url";
import { decodePathSegment, pathSegments } from "@/links/path-segments";
import { isRelayHostSegment } from "@/links/relay-segment";
import { parseRepositoryPath } from "@/links/repository-path";

/** A repository whose owner is known by name: the name has to be looked up first. */
export interface PendingNip05Upstream {
  readonly nip05: string;
  readonly identifier: string;
  readonly relayHint: string;
  readonly gitUrl: string;
}

/** What a pasted text says of the repository that another one was forked from. */
export interface UpstreamReference {
  readonly upstream: UpstreamEntry;
  readonly pendingNip05?: PendingNip05Upstream | undefined;
}

type Candidate =
  | { readonly pubkey: string; readonly identifier: string; readonly relayHint?: string | undefined }
  | { readonly nip05: string; readonly identifier: string; readonly relayHint?: string | undefined };

/** Reads whatever people have at hand: an naddr, a clone URL, a page's address, a coordinate, a git remote, or two of them. */
export function parseUpstreamReference(input: string): UpstreamReference {
  const text = input.trim();
  if (text === "") return { upstream: emptyUpstreamEntry };
  const found = parseNaddr(text) ?? parseNostrUrl(text) ?? parseCoordinate(text) ?? parseWebAddress(text);
  const gitUrl = extractGitUrl(text, found !== undefined);
  if (!found) return { upstream: { ...emptyUpstreamEntry, gitUrl } };
  const relayHint = found.relayHint ?? "";
  if ("nip05" in found)
    return {
      upstream: { ...emptyUpstreamEntry, relayHint, gitUrl },
      pendingNip05: { nip05: found.nip05, identifier: found.identifier, relayHint, gitUrl },
    };
  const { pubkey, identifier } = found;
  return {
    upstream: { repository: repoCoordinate(pubkey, identifier), relayHint, authorPubkey: pubkey, gitUrl },
  };
}

/** The text that reads as this entry. */
export function formatUpstreamInput({ repository = "", relayHint, gitUrl }: UpstreamEntry): string {
  const decoded = decodeRepoCoordinate(repository);
  const link = decoded
    ? buildNostrCloneUrl(decoded.pubkey, decoded.identifier, relayHint ? [relayHint] : [])
    : repository;
  return [link, gitUrl].filter(Boolean).join(" ");
}

function parseNaddr(text: string): Candidate | undefined {
  const naddr = /\bnaddr1[02-9ac-hj-np-z]+\b/i.exec(text)?.[0];
  if (!naddr) return undefined;
  try {
    const decoded = decode(naddr.toLowerCase());
    if (decoded.type !== "naddr" || decoded.data.kind !== REPO_ANNOUNCEMENT_KIND) return undefined;
    const { pubkey, identifier, relays } = decoded.data;
    return { pubkey, identifier, relayHint: relays?.[0] };
  } catch {
    return undefined;
  }
}

function parseNostrUrl(text: string): Candidate | undefined {
  const address = /\bnostr:\/\/(\S+)/i.exec(text)?.[1];
  return address === undefined ? undefined : findRepositoryIn(address.replace(/[?#].*/, ""));
}

function parseCoordinate(text: string): Candidate | undefined {
  return decodeRepoCoordinate(text.split("|", 1)[0]?.trim());
}

function parseWebAddress(text: string): Candidate | undefined {
  for (const word of text.split(/[\s()<>]+/)) {
    const url = word.includes("://") ? parseUrl(word) : undefined;
    const isOwnHost = !url || IN_APP_HOSTS.has(url.host.toLowerCase());
    const path = url ? url.pathname : word;
    const isPage = url ? /^https?:$/.test(url.protocol) && !path.endsWith(".git") : !word.includes("://");
    const found = isPage ? findRepositoryIn(isOwnHost ? withoutProductPrefix(path) : path) : undefined;
    // There, "ada.quill" is a user and no domain.
    const isUserOfGitHost = url && found && "nip05" in found && isKnownGitHost(url.host);
    if (found && !isUserOfGitHost) return found;
  }
  return undefined;
}

/** Earlier addresses of this client had a letter before the owner. */
function withoutProductPrefix(path: string): string {
  const segments = pathSegments(path);
  if (IN_APP_HOSTS.has(segments[0]?.toLowerCase() ?? "")) segments.shift();
  if (segments[0] === "r" || segments[0] === "p") segments.shift();
  return segments.join("/");
}

/** Other clients put words of their own before and after owner, relay and name. */
function findRepositoryIn(path: string): Candidate | undefined {
  const segments = pathSegments(path);
  for (let start = 0; start < segments.length - 1; start++) {
    const hasRelay = isRelayHostSegment(decodePathSegment(segments[start + 1] ?? ""));
    for (const length of hasRelay ? [3, 2] : [2]) {
      const route = parseRepositoryPath(segments.slice(start, start + length).join("/"));
      if (!route) continue;
      const relayHint = route.relayHints[0];
      return route.type === "npub"
        ? { pubkey: route.pubkey, identifier: route.identifier, relayHint }
        : { nip05: route.nip05, identifier: route.identifier, relayHint };
    }
  }
  return undefined;
}

/** Beside a reference, only what is certainly a git remote counts: any other address may be that reference itself. */
function extractGitUrl(text: string, hasReference: boolean): string {
  const match = /\b(?:https?|ssh|git):\/\/\S+|\bgit@\S+/i.exec(text)?.[0].replace(/[),.;]+$/, "") ?? "";
  const isRemote = looksLikeGitUrl(match) && (!hasReference || /\.git(?:\?|$)/.test(match));
  return isRemote ? match : "";
}
