/*
 * Decides which events count as git activity and finds the words that the feed shows for them. An
 * event is either a root, which people open, or a remark or status, which points to a root through
 * its tags. The tests for these sort the events first; titles, nouns and verbs are then chosen by
 * kind. Nothing here keeps state.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import {
  COMMENT_KIND,
  COVER_NOTE_KIND,
  GIT_ROOT_KINDS,
  ISSUE_KIND,
  PATCH_KIND,
  PR_KIND,
  REPO_ANNOUNCEMENT_KIND,
  STATUS_CLOSED_KIND,
  STATUS_DRAFT_KIND,
  STATUS_KINDS,
  STATUS_OPEN_KIND,
  STATUS_RESOLVED_KIND,
} from "@/events/event-kinds";
import { getPatchTitle } from "@/events/items/patch-message";
import { isStatusEvent } from "@/events/items/status-event";
import { tagValue } from "@/events/tag-values";
import { excerptOf, firstWords } from "@/lib/excerpt";
import { readableName } from "@/lib/readable-name";

/**
 * Good for asking relays and the store, but too wide to show: comments on other things match as
 * well, until isGitActivityEvent sorts them out.
 */
export const GIT_ACTIVITY_KINDS: readonly number[] = [
  ...GIT_ROOT_KINDS,
  COMMENT_KIND,
  COVER_NOTE_KIND,
  ...STATUS_KINDS,
];
/** What comments, cover notes and statuses have to be about, as their tags name it. */
const GIT_ACTIVITY_ROOT_KINDS: ReadonlySet<string> = new Set(
  [...GIT_ROOT_KINDS, REPO_ANNOUNCEMENT_KIND].map(String),
);

export const isActivityRoot = ({ kind }: NostrEvent) => GIT_ROOT_KINDS.includes(kind);
export const isRemark = ({ kind }: NostrEvent) => kind === COMMENT_KIND || kind === COVER_NOTE_KIND;

/** People comment on all sorts of things, and set the status of some: only git collaboration counts. */
export function isGitActivityEvent(event: NostrEvent): boolean {
  if (isActivityRoot(event)) return true;
  if (!isRemark(event) && !isStatusEvent(event)) return false;
  // A missing tag becomes an empty text, which is not in the set, so an event that names no kind
  // is refused.
  return GIT_ACTIVITY_ROOT_KINDS.has(rootKindText(event) ?? "");
}

/**
 * Comments name their root in the capital K and their direct parent in the small k. A reply to a
 * comment on an issue has K 1621 but k 1111, so reading k would lose it.
 */
function rootKindText(event: NostrEvent): string | undefined {
  return tagValue(event, event.kind === COMMENT_KIND ? "K" : "k");
}

/** The kind of what the event is about, as it says itself. */
export function activityRootKind(event: NostrEvent): number | undefined {
  // No tag gives NaN, and so undefined.
  const kind = Number.parseInt(rootKindText(event) ?? "", 10);
  return Number.isNaN(kind) ? undefined : kind;
}

export function activityTitle(event: NostrEvent): string {
  if (event.kind === PATCH_KIND) return getPatchTitle(event);
  const subject = readableName(tagValue(event, "subject") ?? "");
  if (subject) return subject;
  // Only the first line counts: "\nYes" has an empty one and is titled "(empty)".
  return isRemark(event)
    ? excerptOf(firstWords(event.content.split("\n", 1)[0] ?? "")) || "(empty)"
    : "(untitled)";
}

export function rootKindNoun(kind: number | undefined): string {
  if (kind === ISSUE_KIND) return "issue";
  if (kind === PATCH_KIND) return "patch";
  return kind === PR_KIND ? "PR" : "item";
}

export function createdVerb(kind: number): string {
  if (kind === ISSUE_KIND) return "opened issue";
  if (kind === PATCH_KIND) return "submitted patch";
  return kind === PR_KIND ? "opened PR" : "created";
}

export function statusVerb(kind: number): string {
  if (kind === STATUS_OPEN_KIND) return "reopened";
  if (kind === STATUS_RESOLVED_KIND) return "resolved";
  if (kind === STATUS_CLOSED_KIND) return "closed";
  return kind === STATUS_DRAFT_KIND ? "marked as draft" : "status changed";
}
