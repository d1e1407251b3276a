import type { Filter } from "applesauce-core/helpers/filter";
import {
  filter,
  firstValueFrom,
  from,
  lastValueFrom,
  map,
  type Observable,
  of,
  startWith,
  switchMap,
} from "rxjs";
import { isPrivateRelay } from "@/device/private-repository-registry";
import { extraRelaysSetting, gitIndexRelaysSetting } from "@/device/settings";
import { repoCoordinate } from "@/events/coordinates";
import { PRIVATE_GIT_RELAY_LIST_KIND, REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import { isDoneWithin } from "@/lib/done-within";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import { without } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { addressLoader } from "@/nostr/loaders/address-loaders";
import { fetchReplaceableIfMissing } from "@/nostr/loaders/stored-replaceable";
import { relayPool } from "@/nostr/relay-pool";
import { queryRelayToCompletion } from "@/nostr/subscriptions/query-to-completion";
import { holdBack, type PlacesToAsk, type Wanted, whereToAsk } from "@/nostr/where-to-ask";
import { admitPrivateServices, type PrivateReader, privateReader$ } from "./private-reader";
import { isPrivateGitService } from "./private-service-detection";

/** A relay that doesn't answer must not hold up for long what others may have. */
const LONGEST_CHECK_MS = 2000;
/** A signer may be asked for the list of private relays, and never answer. */
const LONGEST_LIST_READING_MS = 5000;
const LONGEST_SILENCE_MS = 8000;

/**
 * Where something may be asked for that a link leads to. The link may name private services which this device has
 * not met yet: they are asked what they are first, and the signed-in person's session may use them then.
 */
export function findPlacesToAsk(wanted: Wanted): Observable<PlacesToAsk> {
  const wellKnown = normalizeRelayUrlList([...gitIndexRelaysSetting.value, ...extraRelaysSetting.value]);
  const unknown = without(normalizeRelayUrlList(wanted.relays ?? []), wellKnown);
  const silent = new Set(unknown);
  const isBareId = "id" in wanted && !wanted.relays?.length;
  const checks = unknown.map((relay) =>
    isPrivateGitService(relay)
      .then(() => silent.delete(relay))
      .catch(() => false),
  );
  const isDecided = Promise.all([
    isDoneWithin(LONGEST_CHECK_MS, Promise.all(checks)),
    (unknown.length > 0 || isBareId) && isDoneWithin(LONGEST_LIST_READING_MS, ownRelaysKnown()),
  ]);
  // Public relays may then be asked for an id, which tells nothing of a private event, but for no repository's name.
  const isClear = isDecided.then(async () => {
    if (silent.size > 0 && "kind" in wanted && wanted.kind === REPO_STATE_KIND)
      await lookForPublicRepository(wanted.pubkey, wanted.identifier ?? "");
  });
  return from(isClear).pipe(
    switchMap((): Observable<PlacesToAsk> => {
      const places = whereToAsk(wanted);
      if (typeof places === "string") {
        if (places !== "anywhere" || !isBareId) return of(places);
        return from(ownServicesWith(wanted)).pipe(map((own) => (own.length > 0 ? own : places)));
      }
      return privateReader$.pipe(
        switchMap((reader) => {
          if (!reader) return of("undecided" as const);
          const newOnes = places.filter((relay) => !isPrivateRelay(relay));
          if (!reader.account || newOnes.length === 0) return of(places);
          return from(ownServicesHolding(wanted, reader)).pipe(
            map((own) => {
              if (own.length > 0) return own;
              admitPrivateServices(reader, newOnes);
              return places;
            }),
          );
        }),
      );
    }),
    startWith("undecided" as const),
  );
}

/** Among all that its owner has announced, which doesn't tell its name. */
async function lookForPublicRepository(pubkey: string, identifier: string): Promise<void> {
  holdBack(repoCoordinate(pubkey, identifier))("doubtful");
  const relays = [...gitIndexRelaysSetting.value];
  const announcement = addressLoader({ kind: REPO_ANNOUNCEMENT_KIND, pubkey, identifier, relays });
  await lastValueFrom(announcement, { defaultValue: undefined });
}

/**
 * Anybody may have written the link, to learn who reads what: the services that it names are asked for nothing that the
 * person's own have. One of these that doesn't tell may have it.
 */
async function ownServicesHolding(wanted: Wanted, { list }: PrivateReader): Promise<string[]> {
  const filter: Filter =
    "id" in wanted
      ? { ids: [wanted.id] }
      : { kinds: [wanted.kind], authors: [wanted.pubkey], "#d": [wanted.identifier ?? ""] };
  const answers = await Promise.all(
    list.relayUrls.map(async (relay) => {
      const { complete, events } = await queryRelayToCompletion(
        relayPool,
        relay,
        [filter],
        LONGEST_SILENCE_MS,
      );
      return complete && events.length === 0 ? [] : relay;
    }),
  );
  return answers.flat();
}

/** An address that is nothing but an id may lead to something private. Who has no such services waits for nobody. */
async function ownServicesWith({ id }: { id: string }): Promise<string[]> {
  const { list } = await firstValueFrom(privateReader$.pipe(filter((reader) => reader !== undefined)));
  const answers = Promise.all(
    list.relayUrls.map(async (relay) => {
      const { events } = await queryRelayToCompletion(relayPool, relay, [{ ids: [id] }], LONGEST_CHECK_MS);
      return events.length > 0 ? relay : [];
    }),
  );
  return (await isDoneWithin(LONGEST_LIST_READING_MS, answers)) ? (await answers).flat() : [];
}

/** Somebody of whom this device holds no list isn't kept waiting until relays have confirmed that there is none. */
async function ownRelaysKnown(): Promise<void> {
  const reader$ = privateReader$.pipe(filter((reader) => reader !== undefined));
  const { account } = await firstValueFrom(reader$);
  if (!account) return;
  await fetchReplaceableIfMissing(PRIVATE_GIT_RELAY_LIST_KIND, account.pubkey);
  if (!eventStore.hasReplaceable(PRIVATE_GIT_RELAY_LIST_KIND, account.pubkey)) return;
  await firstValueFrom(reader$.pipe(filter(({ list }) => list.status !== "loading")));
}
