/*
 * Shows the combined diff of a whole series. While the patches are being applied, a list of
 * changed files taken from the patches alone stands in, marked as busy; the result then replaces
 * it. A failed read replaces the whole view with its reason and a retry, whereas files that don't
 * apply only add a warning above the diff, with links to the single patches.
 */
import { TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { Link } from "react-router";
import { filePath } from "@/diff/file-diff";
import { ChangedFilesDiff, DiffSkeleton } from "@/diff/files/changed-files-diff";
import type { PatchEvent } from "@/events/items/patch-event";
import { useReadRecovery } from "@/git/pool/use-read-recovery";
import { countedText } from "@/lib/number-text";
import { toNevent } from "@/links/event-reference";
import { useRepoContext, useRepoRelays } from "@/repo/repo-context";
import { RetryControls } from "@/ui/feedback/retry-controls";
import type { PatchApplication } from "./patch-application";
import {
  FailureReasonText,
  HeadFallbackNotice,
  NO_CLEAN_FIT,
  PatchFailureWarning,
  UNKNOWN_MERGE_BASE,
} from "./patch-application-notices";
import { type PatchesOnBranch, usePatchApplication } from "./use-patch-application";
import { usePatchChangedFiles } from "./use-patch-changed-files";

/** What a series of patches changes together, file by file. */
export function PatchSetDiffView({ prBasePath, ...series }: PatchesOnBranch & { prBasePath: string }) {
  const { patches, base } = series;
  const { pool } = useRepoContext().git;
  const { state, reload } = usePatchApplication(series);
  // The read itself succeeded here, but base files were missing. The diff still shows, and the
  // retry moves into the warning.
  const isUnread = state.status === "read" && state.value.failureReason === "fetch-failed";
  const recovery = useReadRecovery(pool, {
    subject: prBasePath,
    failed: state.status === "failed" || isUnread,
    busy: state.status === "reading",
    refreshRefs: false,
    reload,
  });
  const changes = usePatchChangedFiles(patches);

  if (state.status === "failed") {
    return (
      <div className="flex flex-col items-center gap-3 rounded-lg border border-dashed px-4 py-12 text-center text-muted">
        <TriangleAlert className="size-6" aria-hidden />
        <p role="alert">{state.reason ?? "Unknown error"}</p>
        <RetryControls recovery={recovery} />
      </div>
    );
  }
  const result = state.status === "read" ? state.value : undefined;
  // The list made from the patches has no file contents yet, hence the empty files. Without that
  // list either, the skeleton shows.
  const diff = result ?? (changes && { changes, files: [] });
  if (!diff) return <DiffSkeleton>Parsing patches…</DiffSkeleton>;
  // Looks at the changes and not at the files, which are empty too while the result is still to
  // come.
  if (diff.changes.length === 0) {
    return (
      <p className="rounded-lg border border-dashed px-4 py-12 text-center text-muted">
        No file changes in this patch set.
      </p>
    );
  }
  return (
    <div className="flex flex-col gap-3">
      {result?.usedHeadFallback && <HeadFallbackNotice />}
      {result && result.failedCount > 0 && (
        <SeriesWarning result={result} isBaseGuessed={base.isGuessed}>
          <PatchLinks patches={patches} prBasePath={prBasePath} />
          {isUnread && pool && <RetryControls recovery={recovery} />}
        </SeriesWarning>
      )}
      <ChangedFilesDiff diff={diff} busy={!result} />
    </div>
  );
}

function SeriesWarning({
  result: { changes, failedCount, failureReason, hasMultiPatchFailure },
  isBaseGuessed,
  children,
}: {
  result: PatchApplication;
  isBaseGuessed: boolean;
  children: ReactNode;
}) {
  // Several pieces arise when more than one patch touches a file that failed: its pieces are
  // listed one after the other, as the patches wrote them.
  const summary = hasMultiPatchFailure
    ? "Showing uncombined diffs — couldn't cleanly apply patch"
    : NO_CLEAN_FIT;
  // Counts paths, not entries, since a failed file may be listed several times. With entries a, a
  // and b and a failed count of 2, the set holds 2 paths, so all failed. A binary file is listed
  // but never counted as failed, so next to it the text speaks of some files only.
  const isAll = failedCount === new Set(changes.map(filePath)).size;
  return (
    <PatchFailureWarning summary={summary + (isBaseGuessed ? UNKNOWN_MERGE_BASE : "")}>
      <FailureReasonText reason={failureReason} isBaseGuessed={isBaseGuessed} />
      <p>
        {isAll
          ? "Showing the raw patch diff for all files."
          : `${countedText(failedCount, "file")} failed — showing raw patch diff for those; applied diff for the rest.`}
      </p>
      {children}
    </PatchFailureWarning>
  );
}

/**
 * The links use event ids, so they work for patches without a commit id; the numbers follow the
 * order of the series, from 1.
 */
function PatchLinks({ patches, prBasePath }: { patches: readonly PatchEvent[]; prBasePath: string }) {
  const relayHints = useRepoRelays();
  return (
    <p className="flex flex-wrap gap-x-3">
      {patches.length === 1 ? "View patch commit:" : "View patch commits:"}
      {patches.map(({ id }, index) => (
        <Link
          key={id}
          to={`${prBasePath}/commit/${toNevent(id, relayHints)}`}
          className="touch-target text-accent hover:underline"
        >
          patch {index + 1}
        </Link>
      ))}
    </p>
  );
}
