import { lastValueFrom, mergeMap, Subject } from "rxjs";
import { PROFILE_KIND } from "@/events/event-kinds";
import { lightningAddressOf, type Profile, readProfile } from "@/events/profile";
import { unixNow } from "@/lib/newest-first";
import { unique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { quickAddressLoader } from "@/nostr/loaders/address-loaders";
import { fetchLnurlPayInfo } from "./lnurl-pay";
import type { WalletService } from "./zap-standing";

/** Services hardly ever change their keys, but an address of one's own may lead to another service from one day to the next. */
const ANSWER_HOLDS_S = 3600;
const PATIENCE_MS = 15_000;

/** A page may show receipts for many people, whose services are strangers' servers. */
const ASKED_AT_ONCE = 4;
const questions$ = new Subject<() => Promise<unknown>>();
questions$.pipe(mergeMap((ask) => ask(), ASKED_AT_ONCE)).subscribe();

/** Asks the service that a person's profile names, unless it is known what it says. Fails when it can't be read. */
export async function readWalletService(
  person: string,
  known: WalletService | undefined,
): Promise<WalletService> {
  // A receipt by a new key is often the first sign that somebody has moved, and the profile at hand an old one.
  const address = lightningAddressOf(await findProfile(person, known !== undefined)) ?? "";
  const askedAt = unixNow();
  if (known?.address === address && askedAt - known.askedAt < ANSWER_HOLDS_S) return known;
  const key = address && (await inTurn(() => askForKey(address)));
  return { person, address, askedAt, keys: unique([...(key ? [key] : []), ...(known?.keys ?? [])]) };
}

async function findProfile(pubkey: string, mayBeOld: boolean): Promise<Profile | undefined> {
  const held = () => eventStore.getReplaceable(PROFILE_KIND, pubkey);
  if (mayBeOld || !held())
    await lastValueFrom(quickAddressLoader({ kind: PROFILE_KIND, pubkey }), { defaultValue: null });
  const event = held();
  if (!event) throw new Error("No profile was found.");
  return readProfile(event);
}

async function askForKey(address: string): Promise<string | undefined> {
  const { allowsNostr, nostrPubkey } = await fetchLnurlPayInfo(address, AbortSignal.timeout(PATIENCE_MS));
  return allowsNostr ? nostrPubkey : undefined;
}

function inTurn<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
  return new Promise((resolve, reject) => {
    questions$.next(() => ask().then(resolve, reject));
  });
}
