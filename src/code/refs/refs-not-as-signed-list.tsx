/*
 * Renders a one-line summary of the refs on which git servers and the signed state disagree, which
 * opens to a row per ref and, within a row, to a line per server. The refs arrive with their
 * status already worked out; they are sorted into differing and git-only ones, and each group gets
 * its own kind of row. The page is passed down because the rows read the servers' refs from its
 * poolState and the lines look up commit times through its pool. The clone URLs come from the repo
 * context and set the order of the servers.
 */
import { ChevronDown, GitBranch, Tag } from "lucide-react";
import { type ReactNode, useState } from "react";
import { shortCommitId } from "@/git/objects/commit-ids";
import { commitTimestamp } from "@/git/objects/commit-text";
import { useSingleCommit } from "@/git/pool/use-commit";
import { formatRelativeTime } from "@/lib/time-text";
import { urlHostname } from "@/lib/url-text";
import { useRepoContext } from "@/repo/repo-context";
import { mergeClassNames } from "@/ui/class-names";
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from "@/ui/controls/collapsible";
import { nameText } from "@/ui/name";
import type { GitPage } from "../git-page-frame";
import { AgreementIcon, DifferenceIcon, NostrIcon, ServerIcon } from "../servers/server-icons";
import { serverAddress } from "../servers/server-labels";
import { useGitAheadDistance } from "../servers/use-git-ahead-distance";
import type { RefWithStatus } from "./ref-verification";
import {
  findDiscrepancies,
  type ServerCommit,
  serverCommitsOf,
  summarizeDiscrepancies,
} from "./refs-not-as-signed";

/**
 * Shared by the triggers of the summary and of both kinds of rows. "group" is what lets the
 * Chevron inside turn with the trigger's open state, and "enabled:" keeps the hover colour off a
 * row that can't be opened.
 */
const ROW =
  "group flex w-full min-w-0 items-center gap-2 rounded-sm px-2 py-1 text-left text-xs enabled:hover:bg-raised max-md:min-h-11";
/**
 * Both the number of rows at the start and the number that a click adds: of 14 refs, 6 are shown,
 * then 12, then 14.
 */
const ROWS_AT_ONCE = 6;

/**
 * Has to stand inside an element with the "group" class that carries data-state, or it won't turn
 * when the content opens.
 */
function Chevron() {
  return (
    <ChevronDown
      aria-hidden
      className="size-3.5 shrink-0 text-muted transition-transform group-data-[state=open]:rotate-180"
    />
  );
}

/** Counts the refs on which servers and signed state disagree; opens what each server has for them. */
export function StateDiscrepancySummary({
  page,
  refs,
  sourceIsNostr,
}: {
  page: GitPage;
  refs: readonly RefWithStatus[];
  /** The signed commits are shown, not those of a server. */
  sourceIsNostr: boolean;
}) {
  const { stateBehindGit } = page;
  // Called before the early return below, since React needs the same hooks to run in the same
  // order on every render.
  const aheadDistance = useGitAheadDistance(page);
  const found = findDiscrepancies(refs, stateBehindGit);
  const { differing, gitOnly } = found;
  // With nothing to report the summary takes no space at all, not even an empty trigger.
  if (differing.length === 0 && gitOnly.length === 0) return null;
  // The sentence comes in parts so that the branch name alone can be set in monospace and allowed
  // to break anywhere. Without a branch, the text before it is the whole sentence.
  const { before, branch, after } = summarizeDiscrepancies(found, {
    stateBehindGit,
    sourceIsNostr,
    aheadDistance,
  });
  return (
    <Collapsible>
      <CollapsibleTrigger className={`${ROW} justify-between text-muted`}>
        <span className="min-w-0">
          {before}
          {branch && <span className="font-mono break-all">{nameText(branch)}</span>}
          {after}
        </span>
        <Chevron />
      </CollapsibleTrigger>
      <CollapsibleContent>
        <RowsInSteps refs={differing} row={(item) => <DifferingRefRow item={item} page={page} />} />
        {gitOnly.length > 0 && (
          <section className={differing.length > 0 ? "mt-1 border-t pt-1" : undefined}>
            <h3 className="flex items-center gap-1.5 px-2 py-1 text-xs font-medium text-muted">
              <ServerIcon aria-hidden className="size-3.5" />
              Not on nostr (git server only)
            </h3>
            <RowsInSteps refs={gitOnly} row={(item) => <GitOnlyRefRow item={item} page={page} />} />
          </section>
        )}
      </CollapsibleContent>
    </Collapsible>
  );
}

/**
 * Each use keeps its own count, so showing more differing refs doesn't lengthen the git-only list.
 * The key holds isTag besides the name because a branch and a tag may share a name, and their rows
 * would otherwise clash.
 */
function RowsInSteps({
  refs,
  row,
}: {
  refs: readonly RefWithStatus[];
  /**
   * Called as a plain function while the list renders, not mounted as a component, so a new arrow
   * function on each render doesn't make the rows lose their open state.
   */
  row: (item: RefWithStatus) => ReactNode;
}) {
  const [shown, setShown] = useState(ROWS_AT_ONCE);
  // Zero or negative when the list fits, which hides the button. With 8 refs and 6 shown it reads
  // "2 more".
  const remaining = refs.length - shown;
  return (
    <>
      <ul>
        {refs.slice(0, shown).map((item) => (
          <li key={`${item.isTag} ${item.name}`}>{row(item)}</li>
        ))}
      </ul>
      {remaining > 0 && (
        <button
          type="button"
          onClick={() => setShown(shown + ROWS_AT_ONCE)}
          className="flex w-full items-center gap-2 px-2 py-1 text-xs text-muted before:h-px before:flex-1 before:bg-line after:h-px after:flex-1 after:bg-line hover:text-ink max-md:min-h-11"
        >
          {remaining} more
        </button>
      )}
    </>
  );
}

interface RefRowProps {
  item: RefWithStatus;
  page: GitPage;
}

/**
 * The name may be cut off in a narrow row, so the title holds it in full.
 */
function RefName({ item }: { item: RefWithStatus }) {
  const Icon = item.isTag ? Tag : GitBranch;
  return (
    <>
      <Icon aria-hidden className="size-3.5 shrink-0 text-muted" />
      <span title={item.name} className="min-w-0 truncate font-mono">
        {nameText(item.name)}
      </span>
    </>
  );
}

/** A ref for which servers have another commit than the signed one. */
function DifferingRefRow({ item, page: { pool, poolState } }: RefRowProps) {
  const { cloneUrls } = useRepoContext();
  const entries = serverCommitsOf(item, poolState.urls, cloneUrls);
  // Not every status carries a signed commit, so the check narrows the union type. The two
  // statuses that findDiscrepancies puts among the differing refs, mismatch and state-behind, both
  // have one.
  const stateCommit = "stateCommit" in item ? item.stateCommit : undefined;
  // Given those two statuses, whatever isn't a mismatch here is state-behind, hence "ahead of
  // nostr" as the other label. The list of entries can still be empty while no server has told its
  // refs, and then a line of text stands in for it.
  return (
    <Collapsible>
      <CollapsibleTrigger className={ROW}>
        <RefName item={item} />
        <span className="ml-auto shrink-0 text-warning">
          {item.status === "mismatch" ? "differs from nostr" : "ahead of nostr"}
        </span>
        <Chevron />
      </CollapsibleTrigger>
      <CollapsibleContent className="pb-1 pl-7.5 text-xs text-muted">
        {stateCommit && (
          <p className="flex items-center gap-1.5 py-0.5">
            <NostrIcon aria-hidden className="size-3.5 text-accent" />
            nostr <span className="font-mono">{shortCommitId(stateCommit)}</span>
          </p>
        )}
        {entries.map((entry) => (
          <ServerCommitLine
            key={entry.url}
            entry={entry}
            label={serverAddress(entry.url)}
            stateCommit={stateCommit}
            pool={pool}
          />
        ))}
        {entries.length === 0 && <p>no server data yet</p>}
      </CollapsibleContent>
    </Collapsible>
  );
}

/** A ref that nobody signed; opens when several servers have it. */
function GitOnlyRefRow({ item, page: { pool, poolState } }: RefRowProps) {
  const { cloneUrls } = useRepoContext();
  const entries = serverCommitsOf(item, poolState.urls, cloneUrls);
  // With a single server the row already shows its host and commit, so opening it would add
  // little.
  const canOpen = entries.length > 1;
  const [first] = entries;
  // The commit stands in the row just when the servers agree on it: two servers at the same commit
  // show it, two at different ones show none and the row has to be opened. The check for a first
  // entry is needed because every() is true for an empty list.
  const agreed = first && entries.every(({ commit }) => commit === first.commit) ? first.commit : undefined;
  return (
    <Collapsible disabled={!canOpen}>
      <CollapsibleTrigger className={ROW}>
        <RefName item={item} />
        <span className="ml-auto max-w-1/2 shrink-0 truncate text-muted">
          {entries.map(({ url }) => urlHostname(url)).join(", ")}
        </span>
        {agreed && <span className="shrink-0 font-mono text-muted">{shortCommitId(agreed)}</span>}
        {canOpen && <Chevron />}
      </CollapsibleTrigger>
      <CollapsibleContent className="pb-1 pl-7.5 text-xs text-muted">
        {entries.map((entry) => (
          <ServerCommitLine key={entry.url} entry={entry} label={urlHostname(entry.url)} pool={pool} />
        ))}
      </CollapsibleContent>
    </Collapsible>
  );
}

/** What one server has for a ref, marked by whether it is the signed commit. */
function ServerCommitLine({
  entry: { url, commit },
  label,
  stateCommit,
  pool,
}: {
  entry: ServerCommit;
  label: string;
  /**
   * Left out for a ref that nobody signed. The line then gets a neutral server icon without a
   * colour, as there is nothing to agree with.
   */
  stateCommit?: string | undefined;
  pool: GitPage["pool"];
}) {
  // A hook can't be called in a loop of varying length, which is why each server's line is a
  // component of its own.
  const time = commitTimestamp(useSingleCommit(pool, commit));
  // Compared with undefined rather than tested for truth, so that a timestamp of 0 still counts as
  // a time. Without a time this is false and the line ends after the commit id.
  const since = time !== undefined && formatRelativeTime(time, { addSuffix: true });
  const agrees = commit === stateCommit;
  // The missing signed commit has to be asked for first: "agrees" is false in that case too and
  // would otherwise give the icon for a difference.
  const Icon = stateCommit === undefined ? ServerIcon : agrees ? AgreementIcon : DifferenceIcon;
  return (
    <div className="flex items-start gap-1.5 py-0.5">
      <Icon
        aria-hidden
        className={mergeClassNames(
          "mt-0.25 size-3.5 shrink-0",
          stateCommit !== undefined && (agrees ? "text-open" : "text-warning"),
        )}
      />
      <p className="flex min-w-0 flex-wrap gap-x-1.5">
        <span title={url} className="min-w-0 truncate">
          {label}
        </span>
        <span className="font-mono">{shortCommitId(commit)}</span>
        {since && <span>· {since}</span>}
      </p>
    </div>
  );
}
