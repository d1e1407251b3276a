import type { EventTemplate, NostrEvent } from "applesauce-core/helpers/event";
import type { RepositoryTexts } from "@/events/authority/speaking-announcement";
import type { RepoCoordinate } from "@/events/coordinates";
import { DeletionRequestFactory } from "@/events/discussion/deletion-request";
import { ReactionFactory } from "@/events/discussion/reaction-event";
import { REPO_STATE_KIND } from "@/events/event-kinds";
import { itemsOf } from "@/events/items/item-events";
import { relaysToName } from "@/events/relay-hints";
import { getRepoRelays } from "@/events/repository/announcement";
import { withCurrentTexts } from "@/events/repository/announcement-builder";
import { tagValue, tagValues } from "@/events/tag-values";
import type { Action } from "@/identity/accounts/action-runner";
import { replacementTime } from "@/lib/newest-first";
import { unique, without } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { outboxStore } from "@/nostr/outbox/outbox";
import { buildPublishGroups, publicationGroups } from "@/nostr/outbox/publish-groups";
import { fixedRelayGroupId, type RelayGroupId } from "@/nostr/outbox/relay-group-id";
import { askRelays } from "@/nostr/read-before-write/ask-relays";

export function reactAction(
  target: NostrEvent,
  reaction: string,
  repoCoords: readonly RepoCoordinate[],
): Action {
  return async ({ self, sign, publish }) =>
    publish(
      await sign(await ReactionFactory.create(target, reaction)),
      buildPublishGroups(self, repoCoords, [target.pubkey]),
    );
}

/** Anybody can speak under many names, and name many; each has relays that have to be looked up. */
const MOST_TOLD = 50;

/** Who answered or was called there goes on being told of what was said, unless they learn that it is gone. */
function whoIsIn(events: readonly NostrEvent[]): string[] {
  const ids = events.map(({ id }) => id);
  const said = [...eventStore.getByFilters([{ "#e": ids }, { "#E": ids }])];
  const speakers = said.map(({ pubkey }) => pubkey);
  return unique([...speakers, ...said.flatMap((event) => tagValues(event, "p"))]).slice(0, MOST_TOLD);
}

/** Relays that its author or its readers no longer name may still have an event, and give it to whoever asks. */
function whereTheyLie(events: readonly NostrEvent[]): RelayGroupId[] {
  const sent = outboxStore.items$.value.filter(({ id }) => events.some((event) => event.id === id));
  const took = sent.flatMap(({ relays }) => relays.filter(({ status }) => status === "success"));
  const group = fixedRelayGroupId([...took.map(({ url }) => url), ...events.flatMap(relaysToName)]);
  return group ? [`best-effort:${group}`] : [];
}

/** Asks everybody to forget events of one's own. */
export function deleteEventsAction(
  events: readonly NostrEvent[],
  repoCoords?: readonly RepoCoordinate[],
  reason?: string,
): Action {
  return async ({ self, sign, publish }) => {
    for (const event of events) refuseForeign(event, self, "event");
    const concerned = events.flatMap((event) => [
      ...tagValues(event, "p"),
      ...tagValues(event, "P"),
      ...itemsOf(event).map((id) => eventStore.getEvent(id)?.pubkey), // titles and labels went there without naming them
    ]);
    const others = without(whoIsIn(events), [self, ...concerned]);
    const request = await sign(await DeletionRequestFactory.forEvents(events, reason));
    await publish(request, [
      ...buildPublishGroups(self, repoCoords, concerned),
      ...others.map((pubkey) => `best-effort:inbox:${pubkey}` as const), // anybody may name relays that are gone
      ...whereTheyLie(events),
    ]);
  };
}

/**
 * "repo" deletes all that its author ever announced of the repository. Of one version alone nothing would be left, since
 * relays keep no other: what was said of the repository before takes its place.
 */
export type AnnouncementDeletion = "repo" | { readonly backTo: RepositoryTexts };

export function deleteRepoAnnouncementAction(
  announcement: NostrEvent,
  mode: AnnouncementDeletion,
  groups?: readonly RelayGroupId[],
  reason?: string,
): Action {
  return async ({ self, sign, publish }) => {
    refuseForeign(announcement, self, "repo announcement");
    const templates =
      mode === "repo"
        ? [DeletionRequestFactory.forRepository(announcement, await findOwnState(announcement), reason)]
        : [
            earlierVersion(announcement, mode.backTo),
            DeletionRequestFactory.forEvents([announcement], reason),
          ];
    const signed: NostrEvent[] = [];
    for (const template of templates) signed.push(await sign(await template));
    if (mode !== "repo" && eventStore.versionToReplace(announcement)?.id !== announcement.id)
      throw new Error("The announcement has changed meanwhile.");
    // Wherever announcements are published, or the repository would still be found there.
    for (const event of signed) await publish(event, publicationGroups(announcement, groups));
  };
}

/** Who belongs to the repository, and where it is kept, may have changed since, and stays. */
function earlierVersion(announcement: NostrEvent, texts: RepositoryTexts): EventTemplate {
  const { kind, content, tags } = withCurrentTexts(announcement, texts);
  return { kind, content, tags, created_at: replacementTime(announcement) };
}

const STATE_MS = 3_000;

/** Whom the team has removed may be on a device that never read what they signed of the branches. */
async function findOwnState(announcement: NostrEvent): Promise<NostrEvent | undefined> {
  const { pubkey } = announcement;
  const identifier = tagValue(announcement, "d") ?? "";
  if (!eventStore.hasReplaceable(REPO_STATE_KIND, pubkey, identifier)) {
    const relays = getRepoRelays(announcement);
    const { events } = await askRelays(
      relays,
      [{ kinds: [REPO_STATE_KIND], authors: [pubkey], "#d": [identifier] }],
      { deadline: Date.now() + STATE_MS, retryCount: 0, isEnough: ({ size }) => size >= relays.length },
    );
    for (const event of events) eventStore.add(event);
  }
  return eventStore.getReplaceable(REPO_STATE_KIND, pubkey, identifier);
}

function refuseForeign({ id, pubkey }: NostrEvent, self: string, what: string): void {
  if (pubkey !== self)
    throw new Error(`Cannot delete ${what} ${id.slice(0, 8)}: not authored by current account`);
}
