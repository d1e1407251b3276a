/*
 * Gathers what the servers hold, what was signed and what the page displays, and lets
 * chooseStateNotice pick at most one notice from it. The component then decides whether that
 * notice fits the selected source. A note on a commit's origin is separate and can stand above the
 * notice or alone.
 */
import { TriangleAlert } from "lucide-react";
import type { GitCommit } from "@/git/objects/commit-objects";
import { commitTimestamp } from "@/git/objects/commit-text";
import { isBeyondSigned } from "@/git/pool/pool-state";
import { useSingleCommit } from "@/git/pool/use-commit";
import { useRepoState } from "@/repo/repo-context";
import { mergeClassNames } from "@/ui/class-names";
import { Alert, AlertDescription, AlertTitle } from "@/ui/controls/alert";
import { effectiveSource } from "../explorer-source";
import type { GitPage } from "../git-page-frame";
import { CommitOriginNotice } from "../refs/commit-origin-notice";
import { fullRefName } from "../refs/ref-list";
import type { ShownPlace } from "../refs/use-shown-ref";
import { isProvenAhead } from "../servers/server-status";
import { chooseStateNotice } from "./state-notice";

/** Tells when what a page shows is not what the maintainers signed. */
export function StateWarnings({
  page: { pool, poolState, selectedSource },
  place,
  headCommit,
}: {
  page: GitPage;
  place: ShownPlace | undefined;
  headCommit: GitCommit | undefined;
}) {
  const { repoState, stateReading } = useRepoState();
  // Undefined for a page that shows a bare commit, and also while there is no place yet.
  const currentRef = place?.ref && fullRefName(place.ref);
  const { authoritativeHead: head } = poolState;
  // The head's time is used only in the notice for pages without a ref whose head is beyond the
  // signed commit. The last argument is true in all other cases.
  const newest = useSingleCommit(pool, head?.commitId, currentRef !== undefined || !isBeyondSigned(head));
  const notice = chooseStateNotice({
    head,
    headTime: commitTimestamp(newest),
    pulling: poolState.pulling,
    currentRef,
    state:
      stateReading !== "loading" && repoState
        ? { refs: repoState.refs, createdAt: repoState.event.created_at }
        : undefined,
    signedCommit: place?.ref?.signed?.commitId,
    isSubstitute: place?.ref?.isSubstitute,
    isAhead: currentRef !== undefined && isProvenAhead(poolState, currentRef, place?.commitId),
    displayedCommit: place?.commitId,
    displayedTime: commitTimestamp(headCommit),
    effectiveSource: effectiveSource(poolState, currentRef),
  });
  // Only for a commit opened without a branch or tag, and once that commit is loaded.
  const origin = place && !place.ref && headCommit && <CommitOriginNotice commitId={place.commitId} />;
  // With "nostr" selected the page shows the signed commit, so there is nothing to warn about. A
  // substitute is the exception: another commit stands in for the signed one, and the notice
  // stays.
  const showsSigned = selectedSource === "nostr" && !place?.ref?.isSubstitute;
  if (!notice || showsSigned) return origin;
  // The muted tone keeps the alert's own colors.
  const isWarning = notice.tone === "warning";
  return (
    <>
      {origin}
      <Alert
        role="status"
        className={mergeClassNames(
          "py-2.5",
          isWarning && "border-warning/40 bg-warning-soft [&>svg]:text-warning",
        )}
      >
        <TriangleAlert aria-hidden />
        <AlertTitle>{notice.title}</AlertTitle>
        <AlertDescription className={mergeClassNames(isWarning && "text-ink!")}>
          {notice.text}
        </AlertDescription>
      </Alert>
    </>
  );
}
