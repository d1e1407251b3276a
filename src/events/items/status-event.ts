/*
 * Builds the events that set the status of an item and reads a status name back from an event
 * kind. One table leads from names to kinds and a smaller one back again. MergedStatusFactory has
 * no template of its own: it packs the merge commit and the patches into extra tags and hands them
 * to StatusEventFactory with the resolved kind. The result is an unsigned template; the signer's
 * key is passed in only to leave that person out of the people named.
 */
import type { EventFactory } from "applesauce-core/factories";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { type RepoCoordinate, repositoryOwners } from "@/events/coordinates";
import {
  STATUS_CLOSED_KIND,
  STATUS_DRAFT_KIND,
  STATUS_KIND_SET,
  STATUS_OPEN_KIND,
  STATUS_RESOLVED_KIND,
} from "@/events/event-kinds";
import { newTemplate } from "@/events/event-template";
import { peopleTags, repositoryTags } from "@/events/pointer-tags";

export type StatusName = "open" | "resolved" | "closed" | "draft";

export const STATUS_KIND_BY_STATUS: Readonly<Record<StatusName, number>> = {
  open: STATUS_OPEN_KIND,
  resolved: STATUS_RESOLVED_KIND,
  closed: STATUS_CLOSED_KIND,
  draft: STATUS_DRAFT_KIND,
};

/**
 * Open has no entry here, because the lookup below falls back to it.
 */
const STATUS_BY_KIND = new Map<number, StatusName>([
  [STATUS_RESOLVED_KIND, "resolved"],
  [STATUS_CLOSED_KIND, "closed"],
  [STATUS_DRAFT_KIND, "draft"],
]);

/**
 * A kind that is no status at all also comes out as "open", so callers that can meet other kinds
 * need isStatusEvent first.
 */
export function statusNameFromKind(kind: number): StatusName {
  return STATUS_BY_KIND.get(kind) ?? "open";
}

export const isStatusEvent = ({ kind }: { kind: number }) => STATUS_KIND_SET.has(kind);

/** What a status is about. */
export type StatusTarget = Pick<NostrEvent, "id" | "pubkey" | "kind">;

interface StatusEventOptions {
  alt?: string;
  content?: string;
  extraTags?: string[][];
}

export const StatusEventFactory = {
  /** Names the item's author and the repositories' owners, so that they hear of it, but not the signer. */
  create(
    kind: number,
    root: StatusTarget,
    repoCoords: readonly RepoCoordinate[],
    signerPubkey: string,
    { alt = "Status change", content = "", extraTags = [] }: StatusEventOptions = {},
  ): EventFactory {
    // The same person may stand here twice, as author and as owner; peopleTags drops the repeats.
    const notified = [root.pubkey, ...repositoryOwners(repoCoords)];
    const tags = [
      ["e", root.id, "", "root"],
      ...repositoryTags(repoCoords),
      ["alt", alt],
      ...peopleTags(notified.filter((pubkey) => pubkey !== signerPubkey)),
      ...extraTags,
      ["k", String(root.kind)], // who follows somebody's activity goes by that
    ];
    return newTemplate(kind, tags, content);
  },
};

export const MergedStatusFactory = {
  /** Says which commit of the branch merged the item, and for a series which of its patches. */
  create(
    root: StatusTarget,
    repoCoords: readonly RepoCoordinate[],
    signerPubkey: string,
    mergeCommit: string,
    patches: readonly { id: string; pubkey: string }[] = [],
  ): EventFactory {
    // The authors of the patches stand only inside the "q" tags, so they get no "p" tag from here.
    // Without patches just the two commit tags remain.
    const extraTags = [
      ["merge-commit", mergeCommit],
      ["r", mergeCommit],
      ...patches.map(({ id, pubkey }) => ["q", id, "", pubkey]),
    ];
    return StatusEventFactory.create(STATUS_RESOLVED_KIND, root, repoCoords, signerPubkey, { extraTags });
  },
};
