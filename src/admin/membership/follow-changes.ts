import type { NostrEvent } from "nostr-tools/pure";
import { delay, distinctUntilChanged, filter, map, merge, pairwise, startWith, take, takeUntil } from "rxjs";
import { announcementCoordinate, type RepoCoordinate } from "@/events/coordinates";
import { tagValue } from "@/events/tag-values";
import { isNewerEvent } from "@/lib/newest-first";
import { deletionTombstones, eventStore } from "@/nostr/event-store";
import { outboxStore } from "@/nostr/outbox/outbox";
import { OUTBOX_RETRY_DELAYS_MS } from "@/nostr/outbox/outbox-item";
import { PartlyPublishedError } from "@/nostr/outbox/private-publication";
import { publicationGroups } from "@/nostr/outbox/publish-groups";
import { fixedRelayGroupId } from "@/nostr/outbox/relay-group-id";
import { toast } from "@/ui/feedback/toast-store";
import { keepsRoles } from "./kept-roles";
import { forgetPendingChange, type PendingChange, pendingChanges } from "./pending-changes";

/** Hands a change of a public repository's members to the outbox, for everybody who may read them. */
export function publishChange(announcement: NostrEvent, relayUrls: readonly string[]): Promise<void> {
  const relays = fixedRelayGroupId(relayUrls);
  const groups = publicationGroups(announcement, [
    announcementCoordinate(announcement),
    ...(relays ? [relays] : []),
  ]);
  return outboxStore.publish(announcement, groups);
}

/**
 * Done when one relay of the private repository has the change: from then on it is in effect. The device keeps nothing
 * of it, so relays that missed it are only tried again while the page is open.
 */
export async function publishPrivateChange(
  announcement: NostrEvent,
  repository: RepoCoordinate,
): Promise<void> {
  const publish = () => outboxStore.publish(announcement, [repository]);
  await publish().catch((error: unknown) => {
    if (!(error instanceof PartlyPublishedError)) throw error;
    void tryAgain(publish);
  });
}

async function tryAgain(publish: () => Promise<void>): Promise<void> {
  for (const delay of OUTBOX_RETRY_DELAYS_MS) {
    await new Promise((resolve) => setTimeout(resolve, delay));
    const isDone = await publish().then(
      () => true,
      () => false,
    );
    if (isDone) return;
  }
}

const followed = new Set<string>();

/** Follows the changes of earlier visits and of other windows as well. */
export function followPendingChanges(): void {
  pendingChanges.subscribe((changes) => {
    for (const change of changes) {
      const { announcement, isMistaken, owedTo } = change;
      if (isMistaken || followed.has(announcement.id)) continue;
      followChange(announcement);
      if (deletionTombstones.check(announcement)) forgetPendingChange(announcement.id);
      else if (owedTo) handOn(change, owedTo);
    }
  });
}

function handOn({ announcement, signedAt }: PendingChange, relayUrls: readonly string[]): void {
  const handedOn = (change: PendingChange) =>
    change.announcement.id === announcement.id ? { announcement, signedAt } : change;
  publishChange(announcement, relayUrls).then(
    () => pendingChanges.next(pendingChanges.value.map(handedOn)),
    (error) => console.warn("Could not hand a membership change to the outbox; the next visit will:", error),
  );
}

/** Another device may have changed the members at the same time, and its version still be on its way. */
const CROSSING_MS = 60_000;

/** Waits until a relay has given the change back, and tells whoever made it if a later version takes it back. */
export function followChange(announcement: NostrEvent): void {
  const { id, kind, pubkey } = announcement;
  if (followed.has(id)) return;
  followed.add(id);
  const current = () => eventStore.getReplaceable(kind, pubkey, tagValue(announcement, "d"));
  const versions$ = eventStore.insert$.pipe(
    filter((event) => event.kind === kind && event.pubkey === pubkey),
    startWith(undefined),
    map(current),
    filter((event) => event !== undefined),
  );
  const arrival$ = versions$.pipe(
    filter((event) => event.id === id),
    take(1),
  );
  const replacement$ = versions$.pipe(
    filter((event) => isNewerEvent(event, announcement)),
    take(1),
  );
  // Its author dismissed it, or has deleted the repository.
  const withdrawal$ = outboxStore.items$.pipe(
    map((items) => items.some((item) => item.id === id)),
    distinctUntilChanged(),
    pairwise(),
    filter(([, isQueued]) => !isQueued),
  );
  merge(arrival$, replacement$, withdrawal$)
    .pipe(take(1))
    .subscribe(() => forgetPendingChange(id));
  const hasCrossed$ = arrival$.pipe(delay(CROSSING_MS));
  replacement$.pipe(takeUntil(merge(hasCrossed$, withdrawal$))).subscribe((latest) => {
    if (keepsRoles(announcement, latest)) return;
    toast({
      variant: "destructive",
      duration: Number.POSITIVE_INFINITY,
      title: `Your change to the maintainers of ${tagValue(announcement, "d")} was undone`,
      description:
        "A newer version of your announcement doesn’t contain it. Check the maintainers in the repository’s settings.",
    });
  });
}
