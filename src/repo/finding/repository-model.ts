import type { Model } from "applesauce-core/event-store";
import type { NostrEvent } from "nostr-tools/pure";
import { distinctUntilChanged, Observable, Subscription } from "rxjs";
import { activeMemberPubkeys, roleSubjectPubkeys } from "@/events/authority/announcement-roles";
import { isDeletedByAuthor } from "@/events/authority/author-deletions";
import { resolveRepositoryView } from "@/events/authority/repository-components";
import type { RepositoryView } from "@/events/authority/repository-view";
import { synchronous } from "../synchronous-store";
import { deletionsBy } from "./deletions-by-author";
import { watchAnnouncement } from "./stored-announcements";

interface Person {
  /** Their announcement's members belong to the repository as well. Others only have a past in it. */
  isFollowed: boolean;
  current?: NostrEvent | undefined;
  /** Shows that there was an announcement once it has been deleted. */
  lastSeen?: NostrEvent;
}

function sameEvents(a: readonly NostrEvent[], b: readonly NostrEvent[]): boolean {
  return a.length === b.length && a.every((event, i) => event === b[i]);
}

/**
 * The repository that somebody's copy belongs to, kept current with the announcements of everybody who has to do with
 * it. With the deletions known to the device it also tells at once that there is none yet, and that it was deleted.
 */
export function RepositoryModel(
  pubkey: string,
  identifier: string,
  deletionEvidence?: Observable<readonly NostrEvent[]>,
): Model<RepositoryView | undefined> {
  return (store) =>
    new Observable<RepositoryView | undefined>((subscriber) => {
      const people = new Map<string, Person>();
      const announcements = new Subscription();
      let evidence: readonly NostrEvent[] | undefined;
      let deletions: readonly NostrEvent[] = [];
      let changesUnderWay = 0;

      /** One change may bring others along at once, such as the announcements of all whom an announcement names. */
      function change(apply: () => void) {
        changesUnderWay++;
        apply();
        if (--changesUnderWay === 0) tell();
      }

      function follow(person: string, isFollowed: boolean) {
        const known = people.get(person);
        if (known) {
          if (!isFollowed || known.isFollowed) return;
          known.isFollowed = true;
          followThoseNamedBy(known);
          return;
        }
        const entry: Person = { isFollowed };
        people.set(person, entry);
        announcements.add(
          watchAnnouncement(synchronous(store), person, identifier).subscribe((announcement) => {
            if (announcement === entry.current) return;
            change(() => {
              entry.current = announcement;
              if (!announcement) return;
              entry.lastSeen = announcement;
              followThoseNamedBy(entry);
            });
          }),
        );
      }

      function followThoseNamedBy({ isFollowed, current }: Person) {
        if (!isFollowed || !current) return;
        for (const member of activeMemberPubkeys(current)) follow(member, true);
        for (const subject of roleSubjectPubkeys(current)) follow(subject, false);
      }

      function tell() {
        if (evidence) deletions = deletionsBy(people.keys(), evidence);
        const known = [...people.values()].flatMap(({ current, lastSeen }) => {
          if (current) return current;
          return lastSeen && isDeletedByAuthor(lastSeen, deletions) ? lastSeen : [];
        });
        const hasAnnouncement = [...people.values()].some(({ lastSeen }) => lastSeen);
        if (!evidence && !hasAnnouncement) return;
        subscriber.next(resolveRepositoryView([...known, ...deletions], pubkey, identifier));
      }

      change(() => {
        follow(pubkey, true);
        announcements.add(
          deletionEvidence?.subscribe((newest) => {
            const isFirst = !evidence;
            evidence = newest;
            if (isFirst || !sameEvents(deletionsBy(people.keys(), newest), deletions)) change(() => {});
          }),
        );
      });
      return announcements;
    }).pipe(distinctUntilChanged());
}
RepositoryModel.getKey = (
  pubkey: string,
  identifier: string,
  deletionEvidence?: Observable<readonly NostrEvent[]>,
): string => `${pubkey}:${deletionEvidence ? "with deletions" : ""}:${identifier}`;
