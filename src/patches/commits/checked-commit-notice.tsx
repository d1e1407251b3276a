import type { PatchEvent } from "@/events/items/patch-event";
import { shortCommitId } from "@/git/objects/commit-ids";
import { Code } from "../merge-panel/merge-status";
import { usePatchVerification } from "./use-patch-verification";

interface CheckedCommitNoticeProps {
  /** The last of its series. */
  patch: PatchEvent;
  series: readonly PatchEvent[];
  fallbackUrls: readonly string[];
}

/**
 * CI checks the commit that a series names, and what is merged are its patches: whoever sent these may have named a commit
 * with other code.
 */
export function CheckedCommitNotice({ patch, series, fallbackUrls }: CheckedCommitNoticeProps) {
  const { state } = usePatchVerification(patch, series, fallbackUrls);
  if (!patch.commitId || state.status === "reading") return null;
  const verdict = state.status === "read" ? state.value.status : "unavailable";
  if (verdict === "match") return null;
  const checked = <Code>{shortCommitId(patch.commitId)}</Code>;
  return (
    <p className="border-b bg-warning-soft px-4 py-2 text-sm">
      {verdict === "mismatch" ? (
        <>These patches give another commit than {checked}, which was checked: it may hold other code.</>
      ) : (
        <>It couldn't be told whether these patches give commit {checked}, which was checked.</>
      )}
    </p>
  );
}
