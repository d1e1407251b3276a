import type { Model } from "applesauce-core/event-store";
import type { NostrEvent } from "nostr-tools/pure";
import type { RepositoryView } from "@/events/authority/repository-view";
import { type Judge, judgeOfCode } from "@/events/authority/who-may-change-items";
import { PATCH_PR_KINDS } from "@/events/event-kinds";
import { getPrTargetBranch } from "@/events/items/item-readers";
import { collectCloneUrls, isPatchEvent, type PatchEvent, patchEvent } from "@/events/items/patch-event";
import { buildPatchRevisions, type PatchRevisionChain } from "@/events/items/patch-revisions";
import {
  codeOfVersion,
  newestCode,
  type ProposedCode,
  pullRequestVersions,
} from "@/events/items/pull-request-versions";
import { compareEventsByTime } from "@/lib/newest-first";
import { unique } from "@/lib/sets";
import { buildItemDetail, type ItemDetail } from "@/repo/items/item-detail";
import { judgingKey } from "@/repo/items/item-repository";
import { watchItem } from "@/repo/items/watch-item";

interface Revision extends ProposedCode {
  /** In unix seconds. */
  readonly createdAt: number;
  readonly pubkey: string;
  readonly events: readonly NostrEvent[];
  /** A later one took the place of all that it has. */
  readonly superseded: boolean;
}

export interface PatchSetRevision extends Revision {
  readonly type: "patch-set";
  /** In the order in which they apply. */
  readonly patches: readonly PatchEvent[];
  /** Those, and what else was sent for this version. */
  readonly sentPatches: readonly PatchEvent[];
  /** What was sent as well, has no place among the patches, and was withdrawn by nobody. */
  readonly leftOut: readonly PatchEvent[];
  readonly isWholeOnBranchOnly: boolean;
  readonly rootPatchEvent: NostrEvent;
}

export interface PrUpdateRevision extends Revision {
  readonly type: "pr-update";
  readonly updateEvent: NostrEvent;
}

/** A version of a patch series, or a later version of a pull request. */
export type PrRevision = PatchSetRevision | PrUpdateRevision;

/** Where the newest version ends, as its author says. */
interface PrTip {
  readonly commitId: string | undefined;
  readonly explicitMergeBase: string | undefined;
  /** Further servers that may have its commits; none for a private repository, which only its own may hear of. */
  readonly cloneUrls: readonly string[];
}

/** A commit of the first version, when there is no need to show that version by itself. */
interface InitialPatchCommit {
  readonly commitId: string | undefined;
  readonly eventId: string;
  readonly subject: string;
}

/** A pull request or patch series with all that its page tells of it. */
export interface PrItem extends ItemDetail<PrRevision> {
  readonly itemType: "patch" | "pr";
  readonly targetBranch: string | undefined;
  /** Oldest first. What a pull request began with is none of them. */
  readonly revisions: readonly PrRevision[];
  readonly tip: PrTip;
  /** For a series that was sent in one go: it shows as one with the first post. */
  readonly initialPatchCommits: readonly InitialPatchCommit[] | undefined;
  readonly hasCoverLetter: boolean;
}

/** The patches of all versions, with those that were sent anew: others may follow them. None for a pull request. */
export function patchIdsOf({ revisions }: Pick<PrItem, "revisions">): string[] {
  return revisions.flatMap((version) =>
    version.type === "patch-set" ? version.sentPatches.map(({ id }) => id) : [],
  );
}

interface Versions {
  readonly revisions: readonly PrRevision[];
  readonly tip: PrTip;
}

/** Those who send a series by hand do so within a minute. */
const SENT_IN_ONE_GO_SECONDS = 60;

/**
 * A patch or pull request and all that was said about it; undefined while the event store holds none of that id. The last
 * push is given where it isn't the one that is dated last.
 */
export function prItemModel(
  rootId: string,
  open: RepositoryView,
  lastPushId?: string,
): Model<PrItem | undefined> {
  return watchItem(rootId, PATCH_PR_KINDS, open, (root, related, repository): PrItem => {
    const judge = judgeOfCode(repository);
    const events = related(rootId);
    const isPatch = isPatchEvent(root);
    const { revisions, tip } = isPatch
      ? patchVersions(root, (id) => related(id).patches, judge)
      : prVersions(root, events.prUpdateEvents, judge, lastPushId);
    const versionIds = revisions.flatMap(({ events }) => events.map(({ id }) => id));
    const toVersions = unique([...versionIds, ...patchIdsOf({ revisions })]).flatMap(
      (id) => related(id).comments,
    );
    const comments = unique([...events.comments, ...toVersions]).sort((a, b) => compareEventsByTime(b, a));
    const detail = buildItemDetail(root, { ...events, comments }, repository, revisions);
    const others = [...toVersions, ...revisions].map(({ pubkey }) => pubkey);
    return {
      ...detail,
      participants: unique([...detail.participants, ...others]),
      itemType: isPatch ? "patch" : "pr",
      targetBranch: getPrTargetBranch(root),
      revisions,
      tip: open.isPrivate || repository?.isPrivate ? { ...tip, cloneUrls: [] } : tip,
      ...firstPatches(root, revisions),
    };
  });
}
prItemModel.getKey = (rootId: string, open: RepositoryView, lastPushId = ""): string =>
  `${rootId} ${judgingKey(open)} ${lastPushId}`;

function patchVersions(
  root: NostrEvent,
  patchesNaming: (id: string) => readonly NostrEvent[],
  judge: Judge,
): Versions {
  const chains = buildPatchRevisions(patchEvent(root), (id) => patchesNaming(id).map(patchEvent), judge);
  const newest = chains.at(-1);
  const inDoubt = new Set(newest?.leftOut);
  const revisions = chains.map((version) =>
    patchSetRevision(version, version !== newest && !version.chain.some((patch) => inDoubt.has(patch))),
  );
  return { revisions, tip: tipOf(revisions.at(-1)) };
}

function patchSetRevision(version: PatchRevisionChain, superseded: boolean): PatchSetRevision {
  const { rootPatch, chain, sent, leftOut, isWholeOnBranchOnly } = version;
  return {
    type: "patch-set",
    createdAt: rootPatch.createdAt,
    pubkey: rootPatch.pubkey,
    events: chain.map(({ event }) => event),
    tipCommitId: chain.at(-1)?.commitId,
    mergeBase: chain.find(({ isCoverLetter }) => !isCoverLetter)?.parentCommitId,
    cloneUrls: collectCloneUrls(chain),
    superseded,
    patches: chain,
    sentPatches: sent,
    leftOut,
    isWholeOnBranchOnly,
    rootPatchEvent: rootPatch.event,
  };
}

function tipOf(code: ProposedCode | undefined): PrTip {
  const { tipCommitId, mergeBase, cloneUrls = [] } = code ?? {};
  return { commitId: tipCommitId, explicitMergeBase: mergeBase, cloneUrls };
}

function prVersions(
  root: NostrEvent,
  updates: readonly NostrEvent[],
  judge: Judge,
  lastPushId: string | undefined,
): Versions {
  const versions = pullRequestVersions(root, updates, judge, lastPushId);
  const [, ...later] = versions;
  const revisions = later.map((update, i) => prUpdateRevision(update, i < later.length - 1));
  return { revisions, tip: tipOf(newestCode(versions)) };
}

function prUpdateRevision(event: NostrEvent, superseded: boolean): PrUpdateRevision {
  return {
    type: "pr-update",
    createdAt: event.created_at,
    pubkey: event.pubkey,
    events: [event],
    ...codeOfVersion(event),
    superseded,
    updateEvent: event,
  };
}

function firstPatches(
  root: NostrEvent,
  [first]: readonly PrRevision[],
): Pick<PrItem, "initialPatchCommits" | "hasCoverLetter"> {
  if (first?.type !== "patch-set") return { initialPatchCommits: undefined, hasCoverLetter: false };
  const { patches } = first;
  const isSentInOneGo = patches.every(
    ({ createdAt }) => Math.abs(createdAt - root.created_at) <= SENT_IN_ONE_GO_SECONDS,
  );
  const commits = patches
    .filter(({ isCoverLetter }) => !isCoverLetter)
    .map(({ commitId, id, subject }) => ({ commitId, eventId: id, subject: subject || "(no subject)" }));
  return {
    initialPatchCommits: isSentInOneGo ? commits : undefined,
    hasCoverLetter: patches.some(({ isCoverLetter }) => isCoverLetter),
  };
}

/** A commit of an earlier version that the newest one no longer has. What that one has may not be known yet. */
export function isSupersededCommit(
  hash: string,
  revisionSuperseded: boolean,
  latestCommitIds: ReadonlySet<string> | undefined,
): boolean {
  return revisionSuperseded && latestCommitIds !== undefined && !latestCommitIds.has(hash);
}
