/*
 * Renders a two-level collapsible warning about refs that differ between servers: first the refs,
 * then the commit that each server has for one of them. The comparison arrives finished in the
 * discrepancies, and nothing is compared here. The map of server states is passed down only to
 * tell when each server last answered.
 */
import { ChevronDown } from "lucide-react";
import { shortCommitId } from "@/git/objects/commit-ids";
import type { CrossRefDiscrepancy, GitPoolState } from "@/git/pool/pool-state";
import { countedText } from "@/lib/number-text";
import { tagName } from "@/lib/ref-name";
import { formatRelativeTime } from "@/lib/time-text";
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from "@/ui/controls/collapsible";
import { Name } from "@/ui/name";
import { AgreementIcon, AheadIcon, DifferenceIcon } from "./server-icons";
import { serverAddress } from "./server-labels";

/**
 * Shared by the toggles of both levels. `group` is what lets the chevron inside follow the open
 * state of its toggle; without it the arrow would not turn.
 */
const TOGGLE =
  "group flex w-full items-center gap-1.5 rounded-sm py-1 text-left text-xs hover:underline max-md:min-h-11";

/**
 * Has to sit inside an element with the `TOGGLE` classes, since it reads the `data-state` of that
 * element and holds no state itself.
 */
function Chevron() {
  return (
    <ChevronDown
      aria-hidden
      className="size-3.5 shrink-0 text-muted transition-transform group-data-[state=open]:rotate-180"
    />
  );
}

/**
 * "refs/heads/main" becomes "main", and "refs/notes/x" becomes "notes/x", because the "heads/"
 * part of the pattern is optional. Tags get a prefix, which keeps a tag and a branch of the same
 * name apart in the list.
 */
function displayName(refName: string): string {
  const tag = tagName(refName);
  return tag === undefined ? refName.replace(/^refs\/(heads\/)?/, "") : `tag: ${tag}`;
}

/** The other refs on which the servers disagree among themselves. */
export function CrossRefDiscrepancyList({
  discrepancies,
  urls,
}: {
  /**
   * The ref name is the React key of each entry, so a ref should occur only once.
   */
  discrepancies: readonly CrossRefDiscrepancy[];
  urls: GitPoolState["urls"];
}) {
  const count = discrepancies.length;
  // With no differences the whole section disappears, including its top border.
  if (count === 0) return null;
  return (
    <Collapsible className="border-t pt-2">
      <CollapsibleTrigger className={`${TOGGLE} text-warning`}>
        <AheadIcon aria-hidden className="size-4 shrink-0" />
        {countedText(count, "other ref differs", "other refs differ")} across servers
        <Chevron />
      </CollapsibleTrigger>
      <CollapsibleContent>
        <ul className="max-h-60 overflow-y-auto pl-5.5">
          {discrepancies.map((discrepancy) => (
            <li key={discrepancy.refName}>
              <DiscrepancyEntry discrepancy={discrepancy} urls={urls} />
            </li>
          ))}
        </ul>
      </CollapsibleContent>
    </Collapsible>
  );
}

/**
 * The counts come from the discrepancy and are not recounted from the servers listed. Without an
 * expected commit that line is left out, while each server still shows whether it matches.
 */
function DiscrepancyEntry({
  discrepancy: { refName, disagreeCount, totalServers, expectedCommit, servers },
  urls,
}: {
  discrepancy: CrossRefDiscrepancy;
  urls: GitPoolState["urls"];
}) {
  return (
    <Collapsible>
      <CollapsibleTrigger className={TOGGLE}>
        <Name className="font-mono">{displayName(refName)}</Name>
        <span className="shrink-0 text-muted tabular-nums">
          {disagreeCount}/{totalServers} {disagreeCount === 1 ? "server" : "servers"} differ
        </span>
        <Chevron />
      </CollapsibleTrigger>
      <CollapsibleContent className="pb-1 text-xs text-muted">
        {expectedCommit && (
          <p>
            expected: <span className="font-mono">{shortCommitId(expectedCommit)}</span>
          </p>
        )}
        <ul>
          {servers.map(({ url, commit, matches }) => {
            // Undefined for a server that has no state or no recorded success; the row then shows
            // its commit without a time.
            const checkedAt = urls.get(url)?.lastSuccessAt;
            // The time is divided by 1000 and rounded down because the formatter is given whole
            // seconds: 1700000000999 becomes 1700000000. Comparing with undefined, rather than
            // testing for truth, lets a time of 0 through.
            const checked =
              checkedAt !== undefined &&
              formatRelativeTime(Math.floor(checkedAt / 1000), { addSuffix: true });
            // The icons carry labels because nothing else in the row says in words whether the
            // server matches. The title holds the full URL behind the shortened address.
            return (
              <li key={url} className="flex items-start gap-1.5 py-0.5">
                {matches ? (
                  <AgreementIcon aria-label="as expected" className="mt-0.25 size-3.5 shrink-0 text-open" />
                ) : (
                  <DifferenceIcon aria-label="differs" className="mt-0.25 size-3.5 shrink-0 text-warning" />
                )}
                <p className="flex min-w-0 flex-wrap gap-x-1.5">
                  <span title={url} className="min-w-0 truncate">
                    {serverAddress(url)}
                  </span>
                  <span className="font-mono">{shortCommitId(commit)}</span>
                  {checked && <span>· checked {checked}</span>}
                </p>
              </li>
            );
          })}
        </ul>
      </CollapsibleContent>
    </Collapsible>
  );
}
