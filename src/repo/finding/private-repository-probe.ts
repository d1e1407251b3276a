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
import { readerOfHistoryEntry } from "@/device/private-history-entry";
import { markPrivateCoordinate, privateRegistryVersion } from "@/device/private-repository-registry";
import { repoCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { tagValue } from "@/events/tag-values";
import { admitPrivateServices, type PrivateReader, privateReader$ } from "@/git/access/private-reader";
import type { PrivateGitRelayListState } from "@/git/access/private-relay-session";
import { isSomebodyRemembered } from "@/identity/accounts/saved-accounts";
import { sameStringList } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { fetchStoredReplaceable } from "@/nostr/loaders/stored-replaceable";
import { holdBack } from "@/nostr/where-to-ask";
import {
  declaredRelays,
  discoverOnNamedServices,
  discoverOnOwnServices,
  findNamedServices,
  inspectKnownRepository,
  type KnownRepository,
  keepPrivate,
} from "./discover-private-repository";
import type { PrivateRepositoryProbe } from "./repository-resolution";

const LOADING: PrivateRepositoryProbe = { status: "loading" };
const ABSENT = { status: "absent", isInDoubt: false } satisfies PrivateRepositoryProbe;
const CLOSED = { status: "closed" } as const;
const ACCOUNTS_UNREAD =
  "This device couldn't read who is signed in, and the repository may be a private one. Reload the page, or log in again.";
const unavailable = (error: string) => ({ status: "unavailable", error }) as const;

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
    const earlierReader = readerOfHistoryEntry();
    if (earlierReader !== undefined) markPrivateCoordinate(coordinate);
    let endHold: ReturnType<typeof holdBack> | undefined = holdBack(coordinate);
    let lastFound: { list: PrivateGitRelayListState; probe: PrivateRepositoryProbe } | undefined;
    /** Whoever last had the repository open on this page. */
    let lastReader: string | undefined;

    const ask = (reader: PrivateReader, known: KnownRepository): Observable<PrivateRepositoryProbe> => {
      const { account, list } = reader;
      if (!account && (known.isPrivate || known.wasPrivate))
        return of(unavailable("Log in to open this private repository."));
      // Whose repository it may be is unknown while the device fails to tell who is signed in.
      if (!account && isSomebodyRemembered()) return of(unavailable(ACCOUNTS_UNREAD));
      // The services that one account was led to must not meet the next one's key: they would see who is who.
      const openedBy = lastReader ?? earlierReader;
      const hints = openedBy === undefined || openedBy === account?.pubkey ? hintRelays : [];
      const servicesAmong = (relays: readonly string[]) => from(findNamedServices(relays, list, known));
      if (!account)
        return servicesAmong([...hints, ...declaredRelays(known)]).pipe(
          map(({ relays, mayBeMore }) =>
            relays.length > 0
              ? unavailable("Log in to open a repository on a private Git service.")
              : { ...ABSENT, isInDoubt: mayBeMore },
          ),
        );
      const discovery = { pubkey, identifier, list, known };
      // Whatever changes meanwhile ends this between two steps, so an overtaken run leaves nothing behind.
      return servicesAmong(declaredRelays(known)).pipe(
        switchMap(({ relays }) => {
          admitPrivateServices(reader, relays);
          return discoverOnOwnServices(discovery, relays);
        }),
        switchMap((finding) =>
          finding !== "not held"
            ? of(finding)
            : servicesAmong(hints).pipe(
                switchMap((services) => {
                  admitPrivateServices(reader, services.relays);
                  return discoverOnNamedServices(discovery, services);
                }),
              ),
        ),
        map((finding) => {
          if (finding.status !== "found") return finding;
          const { view, relayUrls } = finding;
          admitPrivateServices(reader, relayUrls);
          keepPrivate(finding);
          return { status: "found", relayUrls, repo: { ...view, isPrivate: true } };
        }),
      );
    };

    const evaluate = (reader: PrivateReader | undefined): Observable<PrivateRepositoryProbe> => {
      // Read now: what the last account knew is gone with its session, which may have ended this very moment.
      const known = inspectKnownRepository(pubkey, identifier);
      if (known.announcement && !known.isPrivate && !known.wasPrivate) return of(ABSENT);
      if (!reader) return of(LOADING);
      const before = lastFound && sameSession(lastFound.list, reader.list) ? lastFound.probe : LOADING;
      const answer = ask(reader, known).pipe(
        catchError((cause) => {
          const error = cause instanceof Error && cause.message;
          return of(unavailable(error || "Private repository discovery did not complete safely."));
        }),
        map((probe) => {
          const pubkey = reader.account?.pubkey;
          const isFound = probe.status === "found";
          lastFound = isFound ? { list: reader.list, probe } : undefined;
          if (isFound) lastReader = pubkey;
          const isClosed = lastReader !== pubkey && lastReader !== undefined && probe.status !== "loading";
          return isClosed ? CLOSED : probe;
        }),
      );
      return concat(of(before), answer);
    };

    // What the device remembers of a public repository spares its page the questions to private services. One that is at
    // hand already is known at once, so that its page is drawn without placeholders.
    const isKnown = eventStore.hasReplaceable(REPO_ANNOUNCEMENT_KIND, pubkey, identifier);
    const stored = isKnown
      ? of(undefined)
      : fetchStoredReplaceable(REPO_ANNOUNCEMENT_KIND, pubkey, identifier);
    return from(stored).pipe(
      switchMap(() => combineLatest([privateReader$, watchKnownRepository(pubkey, identifier)])),
      switchMap(([reader]) => evaluate(reader)),
      startWith(LOADING),
      distinctUntilChanged(),
      tap((probe) => {
        const isDecided = probe.status === "absent" || probe.status === "found";
        endHold ??= holdBack(coordinate);
        if (!isDecided) return;
        endHold(probe.status === "absent" && probe.isInDoubt ? "doubtful" : "clear");
        endHold = undefined;
      }),
      finalize(() => endHold?.("doubtful")), // the page was left before it was clear
    );
  });
}
