/*
 * Puts the outbox into words: the name of an event's kind, the state of one relay, the state of a
 * whole item, and a summary of what the item did with a path to it. Relay texts start from the
 * stored status and look into the message only for acceptances and failures. Summaries start from
 * the event's kind, look up the event it refers to through the lookup passed in, and take the
 * repository name from the item's relay groups. Nothing here keeps state, so a summary that lacks
 * an event has to be asked for again once that event is known.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { neventEncode, npubEncode } from "nostr-tools/nip19";
import { announcementCoordinate, decodeRepoCoordinate } from "@/events/coordinates";
import {
  APP_DATA_KIND,
  BLOSSOM_SERVER_LIST_KIND,
  COMMENT_KIND,
  COVER_NOTE_KIND,
  DELETION_KIND,
  FOLLOW_LIST_KIND,
  FOLLOWED_REPOSITORIES_KIND,
  GIT_AUTHORS_LIST_KIND,
  GRASP_SERVER_LIST_KIND,
  ISSUE_KIND,
  PATCH_KIND,
  PINNED_REPOSITORIES_KIND,
  PR_KIND,
  PRIVATE_GIT_RELAY_LIST_KIND,
  PROFILE_KIND,
  REACTION_KIND,
  RELAY_LIST_KIND,
  REPO_ANNOUNCEMENT_KIND,
  STATUS_CLOSED_KIND,
  STATUS_DRAFT_KIND,
  STATUS_OPEN_KIND,
  STATUS_RESOLVED_KIND,
} from "@/events/event-kinds";
import { ITEM_EVENT_KINDS, itemsOf } from "@/events/items/item-events";
import { getItemSubject } from "@/events/items/item-readers";
import { deliveryStatusOf, type OutboxItem, type OutboxRelayEntry } from "@/nostr/outbox/outbox-item";
import { classifyPublishFailure, type TransientSubkind } from "@/nostr/outbox/publish-failure";
import type { RelayGroupId } from "@/nostr/outbox/relay-group-id";

/** What isn't about issues and pull requests. */
const PERSONAL_KIND_NAMES = new Map([
  [PROFILE_KIND, "Profile"],
  [FOLLOW_LIST_KIND, "Contacts"],
  [RELAY_LIST_KIND, "Relay List"],
  [GIT_AUTHORS_LIST_KIND, "Git Authors List"],
  [FOLLOWED_REPOSITORIES_KIND, "Git Repos List"],
  [BLOSSOM_SERVER_LIST_KIND, "Blossom Server List"],
  [GRASP_SERVER_LIST_KIND, "GRASP Server List"],
  [PRIVATE_GIT_RELAY_LIST_KIND, "Private Git Relay List"],
  [PINNED_REPOSITORIES_KIND, "Pinned Repos List"],
  [APP_DATA_KIND, "App Data"],
]);

/**
 * Kinds of issues and pull requests are looked up first, then the personal ones; a kind in neither
 * table shows its number, as in "Kind 31337".
 */
export function outboxKindLabel(kind: number): string {
  return ITEM_EVENT_KINDS.get(kind)?.name ?? PERSONAL_KIND_NAMES.get(kind) ?? `Kind ${kind}`;
}

/**
 * Both messages come with a success: the relay did not need the event, and it still counts as
 * accepted.
 */
const ACCEPTANCE_TEXTS = new Map([
  ["duplicate", "already stored"],
  ["outdated", "has a later version"],
]);

const TRANSIENT_TEXTS = {
  "publish-timeout": "no response",
  "connection-timeout": "connection timeout",
  "connection-error": "connection failed",
  "rate-limit": "rate limited",
};

/** The first that matches tells what is wrong. */
const REFUSAL_TEXTS: readonly [RegExp, string][] = [
  [/auth/i, "auth required"],
  [/invalid/i, "invalid event"],
  [/error/i, "relay error"],
];

function transientText(subkind: TransientSubkind, message: string): string {
  // Such a relay was reached: the connections that it speaks of are its own, to a database for example.
  if (subkind === "connection-error" && message.startsWith("error:")) return "relay error";
  return TRANSIENT_TEXTS[subkind];
}

/**
 * The classification comes first, so that timeouts and connection failures get their own wording.
 * The refusal patterns see only what is not transient.
 */
function failureText(message: string): string {
  const failure = classifyPublishFailure(message);
  if (failure.kind === "transient") return transientText(failure.subkind, message);
  // A message that contains both "auth" and "error" reads "auth required", because that pattern
  // stands first. One that matches no pattern, such as an empty one, reads "failed".
  return REFUSAL_TEXTS.find(([pattern]) => pattern.test(message))?.[1] ?? "failed";
}

/** How it stands with one relay, in a word or two. */
export function relayStatusText(relay: OutboxRelayEntry): string {
  switch (relay.status) {
    case "success":
      return ACCEPTANCE_TEXTS.get(relay.message) ?? "accepted";
    case "permanent":
      return relay.permanentReason ?? "rejected";
    case "pending":
      return "sending…";
    case "retrying":
      // A relay can be retrying without a recorded subkind, and is then said to be rate limited.
      return transientText(relay.transientSubkind ?? "rate-limit", relay.message);
    case "failed":
      return failureText(relay.message);
  }
}

/** How it stands with all relays of an event, for the badge beside it. */
export function deliveryText(item: OutboxItem): string {
  const status = deliveryStatusOf(item);
  // Enough relays have it, so the counts are left out even if others are still being tried:
  // success and retrying read just "published".
  if (status === "broadly-published") return "published";
  if (status === "no relay known") return status;
  const accepted = item.relays.filter((relay) => relay.status === "success").length;
  // Without relays there is no count, which avoids "(0/0)".
  const counts = item.relays.length > 0 ? ` (${accepted}/${item.relays.length})` : "";
  if (status === "failed") return `failed${counts}`;
  // A partly delivered item is still under way while some relay is pending or retrying. With
  // success and permanent nothing more is to come, so it reads "published (1/2)".
  const isUnderWay =
    status === "publishing" ||
    item.relays.some(({ status }) => status === "pending" || status === "retrying");
  return (isUnderWay ? "publishing..." : "published") + counts;
}

/**
 * The path starts at the root of the app and can be given to a router link as it is.
 */
export interface OutboxSummary {
  label: string;
  path: string;
}

/** Where the events that an item speaks of are found: the event store, as a rule. */
export interface KnownEvents {
  /**
   * Returns undefined for an event that is not known, and the summary is then mostly left out
   * rather than guessed.
   */
  getEvent(id: string): NostrEvent | undefined;
  /** What its maintainers call the repository that somebody's copy belongs to. */
  getRepositoryName(pubkey: string, identifier: string): string | undefined;
}

/** What an item did, for those who did it; nothing while an event it speaks of is not known. */
export function describeOutboxItem(
  { event, relayGroupDefs }: Pick<OutboxItem, "event" | "relayGroupDefs">,
  known: KnownEvents,
): OutboxSummary | undefined {
  // Takes the first id that itemsOf gives. An event that refers to nothing and one whose target is
  // not known both give undefined.
  const find: FindItem = (about) => {
    const [id] = itemsOf(about);
    return id === undefined ? undefined : known.getEvent(id);
  };
  // The target changes only where the link leads. The repository's name goes in front if the relay
  // groups contain one, as in "The Garden: re: Fix".
  const about = (text: string, target = event): OutboxSummary => {
    const repository = repositoryNameIn(relayGroupDefs, known);
    return { label: repository ? `${repository}: ${text}` : text, path: eventPath(target) };
  };

  switch (event.kind) {
    case ISSUE_KIND:
    case PATCH_KIND:
    case PR_KIND:
      return about(getItemSubject(event));
    case COVER_NOTE_KIND: {
      const root = find(event);
      // The title comes from the item the note was written for, while the link leads to the note
      // itself.
      return root && about(`cover note on "${getItemSubject(root)}"`);
    }
    case COMMENT_KIND: {
      const root = find(event);
      return root && about(`re: ${getItemSubject(root)}`);
    }
    case DELETION_KIND: {
      const target = find(event);
      // With the target passed on, the link leads to the deleted event and not to the deletion.
      return target && about(`delete "${describeDeleted(target, find)}"`, target);
    }
    case REACTION_KIND: {
      const target = find(event);
      if (!target) return undefined;
      // A reaction without content counts as a plus.
      const reaction = event.content || "+";
      // A reaction to a repository takes the name from the announcement itself. It is built
      // without the helper above, which would put the repository in front a second time: it reads
      // "+ The Garden".
      if (target.kind === REPO_ANNOUNCEMENT_KIND) {
        const name = repositoryNameIn([announcementCoordinate(target)], known);
        return { label: `${reaction} ${name ?? "repo"}`, path: eventPath(event) };
      }
      return about(`${reaction} on "${subjectOrThread(target, find)}"`);
    }
    case STATUS_OPEN_KIND:
    case STATUS_RESOLVED_KIND:
    case STATUS_CLOSED_KIND:
    case STATUS_DRAFT_KIND: {
      const target = find(event);
      return target && about(getItemSubject(target));
    }
    case GIT_AUTHORS_LIST_KIND:
      return { label: "Followed Authors list", path: `/${npubEncode(event.pubkey)}?tab=git-follows` };
    case FOLLOWED_REPOSITORIES_KIND:
      return { label: "Followed Repos list", path: `/${npubEncode(event.pubkey)}?tab=followed` };
    // Other kinds, such as a profile, have no summary; the row then has only the name of the kind
    // to show.
    default:
      return undefined;
  }
}

function eventPath({ id, pubkey, kind }: NostrEvent): string {
  return `/${neventEncode({ id, author: pubkey, kind })}`;
}

/**
 * The first group that is a repository coordinate decides; later ones are not looked at, even if
 * this one has no known name.
 */
function repositoryNameIn(groups: readonly RelayGroupId[], known: KnownEvents): string | undefined {
  for (const group of groups) {
    const repository = decodeRepoCoordinate(group);
    // Groups such as "fallback-relays" are not coordinates and are passed over.
    if (!repository) continue;
    const { pubkey, identifier } = repository;
    // Falls back to the identifier, so a repository whose name is not known still reads as
    // "garden", for example.
    return known.getRepositoryName(pubkey, identifier) ?? identifier;
  }
  return undefined;
}

/** Finds what an event is about. */
type FindItem = (event: NostrEvent) => NostrEvent | undefined;

/** Comments have no subject of their own: they are named by what they were written under. */
function subjectOrThread(event: NostrEvent, find: FindItem): string {
  if (event.kind !== COMMENT_KIND) return getItemSubject(event);
  const root = find(event);
  // Here the comment is known and only its thread is missing, so the text says so instead of
  // giving up the whole summary.
  return `re: ${root ? getItemSubject(root) : "(unknown)"}`;
}

function describeDeleted(target: NostrEvent, find: FindItem): string {
  // Whatever is not a reaction is named as in other summaries: a deleted comment reads "re: Fix"
  // inside the quotes.
  if (target.kind !== REACTION_KIND) return subjectOrThread(target, find);
  const reaction = target.content || "+";
  const reactedTo = find(target);
  // If the event reacted to is not known, the reaction is still named by its content, as in
  // "reaction +".
  return reactedTo ? `${reaction} on "${getItemSubject(reactedTo)}"` : `reaction ${reaction}`;
}
