import {
  combineLatest,
  distinctUntilChanged,
  filter,
  groupBy,
  map,
  mergeMap,
  type Observable,
  ReplaySubject,
  share,
  switchMap,
  take,
} from "rxjs";
import { PROFILE_KIND } from "@/events/event-kinds";
import { readProfile } from "@/events/profile";
import { sameStringList, sortedSetKey, unique } from "@/lib/sets";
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
  const verifications = useStreamOf(key, () => watchVerifications(unique(pubkeys), graspDomains));
  return key === undefined ? NOBODY : (verifications ?? PENDING);
}

function watchVerifications(
  pubkeys: readonly string[],
  graspDomains: readonly string[],
): Observable<IdentityVerifications> {
  const profiles$ = loadSignerProfiles(pubkeys).pipe(share({ connector: () => new ReplaySubject(1) }));
  const isTold$ = profiles$.pipe(
    map((reading) => reading !== "loading"),
    filter(Boolean),
    take(1),
  );
  const found$ = isTold$.pipe(switchMap(() => watchAnswersOfDomains(pubkeys, graspDomains)));
  return combineLatest([profiles$, found$]).pipe(
    map(([profiles, identities]) => ({
      reading: readingOf(identities, graspDomains, profiles),
      identities,
    })),
  );
}

type Answers = ReadonlyMap<string, readonly IdentityVerification[]>;

/**
 * What the domains say of each signer, once they have spoken of all. Each is asked once about a signer: whoever keeps
 * changing their profile is only asked about anew where that names another address, and nobody else waits for that.
 */
function watchAnswersOfDomains(
  pubkeys: readonly string[],
  graspDomains: readonly string[],
): Observable<Answers> {
  const asked = new Map<string, ReturnType<typeof verifyNip05Identity>>();
  const ask = (address: string, pubkey: string) => {
    const key = `${address} ${pubkey}`;
    const answer = asked.get(key) ?? verifyNip05Identity(address, pubkey);
    asked.set(key, answer);
    return answer;
  };
  const answers = new Map<string, readonly IdentityVerification[]>();
  return watchStoredEvents(eventStore, [{ kinds: [PROFILE_KIND], authors: [...pubkeys] }]).pipe(
    mergeMap(() =>
      pubkeys.map((pubkey) => {
        const claimed = claimedBy(pubkey);
        const hasProfile = claimed !== undefined;
        return { pubkey, hasProfile, addresses: addressesToVerify(claimed, graspDomains) };
      }),
    ),
    groupBy(({ pubkey }) => pubkey),
    mergeMap((ofSigner) =>
      ofSigner.pipe(
        distinctUntilChanged(
          (a, b) => a.hasProfile === b.hasProfile && sameStringList(a.addresses, b.addresses),
        ),
        switchMap(async ({ pubkey, addresses }) => {
          const found = await Promise.all(addresses.map((address) => ask(address, pubkey)));
          answers.set(
            pubkey,
            found.filter((answer) => answer !== undefined),
          );
        }),
      ),
    ),
    filter(() => answers.size === pubkeys.length),
    map(() => new Map(answers)),
  );
}

/** Undefined without a profile, and empty where that names no address. */
function claimedBy(pubkey: string): string | undefined {
  const profile = eventStore.getReplaceable(PROFILE_KIND, pubkey);
  return profile && (readProfile(profile)?.nip05 ?? "");
}

function readingOf(identities: Answers, graspDomains: readonly string[], profiles: Reading): Reading {
  // Only the services' own addresses: anybody may write one that never answers into their profile.
  const ownAddresses = addressesToVerify(undefined, graspDomains);
  const hasFailed = [...identities.values()].some((answers) =>
    answers.some(({ failed, nip05 }) => failed && ownAddresses.includes(nip05)),
  );
  const lacksProfile =
    profiles !== "read" && [...identities.keys()].some((pubkey) => claimedBy(pubkey) === undefined);
  return hasFailed || lacksProfile ? "partly" : "read";
}
