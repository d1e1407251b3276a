/*
 * Draws the line below a thread that says who resolved it and when. `authorised` decides between
 * the wording of a resolution and that of a mere proposal, and whether the check mark is coloured.
 * If the active account wrote the event, a dialog to request its deletion is offered as well.
 */
import { CircleCheck } from "lucide-react";
import { DeletionRequestDialog } from "@/conversation/comments/deletion-dialog";
import type { ThreadResolution } from "@/conversation/comments/thread-resolution";
import { EventTime } from "@/conversation/timeline/timeline-row";
import type { RepoCoordinate } from "@/events/coordinates";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { UserLink } from "@/identity/people/user-link";

interface InlineResolutionCardProps {
  resolution: ThreadResolution;
  repoCoords: readonly RepoCoordinate[];
}

/** Who called a thread resolved. Only a maintainer's word closes it. */
export function InlineResolutionCard({ resolution, repoCoords }: InlineResolutionCardProps) {
  const { event, authorised } = resolution;
  // With no account active this compares undefined with the author's key, so the dialog stays
  // away.
  const isOwn = useActivePubkey() === event.pubkey;
  return (
    <p className="flex min-h-9 flex-wrap items-center gap-x-1.5 border-t px-3 py-1 text-sm text-muted">
      <CircleCheck aria-hidden className={`size-4 ${authorised ? "text-resolved" : ""}`} />
      <UserLink pubkey={event.pubkey} className="text-ink" />
      {authorised ? "marked as resolved" : "proposed resolving (not a maintainer)"}
      <EventTime event={event} />
      {isOwn && (
        <span className="ml-auto">
          <DeletionRequestDialog event={event} repoCoords={repoCoords} label="resolution" />
        </span>
      )}
    </p>
  );
}
