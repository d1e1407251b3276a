import {
  concat,
  defer,
  ignoreElements,
  type Observable,
  shareReplay,
  switchMap,
  takeWhile,
  timer,
} from "rxjs";
import { lookupRelaysSetting } from "@/device/settings";
import { PROFILE_KIND } from "@/events/event-kinds";
import { eventStore } from "@/nostr/event-store";
import { quickAddressLoader } from "@/nostr/loaders/address-loaders";
import { relayPool } from "@/nostr/relay-pool";
import { readFromRelays } from "@/nostr/subscriptions/read-from-relays";
import type { Reading } from "@/nostr/subscriptions/relay-progress";

interface Question {
  readonly authors: string[];
  readonly reading$: Observable<Reading>;
}

const GATHERING_MS = 200;
let gathering: Question | undefined;

/** Relays take few questions at once, and many who comment may have no profile: those of one moment share a question. */
function ask(pubkey: string): Observable<Reading> {
  gathering ??= newQuestion();
  gathering.authors.push(pubkey);
  return gathering.reading$;
}

function newQuestion(): Question {
  const authors: string[] = [];
  const reading$ = timer(GATHERING_MS).pipe(
    switchMap(() => {
      gathering = undefined;
      return readFromRelays(relayPool, lookupRelaysSetting, [{ kinds: [PROFILE_KIND], authors }], eventStore);
    }),
    takeWhile((reading) => reading !== "read", true),
    shareReplay({ bufferSize: 1, refCount: true }),
  );
  return { authors, reading$ };
}

/** Looks for a profile that isn't at hand, until all relays have told. Nothing comes before it is known how far they have. */
export function searchProfile(pubkey: string): Observable<Reading> {
  return concat(
    quickAddressLoader({ kind: PROFILE_KIND, pubkey }).pipe(ignoreElements()),
    defer(() => ask(pubkey)),
  );
}
