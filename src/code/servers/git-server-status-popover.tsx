/*
 * Shows a compact count of matching servers as a button and opens the full status panel from it.
 * One list of reports is built per render and feeds the icon, the count, the color and the panel,
 * so these can't contradict each other. A repo without clone URLs gets no button at all.
 */
import type { GitServerPool } from "@/git/pool/git-server-pool";
import type { GitPoolState } from "@/git/pool/pool-state";
import { useRepoContext } from "@/repo/repo-context";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { Popover, PopoverContent, PopoverTrigger } from "@/ui/controls/popover";
import { fullRefName, type RefListItem } from "../refs/ref-list";
import { GitServerStatusPanel } from "./git-server-status-panel";
import { ServerHealthIcon } from "./server-health-icon";
import { buildServerRefStatuses } from "./server-status";

/** How many servers have what the maintainers signed for the shown ref; opens what each of them says. */
export function GitServerStatusPopover({
  pool,
  poolState,
  currentRef,
}: {
  pool: GitServerPool | undefined;
  poolState: GitPoolState;
  /** Missing while a commit is shown. */
  currentRef: RefListItem | undefined;
}) {
  const { cloneUrls } = useRepoContext();
  if (cloneUrls.length === 0) return null;
  // The reports follow the order of cloneUrls, and a URL that the pool has no entry for still gets
  // one, with status "unknown". It therefore counts in the total: one match among three URLs reads
  // 1/3.
  const reports = buildServerRefStatuses(currentRef && fullRefName(currentRef), poolState.urls, cloneUrls);
  const statuses = reports.map(({ status }) => status);
  const matching = statuses.filter((status) => status === "match").length;
  // Takes precedence over any match when the color is chosen: "match" beside "behind" reads 1/2 in
  // the warning color. Servers still being checked don't raise it.
  const needsAttention = statuses.some((status) => status === "behind" || status === "error");
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Button
          variant="ghost"
          aria-label={`Git server status: ${matching}/${reports.length}`}
          className={mergeClassNames(
            "px-2 tabular-nums",
            // Green would vouch for a commit that nobody signed.
            needsAttention ? "text-warning" : matching > 0 && currentRef ? "text-open" : "text-muted",
          )}
        >
          <ServerHealthIcon statuses={statuses} className="size-5" />
          {matching}/{reports.length}
        </Button>
      </PopoverTrigger>
      <PopoverContent
        align="end"
        sideOffset={6}
        className="max-h-(--radix-popover-content-available-height) w-[calc(100vw-2rem)] max-w-140 overflow-y-auto"
      >
        <GitServerStatusPanel pool={pool} poolState={poolState} reports={reports} currentRef={currentRef} />
      </PopoverContent>
    </Popover>
  );
}
