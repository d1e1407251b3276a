/*
 * Draws the detail view of how the git servers stand: a heading, a one-line summary, rows split
 * into GRASP and other servers, and the refs on which servers disagree. The reports come
 * ready-made from the caller, while the signed state is read from the repo context.
 * GitServerStatusPanel folds both into one SignedState that the summary and the rows share, so
 * they judge by the same list of servers ahead. Each row then derives its icon, label, note and
 * border from its own report and that shared value.
 */
import { Check, Copy } from "lucide-react";
import type { ReactNode } from "react";
import { commitTimestamp } from "@/git/objects/commit-text";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import type { GitPoolState } from "@/git/pool/pool-state";
import { useSingleCommit } from "@/git/pool/use-commit";
import { countedText } from "@/lib/number-text";
import { shortenGraspUrlNpub } from "@/links/clone-url-text";
import { useRepoContext, useRepoState } from "@/repo/repo-context";
import { mergeClassNames } from "@/ui/class-names";
import { useCopyMark } from "@/ui/feedback/use-copy-mark";
import { nameText } from "@/ui/name";
import { GraspIcon } from "@/ui/pictures/grasp-icon";
import { fullRefName, type RefListItem } from "../refs/ref-list";
import { CrossRefDiscrepancyList } from "./disagreeing-servers";
import { ServerRetryControls } from "./explorer-source-chooser";
import { ServerIcon } from "./server-icons";
import { GraspOwnerChip, ProxyBadge, ServerStatusIcon } from "./server-labels";
import { isProvenAhead, type ServerRefReport } from "./server-status";
import { serverRefLabel, serverRefNote } from "./shown-ref-texts";

interface SignedState {
  /**
   * False both while the state is loading and when there is none; the panel's separate noState
   * flag tells these two apart.
   */
  hasState: boolean;
  /** The state names the shown ref, if there is one. */
  isSigned: boolean;
  stateCreatedAt: number | undefined;
  /** The servers whose commits are proven to follow the signed one. */
  serversAhead: readonly string[];
}

const servers = (count: number) => countedText(count, "server");

/** What each server has of one ref, beside what the maintainers signed. */
export function GitServerStatusPanel({
  pool,
  poolState,
  reports,
  currentRef,
}: {
  pool: GitServerPool | undefined;
  poolState: GitPoolState;
  reports: readonly ServerRefReport[];
  currentRef: RefListItem | undefined;
}) {
  const { repo } = useRepoContext();
  const { repoState, stateReading } = useRepoState();
  const { graspCloneUrls, additionalGitServerUrls } = repo;
  const shownRef = currentRef && fullRefName(currentRef);
  // Without a shown ref the filter keeps nothing, so serversAhead is empty and the summary can't
  // warn of unannounced commits. isSigned is false then too, which is why PanelSummary also checks
  // the ref name before it calls a ref unsigned.
  const signed: SignedState = {
    hasState: stateReading !== "loading" && Boolean(repoState),
    isSigned: currentRef?.signed !== undefined,
    stateCreatedAt: repoState?.event.created_at,
    serversAhead: reports
      .filter(({ serverCommit }) => shownRef && isProvenAhead(poolState, shownRef, serverCommit))
      .map(({ url }) => url),
  };
  // Only null counts as having no state. Should repoState be undefined after loading, hasState and
  // noState are both false and the summary stays at "Checking".
  const noState = stateReading !== "loading" && repoState === null;

  // The repo's two URL lists decide the group, not the form of the URL. Filtering keeps the order
  // of the reports within each group.
  const graspReports = reports.filter(({ url }) => graspCloneUrls.includes(url));
  const otherReports = reports.filter(({ url }) => additionalGitServerUrls.includes(url));
  // isGrasp holds for the whole group: it makes a row shorten the npub in its URL and add the
  // owner chip.
  const rows = (group: readonly ServerRefReport[], isGrasp: boolean) => (
    <ul>
      {group.map((report) => (
        <GitServerStatusRow key={report.url} report={report} signed={signed} isGrasp={isGrasp} pool={pool} />
      ))}
    </ul>
  );

  // Only the list of rows scrolls, so the retry controls and the summary stay in view. The shown
  // ref is left out of the discrepancies because the rows above already compare it; without a
  // shown ref nothing is filtered out.
  return (
    <div className="flex flex-col gap-3">
      <ServerRetryControls pool={pool} poolState={poolState} />
      <div>
        <h2 className="flex items-center gap-1.5 font-medium">
          {graspCloneUrls.length > 0 && <GraspIcon className="size-4 text-muted" />}
          {graspCloneUrls.length === 0
            ? "Git Servers"
            : additionalGitServerUrls.length === 0
              ? "Grasp Servers"
              : "Grasp & Git Servers"}
        </h2>
        <PanelSummary reports={reports} signed={signed} noState={noState} refName={currentRef?.name} />
      </div>
      <div className="-mx-3 flex max-h-100 flex-col gap-3 overflow-y-auto px-3">
        {graspReports.length > 0 && (
          <section>
            <GroupHeading icon={<GraspIcon className="size-3.5" />}>Grasp Servers</GroupHeading>
            {rows(graspReports, true)}
          </section>
        )}
        {otherReports.length > 0 && (
          <section className={graspReports.length > 0 ? "border-t pt-3" : undefined}>
            <GroupHeading icon={<ServerIcon className="size-3.5" aria-hidden />}>
              Other Git Servers
            </GroupHeading>
            {rows(otherReports, false)}
          </section>
        )}
      </div>
      <CrossRefDiscrepancyList
        discrepancies={poolState.crossRefDiscrepancies.filter(({ refName }) => refName !== shownRef)}
        urls={poolState.urls}
      />
      {noState && (
        <p className="border-t pt-3 text-xs text-muted">
          No Nostr state — comparing git servers to each other
        </p>
      )}
    </div>
  );
}

function GroupHeading({ icon, children }: { icon: ReactNode; children: string }) {
  return (
    <h3 className="flex items-center gap-1.5 pb-1 text-xs font-medium text-muted">
      {icon}
      {children}
    </h3>
  );
}

/**
 * Picks one sentence by falling through the cases, so their order matters: servers ahead come
 * first, then an unsigned ref, then the count of matches. With a signed ref, three servers, two
 * matching and none ahead, the line starts with "2/". Once one of the three is proven ahead, the
 * warning replaces the count.
 */
function PanelSummary({
  reports,
  signed: { hasState, isSigned, serversAhead },
  noState,
  refName,
}: {
  reports: readonly ServerRefReport[];
  signed: SignedState;
  noState: boolean;
  refName: string | undefined;
}) {
  const total = reports.length;
  // False when no ref is shown, which React renders as nothing, so the sentences just end earlier.
  // The explicit space is needed because JSX drops the line break before "for".
  const forRef = refName !== undefined && (
    <>
      {" "}
      for <code className="font-mono text-xs">{nameText(refName)}</code>
    </>
  );
  if (hasState && serversAhead.length > 0) {
    return (
      <p className="text-sm text-warning">
        At least one server has commits not yet announced on Nostr{forRef}
      </p>
    );
  }
  // Has to precede the count below, whose wording would otherwise claim that servers serve the
  // Nostr state for a ref which that state doesn't name.
  if (hasState && refName !== undefined && !isSigned) {
    return (
      <p className="text-sm text-muted">
        The Nostr state doesn't name <code className="font-mono text-xs">{nameText(refName)}</code>
      </p>
    );
  }
  if (hasState) {
    const matching = reports.filter(({ status }) => status === "match").length;
    return (
      <p className="text-sm text-muted tabular-nums">
        {matching}/{servers(total)} serving the Nostr state{forRef}
      </p>
    );
  }
  return (
    <p className="text-sm text-muted tabular-nums">
      {noState ? `Comparing ${servers(total)}` : `Checking ${servers(total)}…`}
    </p>
  );
}

/** One server; pressing it copies its clone URL. */
function GitServerStatusRow({
  report,
  signed,
  isGrasp,
  pool,
}: {
  report: ServerRefReport;
  signed: SignedState;
  isGrasp: boolean;
  pool: GitServerPool | undefined;
}) {
  const { url, status, serverCommit, usesProxy, missingHead } = report;
  const { hasState, isSigned, stateCreatedAt, serversAhead } = signed;
  const { copied, copy } = useCopyMark(url);
  // Needs a signed state, since without one "behind" has no announced commit to be measured
  // against.
  const differs = status === "behind" && hasState;
  // A hook can't be called conditionally, so the condition goes in as an argument. The time
  // matters only for a row that differs from the signed state.
  const commitTime = commitTimestamp(useSingleCommit(pool, serverCommit, !differs));
  // Means two things: a differing row asks whether it is itself ahead, any other row whether some
  // server is. If A is ahead, B matches and C differs without proof, the flag is true for A and B
  // and false for C. Only A then counts as serving and gets the warning border; with nobody ahead,
  // B would get the open one.
  const gitIsAhead = differs ? serversAhead.includes(url) : serversAhead.length > 0;
  const comparison = { hasState, isSigned, gitIsAhead, stateCreatedAt, commitTime };
  const note = serverRefNote(report, comparison);
  /** Supplies what the page shows. */
  const isServing = serversAhead.length > 0 ? serversAhead.includes(url) : status === "match";
  const CopyIcon = copied ? Check : Copy;
  // The button covers the whole row, which makes all of it pressable without nesting other
  // elements in a button. The proxy badge is raised above it with z-1, or the overlay would keep
  // the pointer from reaching its tooltip.
  return (
    <li
      className={mergeClassNames(
        "group relative flex items-start gap-2 border-l-2 border-transparent px-2 py-1.5 hover:bg-raised max-md:min-h-11",
        isServing && (gitIsAhead ? "border-warning" : "border-open"),
      )}
    >
      <span className="pt-0.5">
        <ServerStatusIcon status={status} gitIsAhead={gitIsAhead} />
      </span>
      <div className="min-w-0 flex-1 text-xs text-muted">
        <div className="flex items-center gap-2 leading-5">
          <span
            className={mergeClassNames(
              "min-w-0 flex-1 truncate font-mono",
              isServing && "text-ink",
              status === "error" && "opacity-80",
            )}
          >
            {isGrasp ? shortenGraspUrlNpub(url) : url}
          </span>
          {usesProxy && (
            <span className="relative z-1">
              <ProxyBadge />
            </span>
          )}
          <span className="shrink-0">{serverRefLabel(report, comparison)}</span>
          <CopyIcon
            aria-hidden
            className={mergeClassNames(
              "size-4 shrink-0",
              copied
                ? "text-open"
                : "md:opacity-0 md:group-focus-within:opacity-100 md:group-hover:opacity-100",
            )}
          />
        </div>
        {isGrasp && <GraspOwnerChip url={url} faded={status === "error"} />}
        {note && <p>{note}</p>}
        {missingHead && (
          <p className="text-warning">no HEAD — partial mirror, excluded from default branch comparison</p>
        )}
      </div>
      <button
        type="button"
        title={url}
        aria-label={`Copy clone URL: ${url}`}
        onClick={copy}
        className="absolute inset-0"
      />
    </li>
  );
}
