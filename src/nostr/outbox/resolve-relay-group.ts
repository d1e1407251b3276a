import type { Subscription } from "rxjs";
import { distinctUntilChanged, map } from "rxjs";
import { ACCOUNT_BOOTSTRAP_RELAYS, DEFAULT_EXTRA_RELAYS } from "@/device/built-in-services";
import { getPrivateCoordinateRelays, isPrivateCoordinate } from "@/device/private-repository-registry";
import { extraRelaysSetting, gitIndexRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { resolveRepositoryView } from "@/events/authority/resolve-repository";
import { announcementCoordinate, decodeRepoCoordinate, type RepoCoordinate } from "@/events/coordinates";
import { RELAY_LIST_KIND, REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { type Mailboxes, readMailboxes } from "@/events/lists/mailboxes";
import { sortedRelayUrlSet } from "@/lib/relay-url";
import { eventStore } from "../event-store";
import {
  lookForNewerMailboxes,
  MAILBOX_RELAYS_PER_GROUP,
  waitForMailboxes,
  watchListedOutboxes,
} from "../loaders/find-mailboxes";
import { fetchReplaceableIfMissing } from "../loaders/stored-replaceable";
import { askRelays } from "../read-before-write/ask-relays";
import { meetsRelayQuorum } from "../read-before-write/relay-quorum";
import type { OutboxItem } from "./outbox-item";
import type { OutboxStore } from "./outbox-store";
import { type RelayGroupId, readRelayGroupId } from "./relay-group-id";

/** The relays a group stands for at this moment; none when that can't be found out. */
export async function resolveRelayGroup(
  id: RelayGroupId,
  { isAnonymous }: Pick<OutboxItem, "isAnonymous"> = {},
): Promise<readonly string[]> {
  // Those that somebody has chosen for their device would tell who writes.
  const fallbacks = isAnonymous ? DEFAULT_EXTRA_RELAYS : extraRelaysSetting.value;
  const group = readRelayGroupId(id);
  switch (group?.type) {
    case "outbox":
      return mailboxRelays(group.pubkey, "outboxes", fallbacks);
    case "inbox":
      return mailboxRelays(group.pubkey, "inboxes", fallbacks);
    case "repository":
      return repositoryRelays(group.coordinate);
    case "fixed":
      return group.relays;
    case "list":
      return group.name === "fallback-relays" ? fallbacks : LISTED_RELAYS[group.name].value;
    case undefined:
      return [];
  }
}

const LISTED_RELAYS = {
  "index-relays": lookupRelaysSetting,
  "git-index": gitIndexRelaysSetting,
  "bootstrap-relays": { value: ACCOUNT_BOOTSTRAP_RELAYS },
};

async function mailboxRelays(
  pubkey: string,
  box: "inboxes" | "outboxes",
  fallbacks: readonly string[],
): Promise<readonly string[]> {
  const known = await waitForMailboxes(pubkey);
  if (known) lookForNewerMailboxes(pubkey); // nobody waits for it: the outbox sends on to where they have moved
  const mailboxes = known ?? (await lookForRelayList(pubkey));
  if (mailboxes === "unknown") return [];
  const relays = mailboxes[box].slice(0, MAILBOX_RELAYS_PER_GROUP);
  // Who names none is read and written to on the fallback relays, as their own client does it.
  return relays.length > 0 ? relays : fallbacks;
}

const LONGEST_LOOK_MS = 5000;

/** That no list was found so far may also mean that the relays were slow: only most of them can say that there is none. */
async function lookForRelayList(pubkey: string): Promise<Mailboxes | "unknown"> {
  const relays = sortedRelayUrlSet([...lookupRelaysSetting.value, ...extraRelaysSetting.value]);
  const isEnough = (toldBy: ReadonlySet<string>) => meetsRelayQuorum(toldBy.size, relays.length);
  const { events, toldBy } = await askRelays(relays, [{ kinds: [RELAY_LIST_KIND], authors: [pubkey] }], {
    deadline: Date.now() + LONGEST_LOOK_MS,
    retryCount: 0,
    isEnough,
  });
  for (const event of events) eventStore.add(event);
  const relayList = eventStore.getReplaceable(RELAY_LIST_KIND, pubkey);
  if (relayList) return readMailboxes(relayList);
  return isEnough(toldBy) ? readMailboxes({ tags: [] }) : "unknown";
}

/** What the repository's maintainers announce, as far as this device knows them. */
async function repositoryRelays(coordinate: RepoCoordinate): Promise<readonly string[]> {
  if (isPrivateCoordinate(coordinate)) return getPrivateCoordinateRelays(coordinate) ?? [];
  const repository = decodeRepoCoordinate(coordinate);
  if (!repository) return [];
  const { pubkey, identifier } = repository;
  await fetchReplaceableIfMissing(REPO_ANNOUNCEMENT_KIND, pubkey, identifier);
  const announcements = eventStore.getByFilters({ kinds: [REPO_ANNOUNCEMENT_KIND], "#d": [identifier] });
  return resolveRepositoryView(announcements, pubkey, identifier)?.relays ?? [];
}

type ReResolving = Pick<OutboxStore, "reResolveRelayGroups">;

function reResolve(outbox: ReResolving, changed: readonly RelayGroupId[]): void {
  outbox
    .reResolveRelayGroups(changed)
    .catch((error) => console.warn("[outbox] reResolveRelayGroups failed:", error));
}

const mailboxGroups = (pubkey: string): RelayGroupId[] => [`outbox:${pubkey}`, `inbox:${pubkey}`];

/** Events that were published before somebody's relay list or a repository was known, or had changed, go out when it is met. */
export function startOutboxReResolution(outbox: ReResolving): Subscription {
  return eventStore.insert$.subscribe((event) => {
    if (event.kind === RELAY_LIST_KIND) reResolve(outbox, mailboxGroups(event.pubkey));
    if (event.kind === REPO_ANNOUNCEMENT_KIND) {
      reResolve(outbox, [announcementCoordinate(event)]);
    }
  });
}

/** The same for the signed-in person, whose list may also be known from before. */
export function watchOutboxesForReResolution(outbox: ReResolving, pubkey: string): Subscription {
  return watchListedOutboxes(pubkey)
    .pipe(
      map((urls) => urls.join()),
      distinctUntilChanged(),
    )
    .subscribe(() => reResolve(outbox, mailboxGroups(pubkey)));
}
