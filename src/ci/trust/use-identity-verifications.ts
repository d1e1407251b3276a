import { distinctUntilChanged, from, map, type Observable, of, startWith, switchMap } from "rxjs";
import { PROFILE_KIND } from "@/events/event-kinds";
import { readProfile } from "@/events/profile";
import { sortedSetKey, unique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import type { Reading } from "@/nostr/subscriptions/relay-progress";
import { watchStoredEvents } from "@/nostr/watch-stored-events";
import { loadSignerProfiles } from "../ci-relay-queries";
import { useStreamOf } from "../use-stream-of";
import { addressesToVerify, verifyNip05Identity } from "./identity-verification";
import type { IdentityVerification } from "./repository-domains";

interface IdentityVerifications {
  /** Of the profiles, and of the domains that were asked about them. */
  readonly reading: Reading;
  readonly identities: ReadonlyMap<string, readonly IdentityVerification[]>;
}

const PENDING: IdentityVerifications = { reading: "loading", identities: new Map() };
const NOBODY: IdentityVerifications = { ...PENDING, reading: "read" };

/** Which of a repository's domains speak for these people. */
export function useIdentityVerifications(
  pubkeys: readonly string[],
  graspDomains: readonly string[],
): IdentityVerifications {
  const key =
    pubkeys.length > 0 ? `${sortedSetKey(pubkeys)} ${sortedSetKey(unique(graspDomains))}` : undefined;
  const verifications = useStreamOf(key, () => watchVerifications(pubkeys, graspDomains));
  return key === undefined ? NOBODY : (verifications ?? PENDING);
}

function watchVerifications(
  pubkeys: readonly string[],
  graspDomains: readonly string[],
): Observable<IdentityVerifications> {
  return loadSignerProfiles(pubkeys).pipe(
    switchMap((reading) => {
      if (reading === "loading") return of(PENDING);
      return watchClaimedAddresses(pubkeys).pipe(
        switchMap((claimed) =>
          from(verifyAll(pubkeys, claimed, graspDomains, reading)).pipe(startWith(PENDING)),
        ),
      );
    }),
  );
}

/** Undefined for those without a profile, and empty for those whose profile names no address. */
function watchClaimedAddresses(pubkeys: readonly string[]): Observable<(string | undefined)[]> {
  const addressOf = (pubkey: string) => {
    const profile = eventStore.getReplaceable(PROFILE_KIND, pubkey);
    return profile && (readProfile(profile)?.nip05 ?? "");
  };
  return watchStoredEvents(eventStore, [{ kinds: [PROFILE_KIND], authors: [...pubkeys] }]).pipe(
    map(() => pubkeys.map(addressOf)),
    distinctUntilChanged((a, b) => a.every((address, i) => address === b[i])),
  );
}

async function verifyAll(
  pubkeys: readonly string[],
  claimed: readonly (string | undefined)[],
  graspDomains: readonly string[],
  profiles: Reading,
): Promise<IdentityVerifications> {
  const verifications = await Promise.all(
    pubkeys.map(async (pubkey, i) => {
      const addresses = addressesToVerify(claimed[i], graspDomains);
      const answers = await Promise.all(addresses.map((address) => verifyNip05Identity(address, pubkey)));
      return [pubkey, answers.filter((answer) => answer !== undefined)] as const;
    }),
  );
  // Only the services' own addresses: anybody may write one that never answers into their profile.
  const ownAddresses = addressesToVerify(undefined, graspDomains);
  const hasFailed = verifications.some(([, answers]) =>
    answers.some(({ failed, nip05 }) => failed && ownAddresses.includes(nip05)),
  );
  const lacksProfile = profiles !== "read" && claimed.includes(undefined);
  return { reading: hasFailed || lacksProfile ? "partly" : "read", identities: new Map(verifications) };
}
