import { filter, firstValueFrom, from, map, type Observable, of, startWith, switchMap } from "rxjs";
import { isPrivateRelay } from "@/device/private-repository-registry";
import { extraRelaysSetting, gitIndexRelaysSetting } from "@/device/settings";
import { PRIVATE_GIT_RELAY_LIST_KIND } from "@/events/event-kinds";
import { isDoneWithin } from "@/lib/done-within";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import { eventStore } from "@/nostr/event-store";
import { fetchReplaceableIfMissing } from "@/nostr/loaders/current-replaceable";
import { type PlacesToAsk, type Wanted, whereToAsk } from "@/nostr/where-to-ask";
import { admitPrivateServices, privateReader$ } from "./private-reader";
import { isPrivateGitService } from "./private-service-detection";

/** A relay that doesn't answer must not hold up for long what others may have. */
const LONGEST_CHECK_MS = 2000;
/** A signer may be asked for the list of private relays, and never answer. */
const LONGEST_LIST_READING_MS = 5000;

/**
 * Where something may be asked for that a link leads to. The link may name private services which this device has
 * not met yet: they are asked what they are first, and the signed-in person's session may use them then.
 */
export function findPlacesToAsk(wanted: Wanted): Observable<PlacesToAsk> {
  const wellKnown = normalizeRelayUrlList([...gitIndexRelaysSetting.value, ...extraRelaysSetting.value]);
  const unknown = normalizeRelayUrlList(wanted.relays ?? []).filter((relay) => !wellKnown.includes(relay));
  const checks = unknown.map((relay) => isPrivateGitService(relay).catch(() => false));
  const isDecided = Promise.all([
    isDoneWithin(LONGEST_CHECK_MS, Promise.all(checks)),
    unknown.length > 0 && isDoneWithin(LONGEST_LIST_READING_MS, ownRelaysKnown()),
  ]);
  return from(isDecided).pipe(
    switchMap((): Observable<PlacesToAsk> => {
      const places = whereToAsk(wanted);
      if (typeof places === "string") return of(places);
      return privateReader$.pipe(
        map((reader) => {
          if (!reader) return "undecided";
          const newOnes = places.filter((relay) => !isPrivateRelay(relay));
          if (reader.account) admitPrivateServices(reader, newOnes);
          return places;
        }),
      );
    }),
    startWith("undecided" as const),
  );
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
