/*
 * Shows one patch of a series as a commit page: header, parent, verification verdict and diff. The
 * series up to this patch is applied to the base, while the verification gets the whole series;
 * both run on their own and end in one alert with one retry. The diff starts out as the patch
 * wrote it and changes to the applied one once that is read without failed files. From then on the
 * reader can switch between the two.
 */
import { GitBranch, LoaderCircle } from "lucide-react";
import { useMemo, useState } from "react";
import { CommitHash, CommitHeader, ParentLink } from "@/code/history/commit-header";
import { ChangedFilesDiff } from "@/diff/files/changed-files-diff";
import type { PatchEvent } from "@/events/items/patch-event";
import type { GitRead } from "@/git/pool/use-git-read";
import { useReadRecovery } from "@/git/pool/use-read-recovery";
import { hasGitServers } from "@/git/pool/use-repository-git-pool";
import { UserLink } from "@/identity/people/user-link";
import { formatUnixTime } from "@/lib/date-text";
import { EventJsonButton } from "@/repo/event-action-bar";
import { useRepoContext, useRepoRelays } from "@/repo/repo-context";
import { BackLink } from "@/ui/back-link";
import { Alert } from "@/ui/controls/alert";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { useRelativeTime } from "@/ui/ticking-time";
import { CommitVerificationBadge } from "./commit-verification-badge";
import { OutdatedNotice } from "./outdated-notice";
import { parentCommitLink } from "./parent-commit-link";
import type { PatchApplication } from "./patch-application";
import {
  FailureReasonText,
  HeadFallbackNotice,
  NO_CLEAN_FIT,
  PatchFailureWarning,
  UNKNOWN_MERGE_BASE,
} from "./patch-application-notices";
import { patchToDisplayCommit } from "./patch-to-commit";
import { patchedFiles } from "./patched-files";
import { type PatchesOnBranch, usePatchApplication } from "./use-patch-application";
import { usePatchVerification } from "./use-patch-verification";
import type { PatchVerification } from "./verify-patch-chain";

type PatchCommitViewProps = PatchesOnBranch & {
  /** One of the series. */
  patch: PatchEvent;
  prBasePath: string;
  /** A newer version of the series has left it behind. */
  isSuperseded?: boolean | undefined;
};

/** A patch as the commit that it was made from. */
export function PatchCommitView({ patch, prBasePath, isSuperseded, ...series }: PatchCommitViewProps) {
  const { patches, base } = series;
  const { git } = useRepoContext();
  const { pool } = git;
  // Found by identity, so the patch must be the very object that is in the series. For the third
  // of five patches the index is 2: the first three are applied, and the first two count as
  // skipped, so their changes belong to the state before.
  const index = patches.indexOf(patch);
  // It shows what this patch changes after those before it.
  const shown = { ...series, patches: patches.slice(0, index + 1), skipped: index };
  const application = usePatchApplication(shown);
  const verification = usePatchVerification(patch, patches, series.fallbackUrls ?? []);
  // Without a commit id there is nothing to compare a rebuilt commit with, and without git servers
  // there are no files to rebuild it from. The verdict is then undefined, which raises no alert.
  const canBeChecked = patch.commitId !== undefined && hasGitServers(git);
  const verdict = canBeChecked ? verdictOf(verification.state) : undefined;
  // The check for "computing" also narrows the type, so that the status and later the reason can
  // be read from the verdict.
  const isUnverified = verdict !== undefined && verdict !== "computing" && verdict.status === "unavailable";

  const { state } = application;
  // A read can succeed and still lack the base files, which shows only in the failure reason. When
  // some files lack contents and others don't fit, the reason is "hunk-mismatch" and this stays
  // false.
  const isUnread = state.status === "read" && state.value.failureReason === "fetch-failed";
  // Patches that don't fit are no problem in this sense: the diff below tells of them with its own
  // warning, and the alert here is for what could not be read.
  const hasProblem = isUnverified || state.status === "failed" || isUnread;
  const recovery = useReadRecovery(pool, {
    subject: `${patch.id} ${base.baseCommitId}`,
    failed: hasProblem,
    busy: verdict === "computing" || state.status === "reading",
    refreshRefs: false,
    // Either of the two reads may have caused the alert, so both start again.
    reload: () => {
      verification.reload();
      application.reload();
    },
  });
  const backTo = `${prBasePath}/commits`;
  return (
    <div className="flex min-w-0 flex-col gap-4">
      {hasProblem && pool && (
        <Alert className="flex flex-wrap items-center justify-between gap-3">
          {(state.status === "failed" && state.reason) ||
            "Could not complete patch verification or load its base files."}
          <RetryControls recovery={recovery} />
        </Alert>
      )}
      <div className="flex flex-wrap items-center justify-between gap-x-6 gap-y-1">
        <BackLink to={backTo} label="PR commits" />
        <PatchSource patch={patch} />
      </div>
      {isSuperseded && (
        <OutdatedNotice latestPath={backTo} latestLabel="View latest">
          This commit is from an outdated revision. A newer revision has been pushed for this patch.
        </OutdatedNotice>
      )}
      <CommitHeader commit={patchToDisplayCommit(patch)}>
        <span className="flex min-w-0 flex-wrap items-center gap-x-2">
          {patch.commitId ? <CommitHash hash={patch.commitId} /> : `(event: ${patch.id.slice(0, 16)}…)`}
          <CommitVerificationBadge result={verdict} />
        </span>
        <ParentCommit patch={patch} prBasePath={prBasePath} {...series} />
        {isUnverified && <p className="basis-full py-1">{verdict.reason}</p>}
      </CommitHeader>
      <PatchDiff key={patch.id} patch={patch} application={state} isBaseGuessed={base.isGuessed} />
    </div>
  );
}

/**
 * Turns the state of the read into something the badge can show. A read that failed becomes an
 * "unavailable" verdict, so the caller treats it like a verification that ran and came to no
 * result.
 */
function verdictOf(state: GitRead<PatchVerification>): PatchVerification | "computing" {
  if (state.status === "read") return state.value;
  if (state.status === "reading") return "computing";
  return { status: "unavailable", reason: state.reason ?? "Verification failed" };
}

function PatchSource({ patch: { event, pubkey, createdAt } }: { patch: PatchEvent }) {
  const time = useRelativeTime(createdAt);
  return (
    <p className="flex min-w-0 flex-wrap items-center gap-x-1.5 text-sm text-muted">
      Sourced from a Nostr patch event by <UserLink pubkey={pubkey} variant="inline" />
      <span title={formatUnixTime(createdAt, "PPpp") ?? undefined}>{time}</span>
      <EventJsonButton event={event} title="View raw event JSON" dialogTitle="Patch event JSON" />
    </p>
  );
}

function ParentCommit({
  patch,
  patches,
  base,
  targetBranchHead,
  prBasePath,
}: PatchesOnBranch & { patch: PatchEvent; prBasePath: string }) {
  const { basePath } = useRepoContext();
  const relayHints = useRepoRelays();
  // For the first patch the index is -1, which gives undefined instead of an error.
  const previous = patches[patches.indexOf(patch) - 1];
  // The patch's own word comes first, then the commit id of the patch before it. Both count as
  // named, so they show without "(approximated)".
  const named = patch.parentCommitId ?? previous?.commitId;
  // The base stands in only for the parent of the first patch. A later patch whose predecessor has
  // no commit id gets no parent line, because the base would be the parent of another commit.
  const parent = named ?? (previous ? undefined : base.baseCommitId);
  if (!parent) return null;
  const { kind, href } = parentCommitLink(parent, { series: patches, prBasePath, basePath, relayHints });
  return (
    <p className="flex flex-wrap items-center gap-x-2 max-md:py-2">
      Parent: <ParentLink id={parent} to={href} />
      {kind === "patch-chain" ? (
        <Badge variant="outline">patch</Badge>
      ) : (
        <span className="inline-flex items-center gap-1">
          <GitBranch className="size-3.5" aria-hidden />
          {parent === targetBranchHead && "HEAD"}
        </span>
      )}
      {!named && "(approximated)"}
    </p>
  );
}

function PatchDiff({
  patch,
  application,
  isBaseGuessed,
}: {
  patch: PatchEvent;
  application: GitRead<PatchApplication>;
  isBaseGuessed: boolean;
}) {
  // The caller keys this component by patch id, so the choice starts anew with another patch
  // instead of carrying over.
  const [wantsOriginal, setWantsOriginal] = useState(false);
  // The parsed files are cached for each patch, so the second call costs nothing and returns the
  // same array. The memo keeps the object around them the same between renders.
  const original = useMemo(() => ({ changes: patchedFiles(patch), files: patchedFiles(patch) }), [patch]);
  if (original.files.length === 0) {
    return (
      <p className="rounded-lg border border-dashed px-4 py-12 text-center text-muted">
        No diff content available for this patch.
      </p>
    );
  }
  const result = application.status === "read" ? application.value : undefined;
  // One failed file is enough to fall back to the original for the whole patch. So is an empty
  // result, as when the patch leaves the files just as they were: the original then still shows
  // what the patch says.
  const applied = result?.failedCount === 0 && result.files.length > 0 ? result : undefined;
  // While the result is being read this is false, so the original diff fills the place until then.
  const showsApplied = applied !== undefined && !wantsOriginal;
  return (
    <div className="flex flex-col gap-3">
      {applied?.usedHeadFallback && <HeadFallbackNotice />}
      {result && result.failedCount > 0 && (
        <PatchFailureWarning summary={NO_CLEAN_FIT + (isBaseGuessed ? UNKNOWN_MERGE_BASE : "")}>
          <FailureReasonText reason={result.failureReason} isBaseGuessed={isBaseGuessed} />
          <p>Showing the raw patch diff.</p>
        </PatchFailureWarning>
      )}
      <div className="flex min-h-8 flex-wrap items-center gap-x-3">
        <h2 className="font-semibold">{showsApplied ? "Applied diff" : "Original patch diff"}</h2>
        {application.status === "reading" && (
          <span role="status" className="flex items-center gap-1.5 text-sm text-muted">
            <LoaderCircle className="size-3.5 animate-spin" aria-hidden /> computing applied diff…
          </span>
        )}
        {applied && (
          <Button variant="outline" size="sm" onClick={() => setWantsOriginal(!wantsOriginal)}>
            {wantsOriginal ? "Show applied diff" : "Show original patch diff"}
          </Button>
        )}
      </div>
      <ChangedFilesDiff diff={showsApplied ? applied : original} busy={false} />
    </div>
  );
}
