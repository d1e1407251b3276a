import { combineLatest, map, merge, type Observable, of, startWith, switchMap } from "rxjs";
import { extraRelaysSetting, gitIndexRelaysSetting, relayCurationModeSetting } from "@/device/settings";
import { normalizeRelayUrl, normalizeRelayUrlList } from "@/lib/relay-url";
import { findMailboxes } from "@/nostr/loaders/find-mailboxes";
import { relayLiveness } from "@/nostr/relay-pool";
import type { LiveRelayGroup } from "@/nostr/repository-relay-group";
import type { RelaySearchGroup } from "../event-search/find-event";

/** Where the items of a repository are looked for. */
export interface ItemRelays {
  readonly repoRelayGroup: LiveRelayGroup;
  readonly extraRelaysForMaintainerMailboxCoverage: LiveRelayGroup;
  /** Nobody but the repository's own relays may hear of its items. */
  readonly isPrivate: boolean;
}

const AUTHOR_INBOX_EXTRA_RELAYS = 3;
/** With so many of the author's relays among the repository's own, answers to the author arrive there. */
const AUTHOR_INBOX_COVERED_THRESHOLD = 2;

/** Beyond those that its maintainers chose; asked only at the reader's wish, or when settings say so. */
const FURTHER_RELAYS = [
  { label: "git index", relays$: gitIndexRelaysSetting },
  { label: "fallback relays", relays$: extraRelaysSetting },
] as const;

/** Which relays to ask for an item itself, and what the screen calls them. */
export function itemSearchGroups(relays: ItemRelays, searchesFurther: boolean): RelaySearchGroup[] {
  const own = { label: "repo relays", relays$: relays.repoRelayGroup };
  if (relays.isPrivate) return [own];
  if (relayCurationModeSetting.value === "repo") return searchesFurther ? [own, ...FURTHER_RELAYS] : [own];
  const [index, fallback] = FURTHER_RELAYS;
  const mailboxes = {
    label: "maintainer outbox relays",
    relays$: relays.extraRelaysForMaintainerMailboxCoverage,
  };
  return [own, mailboxes, index, { ...fallback, deferred: true }];
}

/** Some of the relays where the author reads, unless the repository's own are among them. */
function authorInboxSupplement(
  author: string,
  repoRelays$: Observable<readonly string[]>,
): Observable<readonly string[]> {
  return combineLatest([findMailboxes(author), repoRelays$]).pipe(
    map(([mailboxes, repoRelays]) => {
      const own = new Set(normalizeRelayUrlList(repoRelays));
      const unhealthy = new Set(relayLiveness.unhealthy.map(normalizeRelayUrl));
      const online = new Set(relayLiveness.online.map(normalizeRelayUrl));
      const inboxes = normalizeRelayUrlList(mailboxes.inboxes).filter((url) => !unhealthy.has(url));
      const others = inboxes.filter((url) => !own.has(url));
      if (inboxes.length - others.length >= AUTHOR_INBOX_COVERED_THRESHOLD) return [];
      return others
        .sort((a, b) => Number(online.has(b)) - Number(online.has(a)))
        .slice(0, AUTHOR_INBOX_EXTRA_RELAYS);
    }),
  );
}

/** Where the statuses, labels and comments of an item are published. */
export function activityRelays(
  { repoRelayGroup, isPrivate }: ItemRelays,
  author$: Observable<string>,
): Observable<readonly string[]> {
  if (isPrivate) return repoRelayGroup;
  const inboxes$ = combineLatest([author$, relayCurationModeSetting]).pipe(
    switchMap(([author, mode]) =>
      mode === "outbox" ? authorInboxSupplement(author, repoRelayGroup) : of([]),
    ),
    startWith([]),
  );
  return combineLatest([repoRelayGroup, inboxes$]).pipe(map((lists) => lists.flat()));
}

/** Where else people may have answered. Each list adds to those before it. */
export function furtherThreadRelays(
  { extraRelaysForMaintainerMailboxCoverage, isPrivate }: ItemRelays,
  searchesFurther$: Observable<boolean>,
): Observable<readonly string[]> {
  if (isPrivate) return of([]);
  const mailboxes$ = relayCurationModeSetting.pipe(
    switchMap((mode) => (mode === "outbox" ? extraRelaysForMaintainerMailboxCoverage : of([]))),
  );
  const further$ = searchesFurther$.pipe(
    switchMap((isWanted) => (isWanted ? merge(...FURTHER_RELAYS.map(({ relays$ }) => relays$)) : of([]))),
  );
  return merge(mailboxes$, further$);
}
