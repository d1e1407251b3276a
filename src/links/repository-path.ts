import { isHex64 } from "@/lib/identifier-patterns";
import { unique } from "@/lib/sets";
import { classifyIdentifier } from "./classify-identifier";
import { isNoteOrNeventSegment } from "./event-reference";
import { decodePathSegment, encodePathSegment, pathSegments } from "./path-segments";
import { ownerPathSegment } from "./person-identifier";
import {
  firstLinkRelay,
  isRelayHostSegment,
  relaySegmentFromUrl,
  relayUrlFromSegment,
} from "./relay-segment";
import { REPO_SUBPAGE_SEGMENTS } from "./repository-sub-page";

/** The name of a repository in a path, and the relays that stand before it. */
interface HintedIdentifier {
  readonly identifier: string;
  readonly relayHints: readonly string[];
}

/** Which repository a path names. A name has to be looked up before its owner is known. */
export type RepositoryRoute =
  | ({ readonly type: "npub"; readonly pubkey: string } & HintedIdentifier)
  | ({ readonly type: "nip05"; readonly nip05: string } & HintedIdentifier);

/** A repository may be called like one of its own pages: with a letter escaped, "tree" is read as a name. */
function encodeIdentifier(identifier: string): string {
  const encoded = encodePathSegment(identifier);
  if (!REPO_SUBPAGE_SEGMENTS.has(encoded)) return encoded;
  return `%${encoded.charCodeAt(0).toString(16)}${encoded.slice(1)}`;
}

/** `nip05` only when it is verified for the owner. */
export function buildRepositoryPath(
  pubkey: string,
  identifier: string,
  relayUrls: readonly string[] = [],
  nip05?: string,
): string {
  const relay = firstLinkRelay(relayUrls);
  const segments = [ownerPathSegment(pubkey, nip05), encodeIdentifier(identifier)];
  if (relay) segments.splice(1, 0, relaySegmentFromUrl(relay));
  return `/${segments.join("/")}`;
}

/** The part of a path that names the repository, without the page that follows. */
export function repositoryRootPath(path: string): string {
  const segments = pathSegments(path);
  const subPage = segments.findIndex((segment) => REPO_SUBPAGE_SEGMENTS.has(segment));
  if (subPage >= 0) return segments.slice(0, subPage).join("/");
  const last = segments.at(-1) ?? "";
  return (isHex64(last) || isNoteOrNeventSegment(last) ? segments.slice(0, -1) : segments).join("/");
}

/** The page within the repository: empty, or beginning with a slash. */
export function repositoryPageSuffix(path: string): string {
  const root = repositoryRootPath(path);
  const page = pathSegments(path).slice(pathSegments(root).length);
  return page.map((segment) => `/${segment}`).join("");
}

/** Reads the decoded segments after the owner. */
function parseRelayHintAndIdentifier(segments: readonly string[]): HintedIdentifier | undefined {
  const [first, second] = segments;
  if (first === undefined) return undefined;
  const read = (relaySegment: string, rest: readonly string[]) => {
    const relay = relayUrlFromSegment(relaySegment);
    return { relayHints: relay ? [relay] : [], identifier: rest.join("/") };
  };
  // A relay typed as a URL falls apart at its double slash.
  if (/^wss?:$/.test(first) && second !== undefined) return read(`${first}//${second}`, segments.slice(2));
  if (second !== undefined && isRelayHostSegment(first)) return read(first, segments.slice(1));
  return { relayHints: [], identifier: segments.join("/") };
}

export function parseRepositoryPath(path: string): RepositoryRoute | undefined {
  const [owner, ...rest] = pathSegments(repositoryRootPath(path)).map(decodePathSegment);
  const address = parseRelayHintAndIdentifier(rest);
  if (owner === undefined || !address) return undefined;

  const named = classifyIdentifier(owner);
  if (named?.type === "name") return { type: "nip05", nip05: named.nip05, ...address };
  if (named?.type !== "person") return undefined;
  const hints = named.relays.flatMap((relay) => relayUrlFromSegment(relay) ?? []);
  const relayHints = unique([...address.relayHints, ...hints]);
  return { type: "npub", pubkey: named.pubkey, identifier: address.identifier, relayHints };
}
