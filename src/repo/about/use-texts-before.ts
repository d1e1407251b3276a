/*
 * Finds the former version of an announcement on the device and works out which repository texts
 * held before it.
 */
import { use$ } from "applesauce-react/hooks/use-$";
import type { NostrEvent } from "nostr-tools/pure";
import { from } from "rxjs";
import { readFormerVersion } from "@/device/local-event-cache";
import type { RepositoryView } from "@/events/authority/repository-view";
import {
  announcementsOfMaintainers,
  type RepositoryTexts,
  sameTexts,
  speakingAnnouncement,
  textsWithout,
} from "@/events/authority/speaking-announcement";
import { deletionTombstones } from "@/nostr/event-store";

/** What was said of the repository before this announcement, if that is another text and the device still has it. */
export function useTextsBefore(repo: RepositoryView, announcement: NostrEvent): RepositoryTexts | undefined {
  const { id, pubkey } = announcement;
  // A failed read counts as having no former version. Depending on the id starts a new read only
  // for another announcement.
  const former = use$(() => from(readFormerVersion(announcement).catch(() => undefined)), [id]);
  const isSpeaking = speakingAnnouncement(announcementsOfMaintainers(repo))?.id === id;
  // Nothing is returned unless this announcement supplies the current texts, nor when the former
  // version was deleted.
  if (!former || !isSpeaking || deletionTombstones.check(former)) return undefined;
  const texts = textsWithout(pubkey, repo, [former]);
  return texts && !sameTexts(texts, repo) ? texts : undefined;
}
