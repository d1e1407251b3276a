import { decodeRepoCoordinate, repoCoordinate } from "@/events/coordinates";
import { emptyUpstreamEntry, looksLikeGitUrl, type UpstreamEntry } from "@/events/repository/upstreams";
import { buildNostrCloneUrl } from "@/links/nostr-clone-url";
import { repositoryNamedIn } from "@/repo/finding/repository-reference";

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

/** Reads whatever names a repository, a git remote, or both. */
export function parseUpstreamReference(input: string): UpstreamReference {
  const text = input.trim();
  if (text === "") return { upstream: emptyUpstreamEntry };
  const found = repositoryNamedIn(text);
  const gitUrl = extractGitUrl(text, found !== undefined);
  if (!found) return { upstream: { ...emptyUpstreamEntry, gitUrl } };
  const [relayHint = ""] = found.relayHints;
  if (found.type === "nip05")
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

/** Beside a reference, only what is certainly a git remote counts: any other address may be that reference itself. */
function extractGitUrl(text: string, hasReference: boolean): string {
  const match = /\b(?:https?|ssh|git):\/\/\S+|\bgit@\S+/i.exec(text)?.[0].replace(/[),.;]+$/, "") ?? "";
  const isRemote = looksLikeGitUrl(match) && (!hasReference || /\.git(?:\?|$)/.test(match));
  return isRemote ? match : "";
}
