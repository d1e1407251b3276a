/*
 * Works out the present state of issues, patches and pull requests from the events that refer to
 * them. Each root gets a tally; one pass over the events adds each to the tallies of the items it
 * names, and only then is a summary made from each tally. Status, labels, renames and updates must
 * pass the judge, deletions must come from the item's author, and comments and zaps count from
 * anybody. Cover notes and the history of titles are computed separately, the latter from the
 * renames in a summary and their events.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Judge } from "@/events/authority/who-may-change-items";
import type { RepoCoordinate } from "@/events/coordinates";
import { getZapEntry } from "@/events/discussion/zap-events";
import {
  COMMENT_KIND,
  COVER_NOTE_KIND,
  DELETION_KIND,
  LABEL_KIND,
  PATCH_KIND,
  STATUS_KIND_SET,
} from "@/events/event-kinds";
import { getHashtagLabels, getNewSubject } from "@/events/items/annotation-events";
import { itemsOf, repositoriesOf } from "@/events/items/item-events";
import {
  getItemBody,
  getItemSubject,
  getPrTargetBranch,
  PATCH_STRUCTURE_TAGS,
} from "@/events/items/item-readers";
import { type StatusName, statusNameFromKind } from "@/events/items/status-event";
import { tagValues } from "@/events/tag-values";
import { isDatedAhead, isNewerEvent } from "@/lib/newest-first";
import { sortedUnique } from "@/lib/sets";

/** A new title that counts, as the value of a "#subject" label. */
interface CountedRename {
  createdAt: number;
  /**
   * Orders renames of the same second, and lets buildSubjectRenames find the event again.
   */
  id: string;
  value: string;
}

interface SubjectRename {
  event: NostrEvent;
  oldSubject: string;
  newSubject: string;
}

/**
 * "deleted" has no status event behind it: it comes from a deletion request and overrides whatever
 * status there is.
 */
export type ItemStatus = StatusName | "deleted";

/** What lists and page heads show of an issue, patch or pull request. Times are unix seconds. */
export interface ItemSummary {
  id: string;
  pubkey: string;
  event: NostrEvent;
  originalSubject: string;
  currentSubject: string;
  content: string;
  createdAt: number;
  /**
   * Stays 0 for an item dated ahead until something else counts as activity, so it can't sit at
   * the top of lists.
   */
  lastActivityAt: number;
  status: ItemStatus;
  labels: string[];
  repoCoords: RepoCoordinate[];
  commentCount: number;
  /** Who wrote it, or anything about it that counts here; its author first. */
  participants: readonly string[];
  /** Whole sats. */
  zapTotal: number;
  /**
   * In the order the events were passed, not by date.
   */
  validStatusEventIds: string[];
  /** Oldest first: the last one gives `currentSubject`. */
  subjectRenames: CountedRename[];
}

export interface PatchPrSummary extends ItemSummary {
  itemType: "patch" | "pr";
  targetBranch?: string;
}

/** What has been counted for one item so far. Events dated ahead tell nothing yet. */
class ItemTally {
  isDeleted = false;
  /**
   * The newest so far. While it is undefined, the item is open.
   */
  status: NostrEvent | undefined;
  lastActivityAt: number;
  commentCount = 0;
  /**
   * Kept in thousandths until the end, so that small zaps add up before rounding down.
   */
  millisats = 0;
  /**
   * A Set keeps the order of insertion, so the author, added by the constructor, stays first and
   * nobody is listed twice.
   */
  readonly participants: Set<string>;
  readonly hashtags: string[] = [];
  readonly renames: CountedRename[] = [];
  readonly validStatusEventIds: string[] = [];

  constructor(readonly root: NostrEvent) {
    this.lastActivityAt = isDatedAhead(root) ? 0 : root.created_at;
    this.participants = new Set([root.pubkey]);
  }

  sawActivity(event: NostrEvent) {
    if (event.created_at > this.lastActivityAt && !isDatedAhead(event))
      this.lastActivityAt = event.created_at;
  }

  addDeletion(request: NostrEvent) {
    this.sawActivity(request);
    this.isDeleted = true;
  }

  addStatus(event: NostrEvent) {
    this.sawActivity(event);
    this.validStatusEventIds.push(event.id);
    // Compares each event with the best so far, so the events needn't be sorted. What isNewerEvent
    // says of two in the same second settles a tie.
    if (!this.status || isNewerEvent(event, this.status)) this.status = event;
  }

  addLabel(event: NostrEvent) {
    this.sawActivity(event);
    this.hashtags.push(...getHashtagLabels(event));
    const value = getNewSubject(event);
    // One event may carry hashtags and a title, so both are read. Renames are gathered here and
    // sorted in summaryOf.
    if (value) this.renames.push({ createdAt: event.created_at, id: event.id, value });
  }

  addComment(event: NostrEvent) {
    // Comes before the check of the kind: an event of another kind makes its author a participant,
    // but is neither counted as a comment nor seen as activity.
    this.participants.add(event.pubkey);
    if (event.kind !== COMMENT_KIND) return;
    this.sawActivity(event);
    this.commentCount += 1;
  }

  addUpdate(event: NostrEvent) {
    this.participants.add(event.pubkey);
    this.sawActivity(event);
  }
}

/** Counts every event for the item it belongs to, in one pass. */
function countEvents(
  items: readonly ItemTally[],
  essentials: readonly NostrEvent[],
  comments: readonly NostrEvent[],
  zaps: readonly NostrEvent[],
  judge: Judge,
  prUpdateEvents: readonly NostrEvent[],
): void {
  // Events are matched to items by id, and those that name none of these items fall away. Roots
  // need distinct ids, or the last one would receive everything.
  const tallies = new Map(items.map((tally) => [tally.root.id, tally]));
  // An event that names several items is added to each. Nothing here removes duplicates, so an
  // event passed twice in a list counts twice.
  function count(events: readonly NostrEvent[], add: (tally: ItemTally, event: NostrEvent) => void) {
    for (const event of events)
      for (const id of itemsOf(event)) {
        const tally = tallies.get(id);
        if (tally) add(tally, event);
      }
  }

  count(essentials, (tally, event) => {
    if (event.kind === DELETION_KIND) {
      // This skips the judge on purpose of the rule that only the author can delete an item: a
      // maintainer's request changes nothing, not even the last activity.
      if (event.pubkey === tally.root.pubkey) tally.addDeletion(event);
    } else if (judge(event, tally.root)) {
      if (STATUS_KIND_SET.has(event.kind)) tally.addStatus(event);
      else if (event.kind === LABEL_KIND) tally.addLabel(event);
    }
  });
  count(comments, (tally, event) => tally.addComment(event));
  count(zaps, (tally, receipt) => {
    // Adds to the total only; a zap makes nobody a participant and isn't activity. A receipt
    // without a readable entry adds 0.
    tally.millisats += getZapEntry(receipt)?.millisats ?? 0;
  });
  count(prUpdateEvents, (tally, update) => {
    if (judge(update, tally.root)) tally.addUpdate(update);
  });
}

function summaryOf(tally: ItemTally): ItemSummary {
  const { root, status } = tally;
  const originalSubject = getItemSubject(root);
  // Oldest first, and by id within a second, so the larger id comes last and gives the title. With
  // Second as e… and Third as f…, both at 200, the title is Third.
  const subjectRenames = tally.renames.sort((a, b) => a.createdAt - b.createdAt || (a.id < b.id ? -1 : 1));
  // Only the item's own t tags are cleared of blank values and of the tags that
  // PATCH_STRUCTURE_TAGS lists. Hashtags from label events are taken as they come.
  const ownHashtags = tagValues(root, "t").filter(
    (value) => value.trim() && !PATCH_STRUCTURE_TAGS.has(value),
  );
  return {
    id: root.id,
    pubkey: root.pubkey,
    event: root,
    originalSubject,
    currentSubject: subjectRenames.at(-1)?.value ?? originalSubject,
    content: getItemBody(root),
    createdAt: root.created_at,
    lastActivityAt: tally.lastActivityAt,
    status: tally.isDeleted ? "deleted" : status ? statusNameFromKind(status.kind) : "open",
    labels: sortedUnique([...ownHashtags, ...tally.hashtags]),
    repoCoords: repositoriesOf(root).toSorted(),
    commentCount: tally.commentCount,
    participants: [...tally.participants],
    zapTotal: Math.floor(tally.millisats / 1000),
    validStatusEventIds: tally.validStatusEventIds,
    subjectRenames,
  };
}

/** Most recently active first. The events may belong to any of the roots, or to none. */
export function summarizeItems(
  roots: readonly NostrEvent[],
  essentials: readonly NostrEvent[],
  comments: readonly NostrEvent[],
  zaps: readonly NostrEvent[],
  judge: Judge,
  prUpdateEvents: readonly NostrEvent[] = [],
): ItemSummary[] {
  const tallies = roots.map((root) => new ItemTally(root));
  countEvents(tallies, essentials, comments, zaps, judge, prUpdateEvents);
  // Sorting has to wait for the counting, which sets lastActivityAt. Items with equal times keep
  // the order of the roots.
  return tallies.map(summaryOf).sort((a, b) => b.lastActivityAt - a.lastActivityAt);
}

export function summarizePatchPrItems(
  roots: readonly NostrEvent[],
  essentials: readonly NostrEvent[],
  comments: readonly NostrEvent[],
  zaps: readonly NostrEvent[],
  judge: Judge,
  prUpdateEvents: readonly NostrEvent[] = [],
): PatchPrSummary[] {
  return summarizeItems(roots, essentials, comments, zaps, judge, prUpdateEvents).map((summary) => ({
    ...summary,
    itemType: summary.event.kind === PATCH_KIND ? "patch" : "pr",
    targetBranch: getPrTargetBranch(summary.event),
  }));
}

export function summarizeItem(
  root: NostrEvent,
  essentials: readonly NostrEvent[],
  comments: readonly NostrEvent[],
  zaps: readonly NostrEvent[],
  judge: Judge,
  prUpdateEvents: readonly NostrEvent[] = [],
): ItemSummary {
  const tally = new ItemTally(root);
  countEvents([tally], essentials, comments, zaps, judge, prUpdateEvents);
  return summaryOf(tally);
}

/** The notes that count for the item, newest first. */
export function getCoverNotes(root: NostrEvent, events: readonly NostrEvent[], judge: Judge): NostrEvent[] {
  return events
    .filter(
      (event) => event.kind === COVER_NOTE_KIND && itemsOf(event).includes(root.id) && judge(event, root),
    )
    .sort((a, b) => b.created_at - a.created_at || (a.id > b.id ? -1 : 1));
}

/** Each rename with the title it replaced; one whose event is missing leaves no trace. */
export function buildSubjectRenames(
  originalSubject: string,
  renames: readonly { id: string; value: string }[],
  events: readonly NostrEvent[],
): SubjectRename[] {
  const eventsById = new Map(events.map((event) => [event.id, event]));
  // Moves on only when a rename is kept. From First, with Second's event absent and Third's
  // present, the result is a single step from First to Third. The renames must come oldest first,
  // as a summary holds them.
  let oldSubject = originalSubject;
  return renames.flatMap(({ id, value }) => {
    const event = eventsById.get(id);
    if (!event) return [];
    const rename = { event, oldSubject, newSubject: value };
    oldSubject = value;
    return [rename];
  });
}
