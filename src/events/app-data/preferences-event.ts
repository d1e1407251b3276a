/*
 * Reads and rewrites the event that holds a person's preferences as a JSON object, and turns the
 * chosen list order into a comparator. An event is checked when it is wrapped; its content is
 * parsed at the first read and then cached on the event. To save a new order, the data read from
 * the old event goes back through the factory, which replaces one field and keeps the rest.
 */
import type { EventFactory } from "applesauce-core/factories";
import { getOrComputeCachedValue } from "applesauce-core/helpers/cache";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { PREFERENCES_KIND } from "@/events/event-kinds";
import { eventTemplate } from "@/events/event-template";
import { tagValue } from "@/events/tag-values";
import { isRecord } from "@/lib/is-record";
import { replacementTime } from "@/lib/newest-first";

export const PREFERENCES_D_TAG = "brambleport-preferences";

export const LIST_SORT_LABELS = {
  "activity-desc": "Recently active",
  "activity-asc": "Least recently active",
  "created-desc": "Newest first",
  "created-asc": "Oldest first",
  "replies-desc": "Most replies",
  "replies-asc": "Fewest replies",
} as const;

export type ListSortOption = keyof typeof LIST_SORT_LABELS;

export const DEFAULT_LIST_SORT: ListSortOption = "activity-desc";

export function isListSortOption(value: unknown): value is ListSortOption {
  // Own keys only: with "in", a saved "toString" would pass as an option.
  return typeof value === "string" && Object.hasOwn(LIST_SORT_LABELS, value);
}

interface SortableItem {
  id: string;
  createdAt: number;
  lastActivityAt: number;
  commentCount: number;
}

export function listSortComparator(option: ListSortOption): (a: SortableItem, b: SortableItem) => number {
  const field = option.startsWith("created-")
    ? "createdAt"
    : option.startsWith("replies-")
      ? "commentCount"
      : "lastActivityAt";
  const direction = option.endsWith("-asc") ? 1 : -1;
  // A difference of zero is falsy, so ties fall through to the newer item and then to the smaller
  // id, whichever direction was chosen.
  return (a, b) =>
    (a[field] - b[field]) * direction ||
    b.createdAt - a.createdAt ||
    (a.id < b.id ? -1 : a.id > b.id ? 1 : 0);
}

type PreferencesContent = Readonly<Record<string, unknown>>;

const DataSymbol = Symbol.for("preferences-data");

/** What a person set for themselves on any of their devices. */
export class AppPreferencesEvent {
  constructor(readonly event: NostrEvent) {
    if (event.kind !== PREFERENCES_KIND || tagValue(event, "d") !== PREFERENCES_D_TAG)
      throw new Error("Invalid Brambleport preferences event");
  }

  /** Fails when the content is no JSON object, so that a rewrite can't wipe what it could not read. */
  get data(): PreferencesContent {
    return getOrComputeCachedValue(this.event, DataSymbol, () => {
      const data: unknown = JSON.parse(this.event.content);
      // JSON.parse also accepts null, numbers and arrays, which a rewrite could not carry over as
      // fields.
      if (!isRecord(data)) throw new Error("Saved Brambleport preferences are not a JSON object.");
      return data;
    });
  }

  get listSort(): ListSortOption {
    // "issueSort" was the name before both lists shared one order.
    const { listSort, issueSort } = this.data;
    // Each name is checked by itself, so an unknown listSort still lets a valid issueSort count
    // before the default.
    return isListSortOption(listSort)
      ? listSort
      : isListSortOption(issueSort)
        ? issueSort
        : DEFAULT_LIST_SORT;
  }
}

export const PreferencesEventFactory = {
  create(
    previous: NostrEvent | undefined,
    content: PreferencesContent,
    listSort: ListSortOption,
  ): EventFactory<typeof PREFERENCES_KIND> {
    // listSort stands after the spread so that it replaces the saved one. An old issueSort stays
    // in the content, but the getter prefers listSort from then on.
    return eventTemplate({
      kind: PREFERENCES_KIND,
      created_at: replacementTime(previous),
      tags: previous?.tags ?? [["d", PREFERENCES_D_TAG]],
      content: JSON.stringify({ ...content, listSort }),
    });
  },
};
