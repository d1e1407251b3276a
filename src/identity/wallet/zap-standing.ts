import type { NostrEvent } from "applesauce-core/helpers/event";
import { BehaviorSubject } from "rxjs";
import { isPrivateEvent } from "@/device/private-repository-registry";
import { sharedList } from "@/device/settings";
import { getZapEntry, isPaidToAuthor, type Zapped } from "@/events/discussion/zap-events";
import { PROFILE_KIND } from "@/events/event-kinds";
import { lightningAddressOf, readProfile } from "@/events/profile";
import { tagValue } from "@/events/tag-values";
import { isRecord } from "@/lib/is-record";
import { pageDrawn } from "@/lib/page-drawn";
import { eventStore } from "@/nostr/event-store";

// Anybody can write a receipt for a payment that was never made. What counts is the word of the wallet service that the
// recipient names in their profile: it says which key it signs with. It belongs to a stranger, and learns who asks. So it
// is asked once for each person, when there is a receipt to show, and the device remembers what it said.

/** What a person's wallet service said. */
export interface WalletService {
  readonly person: string;
  /** The lightning address that led to it; empty when the person's profile names none. */
  readonly address: string;
  /** The keys that it signs with, and those of the services that the person had before. */
  readonly keys: readonly string[];
  /** In unix seconds. */
  readonly askedAt: number;
}

const MOST_REMEMBERED = 500;
/** Until then a service that couldn't be read isn't asked again. */
const REST_MS = 300_000;

const isTextList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((entry) => typeof entry === "string");

function readServices(text: string): WalletService[] {
  const list: unknown = JSON.parse(text);
  if (!Array.isArray(list)) throw new Error("The stored value is no list of wallet services");
  return list.flatMap((entry: unknown) => {
    if (!isRecord(entry)) return [];
    const { person, address, keys, askedAt } = entry;
    const isWhole =
      typeof person === "string" &&
      typeof address === "string" &&
      isTextList(keys) &&
      typeof askedAt === "number";
    return isWhole ? [{ person, address, keys, askedAt }] : [];
  });
}

const remembered = sharedList<WalletService>("walletServices", [], readServices);
let byPerson: ReadonlyMap<string, WalletService> = new Map();
remembered.subscribe((services) => {
  byPerson = new Map(services.map((service) => [service.person, service]));
});

/**
 * Whose wallet services are known for what they are today: receipts by other keys are no receipts. Whatever shows zaps
 * looks again when this changes.
 */
export const walletServicesRead$ = new BehaviorSubject<ReadonlySet<string>>(new Set());

export function rememberWalletService(service: WalletService): void {
  const { person } = service;
  const others = remembered.value.filter((other) => other.person !== person);
  remembered.next([service, ...others].slice(0, MOST_REMEMBERED));
  walletServicesRead$.next(new Set(walletServicesRead$.value).add(person));
}

/** Being asked, or at rest. */
const looked = new Set<string>();

async function lookUp(person: string): Promise<void> {
  if (looked.has(person)) return;
  looked.add(person);
  try {
    await pageDrawn();
    const { readWalletService } = await import("./read-wallet-service");
    const service = await readWalletService(person, byPerson.get(person));
    looked.delete(person);
    rememberWalletService(service);
  } catch (error) {
    console.warn("A wallet service can't be read, so its zaps aren't confirmed:", error);
    setTimeout(() => {
      looked.delete(person);
      walletServicesRead$.next(walletServicesRead$.value);
    }, REST_MS);
  }
}

/** Whether somebody's profile names another address than the one that was asked. */
function hasMoved(person: string): boolean {
  const asked = byPerson.get(person);
  const profile = asked && eventStore.getReplaceable(PROFILE_KIND, person);
  return profile !== undefined && (lightningAddressOf(readProfile(profile)) ?? "") !== asked?.address;
}

/** "unread" while nobody knows what the recipient's wallet service says. */
export type ZapStanding = "confirmed" | "unread" | "unproven";

/** Whether a receipt proves that somebody was paid for what was zapped. Only what is confirmed counts, anywhere. */
export function zapStanding(receipt: NostrEvent, zapped: Zapped): ZapStanding {
  const recipient = tagValue(receipt, "p");
  if (!recipient || !getZapEntry(receipt) || !isPaidToAuthor(receipt, zapped)) return "unproven";
  if (byPerson.get(recipient)?.keys.includes(receipt.pubkey)) return "confirmed";
  if (walletServicesRead$.value.has(recipient) && !hasMoved(recipient)) return "unproven";
  // Nobody outside hears that something private was looked at.
  if (!isPrivateEvent(receipt)) void lookUp(recipient);
  return "unread";
}
