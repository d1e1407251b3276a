import type { NostrEvent } from "applesauce-core/helpers/event";
import { tagValue } from "@/events/tag-values";
import { compareEventsByTime } from "@/lib/newest-first";
import { mayReviseItem, type RevisionAuthority } from "./who-may-revise";

/** A pull request and those of its updates that count, oldest first. */
export function pullRequestVersions(
  root: NostrEvent,
  updates: readonly NostrEvent[],
  authority: RevisionAuthority,
): NostrEvent[] {
  return [
    root,
    ...updates.filter((update) => mayReviseItem(update, root, authority)).sort(compareEventsByTime),
  ];
}

/** What a pull request, or an update of one, ends with. */
export function prTipCommit(event: NostrEvent): string | undefined {
  return tagValue(event, "c")?.toLowerCase() || undefined;
}
