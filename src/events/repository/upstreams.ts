/*
 * Reads the "u" tags of a repository announcement into entries and writes entries back as tags.
 * Reading files each value under either `repository` or `gitUrl` and caches the array on the
 * event, so callers share it. Writing picks the value through one helper, which also decides
 * whether an entry is blank.
 */
import { getOrComputeCachedValue } from "applesauce-core/helpers/cache";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { type RepoCoordinate, repoCoordinate, toRepoCoordinate } from "@/events/coordinates";
import { normalizeRelayUrl } from "@/lib/relay-url";

/** A repository that this one was forked from: another announced one, or any git remote. */
export interface UpstreamEntry {
  repository?: RepoCoordinate | "";
  gitUrl?: string;
  relayHint?: string;
  authorPubkey?: string;
}

/** The editor's blank row. */
export const emptyUpstreamEntry: Readonly<Required<UpstreamEntry>> = {
  repository: "",
  gitUrl: "",
  relayHint: "",
  authorPubkey: "",
};

const UpstreamsSymbol = Symbol.for("repo-ev-upstreams");

export function getRepoUpstreams(announcement: NostrEvent): UpstreamEntry[] {
  return getOrComputeCachedValue(announcement, UpstreamsSymbol, () =>
    announcement.tags.flatMap(([name, text = "", relayHint, authorPubkey]): UpstreamEntry[] => {
      if (name !== "u") return [];
      const value = text.trim();
      const hints = { ...(relayHint && { relayHint }), ...(authorPubkey && { authorPubkey }) };
      const repository = toRepoCoordinate(value);
      if (repository) return [{ repository, ...hints }];
      return looksLikeGitUrl(value) ? [{ gitUrl: value, ...hints }] : [];
    }),
  );
}

export function looksLikeGitUrl(text: string): boolean {
  if (/\s/.test(text)) return false;
  if (/^[^@]+@[^:]+:./.test(text)) return true;
  return /^(?:https?|ssh|git|file|nostr):\/\//i.test(text) && URL.canParse(text);
}

export function hasUpstreamValue(entry: UpstreamEntry): boolean {
  return upstreamValue(entry) !== "";
}

function upstreamValue(entry: UpstreamEntry): string {
  // `||` lets the blank row's empty `repository` fall through to `gitUrl`; `??` would stop at it.
  return entry.repository || entry.gitUrl?.trim() || "";
}

export function buildUpstreamTags(entries: readonly UpstreamEntry[]): string[][] {
  return entries.filter(hasUpstreamValue).map((entry) => {
    const relayHint = entry.relayHint?.trim() ?? "";
    const authorPubkey = entry.authorPubkey?.trim();
    const tag = ["u", upstreamValue(entry)];
    // Reading goes by position, so without a relay hint an empty string holds its place before the
    // author.
    if (authorPubkey) tag.push(relayHint, authorPubkey);
    else if (relayHint) tag.push(relayHint);
    return tag;
  });
}

export function upstreamMatchesRepo(
  entry: UpstreamEntry,
  pubkey: string,
  identifier: string,
  cloneUrls: readonly string[],
): boolean {
  if (entry.repository === repoCoordinate(pubkey, identifier)) return true;
  const gitUrl = normalizeRelayUrl(entry.gitUrl?.trim() ?? "");
  return gitUrl !== "" && cloneUrls.some((url) => normalizeRelayUrl(url) === gitUrl);
}
