/*
 * Lays out a series of patches as a commit graph whose rows link to the pages of the single
 * patches. Event ids stand in for commit hashes in the layout, so a patch without a commit id can
 * have a row too, and a map leads from a row back to its patch. How well the patches apply matters
 * only for the warning above the list, which needs both a guessed base and at least one failed
 * file.
 */
import { useMemo } from "react";
import { displayCommitsFromSubjects, layoutCommitGraph } from "@/code/history/commit-graph-layout";
import { CommitGraphRow, graphColumnStyle } from "@/code/history/commit-graph-row";
import { shortCommitId } from "@/git/objects/commit-ids";
import { toNevent } from "@/links/event-reference";
import { useRepoRelays } from "@/repo/repo-context";
import { Badge } from "@/ui/controls/badge";
import { useIsMobile } from "@/ui/mobile-layout";
import {
  FailureReasonText,
  NO_CLEAN_FIT,
  PatchFailureWarning,
  UNKNOWN_MERGE_BASE,
} from "./patch-application-notices";
import { patchToDisplayCommit } from "./patch-to-commit";
import { type PatchesOnBranch, useKnownPatchApplication } from "./use-patch-application";

/** Large enough for a finger. */
const PHONE_ROW_HEIGHT = 48;

/** The patches of a series as the commits that they were made from, the first on top. */
export function PatchCommitList({ prBasePath, ...series }: PatchesOnBranch & { prBasePath: string }) {
  const { patches, base } = series;
  // Counts as 0 as long as no result is known, so the list shows without a warning until then.
  const failedCount = useKnownPatchApplication(series)?.failedCount ?? 0;
  const relayHints = useRepoRelays();
  const height = useIsMobile() ? PHONE_ROW_HEIGHT : undefined;
  // Each patch follows the one before, whatever their commits say.
  const { rows, laneCount } = useMemo(() => {
    // Only the first patch is asked for its parent, since the others hang on their predecessors.
    // It is undefined for an empty series or a patch that names no parent.
    const parent = patches[0]?.parentCommitId;
    const commits = displayCommitsFromSubjects(
      patches.map(({ id, subject }) => ({ hash: id, subject })),
      parent,
    );
    return layoutCommitGraph(commits, { continuesBelow: true });
  }, [patches]);
  // Keyed by event id because that is what the layout got as hash; the commit id would not find
  // the patch again.
  const patchesById = new Map(patches.map((patch) => [patch.id, patch]));
  return (
    <div className="flex flex-col gap-3">
      {base.isGuessed && failedCount > 0 && (
        <PatchFailureWarning summary={NO_CLEAN_FIT + UNKNOWN_MERGE_BASE}>
          <FailureReasonText reason="hunk-mismatch" isBaseGuessed />
          <p>Individual commit diffs show the raw patch diff.</p>
        </PatchFailureWarning>
      )}
      <ol
        aria-label="Commits"
        style={graphColumnStyle(laneCount)}
        className="overflow-hidden rounded-lg border bg-surface"
      >
        {rows.toReversed().map((row) => {
          const patch = patchesById.get(row.commit.hash);
          // A row whose hash belongs to no patch of the series is left out.
          if (!patch) return null;
          const { id, commitId, subject, body } = patch;
          const { committer } = patchToDisplayCommit(patch);
          return (
            <li key={id}>
              <CommitGraphRow
                graphRow={row}
                flip
                height={height}
                subject={subject}
                subjectTitle={body ? `${subject}\n\n${body}` : subject}
                href={`${prBasePath}/commit/${toNevent(id, relayHints)}`}
                shortHash={commitId ? shortCommitId(commitId) : "[unknown]"}
                hashTitle={commitId ?? "No git commit ID — click to view patch event"}
                authorName={committer.name}
                timestamp={committer.timestamp}
                badge={
                  <Badge variant="outline" title="Sourced from a Nostr patch event" className="max-md:hidden">
                    patch
                  </Badge>
                }
              />
            </li>
          );
        })}
      </ol>
    </div>
  );
}
