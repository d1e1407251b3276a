import type { NostrEvent } from "applesauce-core/helpers/event";
import { type RepoCoordinate, repoCoordinatesIn } from "@/events/coordinates";
import {
  CI_JOB_RESULT_KIND,
  CI_RUN_KIND,
  CI_WORKFLOW_RESULT_KIND,
  COMMENT_KIND,
  COVER_NOTE_KIND,
  DELETION_KIND,
  GIT_REPLY_KIND,
  ISSUE_KIND,
  LABEL_KIND,
  NOTE_KIND,
  PATCH_KIND,
  PR_KIND,
  PR_UPDATE_KIND,
  REACTION_KIND,
  STATUS_CLOSED_KIND,
  STATUS_DRAFT_KIND,
  STATUS_OPEN_KIND,
  STATUS_RESOLVED_KIND,
  ZAP_RECEIPT_KIND,
} from "@/events/event-kinds";
import { tagValue, tagValues } from "@/events/tag-values";
import { isEventId } from "@/lib/identifier-patterns";
import { unique } from "@/lib/sets";

// Issues, patches and pull requests, and all that people say about them and do to them.

/** What an event does for its items. What does something new gets a list of its own, and an entry in the timeline. */
export type ItemEventList =
  "essentials" | "comments" | "reactions" | "zaps" | "coverNotes" | "prUpdateEvents" | "patches";

/** Essentials are statuses, labels and new titles. */
export type ItemEventLists = Readonly<Record<ItemEventList, NostrEvent[]>>;

/** The first patch of a new version has one of them. */
export const PATCH_REVISION_MARKS = ["root-revision", "revision-root"];

interface ItemEventKind {
  /** What people call it. */
  readonly name: string;
  /** The tag that names its items; an issue or pull request names none. In "e", a comment names what it answers. */
  readonly tag?: "e" | "E";
  /** Which of several "e" tags does so, where not each: that of the thread, or the last, to which the others lead. */
  readonly counted?: "root" | "last";
  /** None for what is read by itself. */
  readonly list?: ItemEventList;
  /** Relays are asked for it along with every list of items, and not only when somebody opens one. */
  readonly comesWithLists?: true;
  /** Private repositories take it. */
  readonly mayBePrivate?: true;
}

const status = (name: string): ItemEventKind => ({
  name: `Status: ${name}`,
  tag: "e",
  counted: "root",
  list: "essentials",
  comesWithLists: true,
  mayBePrivate: true,
});
const reply = (name: string): ItemEventKind => ({
  name,
  tag: "e",
  list: "comments",
  comesWithLists: true,
});
const ciResult: ItemEventKind = { name: "CI Result", tag: "E", comesWithLists: true };

export const ITEM_EVENT_KINDS: ReadonlyMap<number, ItemEventKind> = new Map([
  [ISSUE_KIND, { name: "Issue", mayBePrivate: true }],
  [PR_KIND, { name: "PR", mayBePrivate: true }],
  [PATCH_KIND, { name: "Patch", tag: "e", list: "patches", mayBePrivate: true }],
  [
    PR_UPDATE_KIND,
    {
      name: "PR Update",
      tag: "E",
      list: "prUpdateEvents",
      comesWithLists: true,
      mayBePrivate: true,
    },
  ],
  [STATUS_OPEN_KIND, status("Open")],
  [STATUS_RESOLVED_KIND, status("Resolved")],
  [STATUS_CLOSED_KIND, status("Closed")],
  [STATUS_DRAFT_KIND, status("Draft")],
  [LABEL_KIND, { name: "Label", tag: "e", list: "essentials", comesWithLists: true }],
  [COVER_NOTE_KIND, { name: "Cover Note", tag: "e", list: "coverNotes", comesWithLists: true }],
  [
    COMMENT_KIND,
    {
      name: "Comment",
      tag: "E",
      list: "comments",
      comesWithLists: true,
      mayBePrivate: true,
    },
  ],
  [NOTE_KIND, reply("Note")],
  [GIT_REPLY_KIND, reply("Reply")],
  [REACTION_KIND, { name: "Reaction", tag: "e", counted: "last", list: "reactions" }],
  [ZAP_RECEIPT_KIND, { name: "Zap", tag: "e", counted: "root", list: "zaps", comesWithLists: true }],
  [DELETION_KIND, { name: "Deletion", tag: "e", comesWithLists: true, mayBePrivate: true }],
  [CI_JOB_RESULT_KIND, ciResult],
  [CI_WORKFLOW_RESULT_KIND, ciResult],
  [CI_RUN_KIND, ciResult],
]);

/** What relays are asked for about each item of a list, by the tag that names the item. */
export function kindsWithLists(tag: "e" | "E"): number[] {
  return Array.from(ITEM_EVENT_KINDS).flatMap(([kind, row]) =>
    row.comesWithLists && row.tag === tag ? kind : [],
  );
}

/**
 * Whether the event is an issue, patch or pull request by itself. Later patches of a series, and new versions of one,
 * are not.
 */
export function isItem(event: NostrEvent): boolean {
  if (event.kind !== PATCH_KIND) return event.kind === ISSUE_KIND || event.kind === PR_KIND;
  const marks = tagValues(event, "t");
  return marks.includes("root") && !marks.some((mark) => PATCH_REVISION_MARKS.includes(mark));
}

/**
 * The items that an event is about, beginning with the one whose discussion it belongs to; those that it only mentions
 * are left out, and so is all that an item refers to. What is said about a comment names that in place of an item, and a
 * later patch those before it. Kinds without a row are read as replies are.
 */
export const itemsOf = readOnce(readItems);

/**
 * Keeps the answer with the event: lists ask for tens of thousands of them, anew with each change. Copies with other tags
 * don't get it.
 */
function readOnce<Answer>(read: (event: NostrEvent) => Answer): (event: NostrEvent) => Answer {
  const key = Symbol();
  return (event) => {
    const known: Answer | undefined = Reflect.get(event, key);
    if (known !== undefined) return known;
    const answer = read(event);
    Object.defineProperty(event, key, { value: answer });
    return answer;
  };
}

function readItems(event: NostrEvent): readonly string[] {
  const { tag, counted }: Partial<ItemEventKind> = ITEM_EVENT_KINDS.get(event.kind) ?? { tag: "e" };
  if (!tag || isItem(event)) return [];
  if (tag === "E") {
    const id = tagValue(event, "E");
    return isEventId(id) ? [id] : []; // tags may hold any text
  }
  const named: string[] = [];
  let marked: string | undefined;
  let answered: string | undefined;
  for (const [name, id, , marker] of event.tags) {
    if (name !== "e" || marker === "mention" || !isEventId(id)) continue;
    named.push(id);
    if (marker === "root") marked ??= id;
    else if (marker === "reply") answered ??= id;
  }
  const [first, another] = named;
  if (!first || !another) return named;
  if (counted === "last") return named.slice(-1);
  // Before there were markers, replies named their thread before all else.
  const root = marked ?? answered ?? first;
  return unique([root, ...(counted ? [] : named)]);
}

/**
 * The repositories that an event is about, in tag order; those that it only mentions are left out. Comments on an item
 * name none: the item does.
 */
export const repositoriesOf = readOnce(({ tags }): readonly RepoCoordinate[] =>
  repoCoordinatesIn(
    tags.flatMap(([name, value, , marker]) =>
      (name === "a" || name === "A") && value && marker !== "mention" ? value : [],
    ),
  ),
);

/** Each event in the list of its kind, which stay in the order given. */
export function listItemEvents(events: Iterable<NostrEvent>): ItemEventLists {
  const lists: ItemEventLists = {
    essentials: [],
    comments: [],
    reactions: [],
    zaps: [],
    coverNotes: [],
    prUpdateEvents: [],
    patches: [],
  };
  for (const event of events) {
    const list = ITEM_EVENT_KINDS.get(event.kind)?.list;
    if (list) lists[list].push(event);
  }
  return lists;
}
