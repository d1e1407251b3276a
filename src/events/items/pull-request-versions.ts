import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Judge } from "@/events/authority/who-may-change-items";
import { tagValue } from "@/events/tag-values";
import { compareEventsByTime } from "@/lib/newest-first";

/** A pull request and those of its updates that count, oldest first. */
export function pullRequestVersions(
  root: NostrEvent,
  updates: readonly NostrEvent[],
  judge: Judge,
): NostrEvent[] {
  return [root, ...updates.filter((update) => judge(update, root)).sort(compareEventsByTime)];
}

/** What a pull request, or an update of one, ends with. */
export function prTipCommit(event: NostrEvent): string | undefined {
  return tagValue(event, "c")?.toLowerCase() || undefined;
}
