/*
 * Draws one selectable server in the list of sources, with its label, notes and a copy button. The
 * row first reduces the pool's state to a status and a few flags, then looks up commit times, and
 * hands these facts to sourceNotes, which chooses the wording. Times are added to the notes
 * afterwards, followed by a line on failure or progress. The same standing drives icon, label and
 * border, so a new kind of standing has to be handled in all three.
 */
import { Check, Copy } from "lucide-react";
import type { NostrEvent } from "nostr-tools/pure";
import { commitTimestamp } from "@/git/objects/commit-text";
import { type CloneUrlState, commitOn, hasFailed, type ServerRefStatus } from "@/git/pool/clone-url-tracker";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { isBeyondSigned } from "@/git/pool/pool-state";
import { useSingleCommit } from "@/git/pool/use-commit";
import { formatRelativeTime } from "@/lib/time-text";
import { shortenGraspUrlNpub } from "@/links/clone-url-text";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { useCopyMark } from "@/ui/feedback/use-copy-mark";
import {
  GraspOwnerChip,
  ProxyBadge,
  type ServerStanding,
  ServerStatusIcon,
  serverErrorReason,
} from "./server-labels";
import { type ShownRef, serverHasShownRef } from "./server-refs";
import { isProvenAhead, overallServerStatus, type ProvenRefs } from "./server-status";
import { type SourceNote, servesPreviousState, sourceNotes } from "./source-notes";

/**
 * Special cases come before the table. When some server is ahead, a matching one reads "Nostr
 * state" instead of "matches nostr", because matching no longer means having the newest commits.
 * "Ahead" wins over "old state", in the same order as in ServerStatusIcon.
 */
function statusLabel({ status, gitIsAhead, servesOlderState }: ServerStanding, hasState: boolean): string {
  if (gitIsAhead && hasState && status === "match") return "Nostr state";
  if (gitIsAhead && hasState && status === "behind") return "ahead";
  if (servesOlderState && status === "behind") return "old state";
  const labels: Record<ServerRefStatus, string> = {
    match: hasState ? "matches nostr" : "in sync",
    behind: "differs",
    error: "error",
    connected: "checking…",
    unknown: "…",
  };
  return labels[status];
}

/** One server in the choice of sources: how it stands against the signed state, and the way to read from it. */
export function ServerSourceRow({
  url,
  state,
  isSelected,
  isGrasp,
  hasState,
  stateCreatedAt,
  provenRefs,
  previousState,
  currentRef,
  currentRefIsSigned,
  pool,
  onSelect,
}: {
  url: string;
  state: CloneUrlState | undefined;
  isSelected: boolean;
  isGrasp: boolean;
  hasState: boolean;
  stateCreatedAt: number | undefined;
  provenRefs: ProvenRefs;
  previousState: NostrEvent | undefined;
  currentRef: ShownRef | undefined;
  currentRefIsSigned: boolean | undefined;
  pool: GitServerPool | undefined;
  onSelect: () => void;
}) {
  const failed = hasFailed(state);
  // Refs from an earlier answer aren't enough: a server that has failed can't be chosen even if
  // its infoRefs are still there.
  const isSelectable = state?.infoRefs !== undefined && !failed;
  const status = overallServerStatus(state);
  const differs = state !== undefined && status === "behind" && hasState;
  const refs = [...(state?.infoRefs?.refs ?? [])];
  // Looks through all refs of the server, not just the shown one, and takes the first that is
  // proven ahead.
  const ahead = refs.find(([name, { commitId }]) => isProvenAhead(provenRefs, name, commitId));
  // A ref proven ahead is preferred to one that is merely behind, so the time in the note on
  // unannounced commits belongs to such a commit. Without either, differing is undefined and no
  // commit is asked for.
  const differing = ahead ?? refs.find(([name]) => state?.refStatus.get(name) === "behind");
  const differingTime = commitTimestamp(
    useSingleCommit(pool, differing?.[1].commitId, !differs || stateCreatedAt === undefined),
  );
  const servesOlderState = differs && servesPreviousState(state, previousState);
  // A differing row speaks of its own refs. Any other row reports whether the authoritative head
  // lies beyond what was signed, which lets a matching server mention that another one is ahead.
  const gitIsAhead = differs ? ahead !== undefined : isBeyondSigned(provenRefs.authoritativeHead);
  // Needs both times, otherwise the neutral wording is kept. With a state created at 1000, a
  // commit from 900 is "older", while one from 1000 or 1200 is "diverged".
  const difference =
    differingTime === undefined || stateCreatedAt === undefined
      ? "plain"
      : differingTime < stateCreatedAt
        ? "older"
        : "diverged";
  const refCommit = useSingleCommit(pool, currentRef && commitOn(state, currentRef.fullName));

  // Maps the kind of time that a note asks for to its value. The Record type makes the compiler
  // demand an entry for each kind that SourceNote gains.
  const times: Record<NonNullable<SourceNote["time"]>, number | undefined> = {
    "unannounced-commits": differingTime,
    "current-ref": commitTimestamp(refCommit),
    "older-state": previousState?.created_at,
  };
  const notes = sourceNotes({
    status,
    hasState,
    gitIsAhead,
    servesOlderState,
    difference,
    showsOtherRef: currentRef !== undefined && !currentRef.isDefault,
    hasCurrentRef: serverHasShownRef(state, currentRef),
    currentRefIsSigned,
    currentRefStatus: currentRef && state?.refStatus.get(currentRef.fullName),
  }).map(({ text, time }) => {
    // A note that asks for no time keeps its bare text. The older-state text already ends in a
    // separator, so its time follows directly; the others get parentheses, as in "commits not yet
    // announced on Nostr (2 days ago)".
    const since = time && formatRelativeTime(times[time] ?? 0, { addSuffix: true });
    if (!since) return text;
    return time === "older-state" ? `${text} ${since}` : `${text} (${since})`;
  });
  // At most one of these lines is added. Failure has to be tested first, or a failed server that
  // never sent its refs would read "fetching…" forever.
  if (failed) notes.push(serverErrorReason(state?.lastErrorKind, state?.usesProxy ?? false));
  else if (!state?.infoRefs) notes.push("fetching…");
  else if (status === "connected") notes.push("reachable — waiting for state…");

  const { copied, copy } = useCopyMark(url);
  const standing = { status, gitIsAhead, servesOlderState };
  // The badge and the copy button sit beside the selecting button, not in it, since HTML forbids
  // nested buttons and a disabled one would take the badge with it. Notes are keyed by their text,
  // so two notes of a row must not be equal.
  return (
    <div
      className={mergeClassNames(
        "group flex items-center rounded-md border border-transparent",
        isSelectable && "hover:bg-raised",
        isSelected &&
          (gitIsAhead
            ? "border-warning bg-warning-soft"
            : servesOlderState
              ? "border-info bg-info-soft"
              : "border-open bg-open-soft"),
      )}
    >
      <button
        type="button"
        disabled={!isSelectable}
        aria-pressed={isSelected}
        onClick={onSelect}
        className="flex min-w-0 flex-1 items-start gap-2 rounded-md px-2 py-1.5 text-left disabled:cursor-default max-md:min-h-11"
      >
        <span className="pt-0.5">
          <ServerStatusIcon {...standing} />
        </span>
        <span className="min-w-0 flex-1 text-xs text-muted">
          <span className="flex items-center gap-2 leading-5">
            <span
              title={url}
              className={mergeClassNames("min-w-0 flex-1 truncate font-mono", !failed && "text-ink")}
            >
              {isGrasp ? shortenGraspUrlNpub(url) : url}
            </span>
            <span className="shrink-0">{statusLabel(standing, hasState)}</span>
          </span>
          {isGrasp && <GraspOwnerChip url={url} faded={failed} />}
          {notes.map((note) => (
            <span key={note} className="block">
              {note}
            </span>
          ))}
        </span>
      </button>
      {state?.usesProxy && <ProxyBadge />}
      {isSelectable && (
        <Button
          variant="ghost"
          size="sm"
          aria-label="Copy URL"
          onClick={copy}
          className="mr-1 text-muted md:opacity-0 md:group-focus-within:opacity-100 md:group-hover:opacity-100"
        >
          {copied ? <Check className="text-open" /> : <Copy />}
        </Button>
      )}
    </div>
  );
}
