import {
  asapScheduler,
  catchError,
  combineLatest,
  concat,
  debounceTime,
  defer,
  distinctUntilChanged,
  filter,
  finalize,
  from,
  map,
  merge,
  type Observable,
  of,
  startWith,
  switchMap,
  tap,
} from "rxjs";
import { privateRegistryVersion } from "@/device/private-repository-registry";
import { repoCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { tagValue } from "@/events/tag-values";
import { type PrivateGitRelayListState, privateGitRelayListState } from "@/git/access/private-relay-session";
import { accounts } from "@/identity/accounts/accounts";
import { sameStringList } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { fetchReplaceableIfMissing } from "@/nostr/loaders/current-replaceable";
import { holdBackLoading } from "@/nostr/loaders/event-loaders";
import {
  discoverPrivateRepository,
  inspectKnownRepository,
  type KnownRepository,
} from "./discover-private-repository";
import type { PrivateRepositoryProbe } from "./repository-resolution";

const LOADING: PrivateRepositoryProbe = { status: "loading" };
const ABSENT: PrivateRepositoryProbe = { status: "absent" };

function idsOf({ announcement, view }: KnownRepository): string[] {
  return [announcement, ...(view?.discoveredAnnouncements ?? [])].map((event) => event?.id ?? "");
}

function saysTheSame(a: KnownRepository, b: KnownRepository): boolean {
  return (
    a.isPrivate === b.isPrivate &&
    a.wasPrivate === b.wasPrivate &&
    sameStringList(a.relays, b.relays) &&
    sameStringList(idsOf(a), idsOf(b))
  );
}

/** What is known of the repository, again whenever that changes. Never makes anybody look for it. */
function watchKnownRepository(pubkey: string, identifier: string): Observable<KnownRepository> {
  const announcementChanges = merge(eventStore.insert$, eventStore.remove$).pipe(
    filter((event) => event.kind === REPO_ANNOUNCEMENT_KIND && tagValue(event, "d") === identifier),
  );
  return merge(announcementChanges, privateRegistryVersion).pipe(
    debounceTime(0, asapScheduler), // finding a private repository changes several things in one go
    startWith(undefined),
    map(() => inspectKnownRepository(pubkey, identifier)),
    distinctUntilChanged(saysTheSame),
  );
}

function sameSession(a: PrivateGitRelayListState, b: PrivateGitRelayListState): boolean {
  return a.generation === b.generation && a.sourceEvent?.id === b.sourceEvent?.id;
}

/**
 * Whether a repository is a private one that the signed-in person can read. Until that is clear, nobody on this page
 * looks for its announcement on public relays.
 */
export function probePrivateRepository(
  pubkey: string,
  identifier: string,
  hintRelays: readonly string[],
): Observable<PrivateRepositoryProbe> {
  return defer(() => {
    const coordinate = repoCoordinate(pubkey, identifier);
    let release = holdBackLoading(coordinate);
    let lastFound: { list: PrivateGitRelayListState; probe: PrivateRepositoryProbe } | undefined;

    const evaluate = (
      account: typeof accounts.active,
      list: PrivateGitRelayListState,
      known: KnownRepository,
    ): Observable<PrivateRepositoryProbe> => {
      if (account && list.pubkey !== account.pubkey) return of(LOADING); // its session is about to begin
      if (known.announcement && !known.isPrivate && !known.wasPrivate) return of(ABSENT);
      const before = lastFound && sameSession(lastFound.list, list) ? lastFound.probe : LOADING;
      const discovery = defer(() =>
        discoverPrivateRepository({ pubkey, identifier, hintRelays, account, list, known }),
      ).pipe(
        catchError((cause) => {
          const error = cause instanceof Error && cause.message;
          return of<PrivateRepositoryProbe>({
            status: "unavailable",
            error: error || "Private repository discovery did not complete safely.",
          });
        }),
        tap((probe) => {
          lastFound = probe.status === "found" ? { list, probe } : undefined;
        }),
      );
      return concat(of(before), discovery);
    };

    // What the device remembers of a public repository spares its page the questions to private services.
    return from(fetchReplaceableIfMissing(REPO_ANNOUNCEMENT_KIND, pubkey, identifier)).pipe(
      switchMap(() =>
        combineLatest([accounts.active$, privateGitRelayListState, watchKnownRepository(pubkey, identifier)]),
      ),
      switchMap(([account, list, known]) => evaluate(account, list, known)),
      startWith(LOADING),
      distinctUntilChanged(),
      tap(({ status }) => {
        const isDecided = status === "absent" || status === "found";
        const releaseNext = isDecided ? () => {} : holdBackLoading(coordinate);
        release();
        release = releaseNext;
      }),
      finalize(() => release()),
    );
  });
}
