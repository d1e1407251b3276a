import type { NostrEvent } from "applesauce-core/helpers/event";
import { isPrivateRelay, markEventPrivate } from "@/device/private-repository-registry";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { isPrivateRepoAnnouncement } from "@/events/repository/announcement";
import { isValidEvent } from "./event-store";

/** Marks as private what a private relay sends, except the public repositories it may announce as well. */
export function markIfPrivate(event: NostrEvent, relayUrl: string): void {
  if (!isPrivateRelay(relayUrl) || !isValidEvent(event)) return;
  if (event.kind === REPO_ANNOUNCEMENT_KIND && !isPrivateRepoAnnouncement(event)) return;
  markEventPrivate(event);
}
