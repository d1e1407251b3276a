import type { NostrEvent } from "nostr-tools/pure";
import { unique } from "@/lib/sets";
import { REPO_ANNOUNCEMENT_KIND } from "./event-kinds";
import { tagValue } from "./tag-values";

/** The address of a repository, as it stands in tags. Text from outside becomes one by `toRepoCoordinate`. */
export type RepoCoordinate = `${typeof REPO_ANNOUNCEMENT_KIND}:${string}`;

/** Whose repository it is, and what its owner calls it in its address. */
export interface RepoAddress {
  readonly pubkey: string;
  readonly identifier: string;
}

export function repoCoordinate(pubkey: string, identifier: string): RepoCoordinate {
  return `${REPO_ANNOUNCEMENT_KIND}:${pubkey}:${identifier}`;
}

export function announcementCoordinate(announcement: NostrEvent): RepoCoordinate {
  return repoCoordinate(announcement.pubkey, tagValue(announcement, "d") ?? "");
}

/** Reads a coordinate of any kind. Its identifier may hold colons; its key may be written in capitals. */
export function parseCoordinate(text: string): (RepoAddress & { readonly kind: number }) | undefined {
  const [, kind, pubkey, identifier] = /^([1-9]\d*):([0-9a-f]{64}):(.+)$/is.exec(text) ?? [];
  return pubkey && identifier ? { kind: Number(kind), pubkey: pubkey.toLowerCase(), identifier } : undefined;
}

/** Nothing when the text names no repository. */
export function decodeRepoCoordinate(text: string | undefined): RepoAddress | undefined {
  const address = parseCoordinate(text ?? "");
  if (address?.kind !== REPO_ANNOUNCEMENT_KIND) return undefined;
  return { pubkey: address.pubkey, identifier: address.identifier };
}

/** The one way to write what the text names: however it is written there, it compares as the same repository. */
export function toRepoCoordinate(text: string | undefined): RepoCoordinate | undefined {
  const address = decodeRepoCoordinate(text);
  return address && repoCoordinate(address.pubkey, address.identifier);
}

/** Some formats take a coordinate in this form only. */
export function isRepoCoordinate(text: string): text is RepoCoordinate {
  return toRepoCoordinate(text) === text;
}

/** Those of the texts that name repositories, each once. */
export function repoCoordinatesIn(texts: readonly string[]): RepoCoordinate[] {
  return unique(texts.flatMap((text) => toRepoCoordinate(text) ?? []));
}

/** Who announced the repositories. */
export function repositoryOwners(coordinates: Iterable<RepoCoordinate>): string[] {
  return unique([...coordinates].flatMap((coordinate) => decodeRepoCoordinate(coordinate)?.pubkey ?? []));
}
