/*
 * Shows the CI coordinators of a repository twice: as a summary card with counts, and as a full
 * list with a row for each. Both take the live ones from useKnownCoordinators and add the keys
 * found in past runs and in the trust relationships, so that one without an advertisement still
 * appears. When relays may be lacking, such a coordinator is called unknown instead of offline.
 * The list is sorted by coordinatorRows and then passed through useSteadyRows and ListPart, which
 * decide what is drawn.
 */
import { Cpu } from "lucide-react";
import { useId } from "react";
import { Link } from "react-router";
import type { CiRunGroup } from "@/events/ci/ci-run-groups";
import { type Standing, useStanding } from "@/identity/people/use-standing";
import { UserAvatar } from "@/identity/people/user-avatar";
import { UserLink } from "@/identity/people/user-link";
import { countedText } from "@/lib/number-text";
import { unique } from "@/lib/sets";
import { buildUserPath, shortNpub } from "@/links/person-identifier";
import { mayLackSome } from "@/nostr/subscriptions/relay-progress";
import { useRepoContext } from "@/repo/repo-context";
import { Card } from "@/ui/controls/card";
import { Skeleton } from "@/ui/controls/skeleton";
import { ListPart } from "@/ui/list-part";
import { useSteadyRows } from "@/ui/use-steady-rows";
import { CiTrustBadge } from "../trust/ci-trust-badge";
import {
  type CiTrustResolutionSet,
  ciTrustRank,
  lookupCiTrustResolution,
} from "../trust/trust-classification";
import type { RepositoryCiTrust } from "../trust/use-repository-ci-trust";
import { AvailabilityBadge } from "./coordinator-availability";
import type { RepositoryCoordinatorEntry } from "./coordinator-state";
import { type CoordinatorTrustSummary, summarizeCoordinatorTrust } from "./coordinator-trust-summary";
import { useKnownCoordinators } from "./use-known-coordinators";

interface CoordinatorListProps {
  /** Undefined while loading. */
  runs: readonly CiRunGroup[] | undefined;
  ciTrust: RepositoryCiTrust;
}

/**
 * The user path is appended without a slash between, so it has to bring its own.
 */
function coordinatorDetailPath(basePath: string, pubkey: string): string {
  return `${basePath}/actions/coordinators${buildUserPath(pubkey)}`;
}

/** On top of a repository's runs: who could run its workflows, and what is known of them. */
export function CoordinatorsSummaryCard({ runs = [], ciTrust }: CoordinatorListProps) {
  const { basePath } = useRepoContext();
  const { relationships, trust } = ciTrust;
  const coordinators = useKnownCoordinators(ciTrust.coordinatorState);
  const heading = useId();
  // Stands in while loading, so that the sums below can be made; the card shows placeholders and
  // no counts until coordinators is defined.
  const live = coordinators ?? [];
  // A state that isn't there yet is treated like one that is loading. This decides between "with
  // unknown status" and "offline".
  const isUncertain = mayLackSome(ciTrust.coordinatorState?.reading ?? "loading");
  const livePubkeys = live.map(({ pubkey }) => pubkey);
  // The same key may be live, have runs and have a relationship: it is counted once. As the live
  // ones are all part of it, the total can't be smaller than their number, and the subtraction
  // below can't go negative.
  const known = unique([...livePubkeys, ...relationships.keys(), ...runs.map(({ pubkey }) => pubkey)]);
  const watching = live.filter(({ availability }) => availability === "watching").length;
  // With 5 known, 3 live and 2 of those watching, this gives "2 watching", "1 ready" and "2
  // offline". A count of zero yields false, which the filter below removes before joining.
  // Whatever is live without watching counts as ready.
  const counts = [
    watching > 0 && `${watching} watching`,
    live.length > watching && `${live.length - watching} ready`,
    known.length > live.length &&
      `${known.length - live.length} ${isUncertain ? "with unknown status" : "offline"}`,
  ];
  return (
    <section aria-labelledby={heading}>
      <Card className="flex flex-wrap items-center gap-x-4 gap-y-2 px-4 py-3 shadow-none">
        <Cpu aria-hidden className="size-5 shrink-0 text-accent max-sm:hidden" />
        <div className="min-w-0 flex-1 basis-60">
          <div className="flex flex-wrap items-baseline gap-x-2">
            <h2 id={heading} className="font-semibold">
              CI coordinators
            </h2>
            {coordinators ? (
              <span className="text-sm text-muted">{countedText(known.length, "coordinator")}</span>
            ) : (
              <Skeleton className="h-4 w-24" />
            )}
          </div>
          {/* Its lines keep their place, so that the runs below don't move. */}
          {(!coordinators || known.length > 0) && (
            <div className="mt-0.5 flex min-h-5 flex-wrap items-center gap-x-1.5 text-sm text-muted max-sm:min-h-10 max-sm:flex-col max-sm:items-start max-sm:text-xs max-sm:leading-5">
              {coordinators && (
                <>
                  <span>{counts.filter(Boolean).join(" · ")}</span>
                  <TrustCounts summary={summarizeCoordinatorTrust(trust, known)} />
                </>
              )}
            </div>
          )}
        </div>
        <div className="flex -space-x-1.5 max-md:hidden">
          {livePubkeys.slice(0, 3).map((pubkey) => (
            <UserAvatar key={pubkey} pubkey={pubkey} size="sm" noHoverCard />
          ))}
        </div>
        <Link
          to={`${basePath}/actions/coordinators`}
          className="touch-target text-sm font-medium text-accent hover:underline"
        >
          View coordinators
        </Link>
      </Card>
    </section>
  );
}

/**
 * No summary means that trust is still being worked out, and a placeholder of one line holds the
 * space. A summary full of zeros draws nothing, not even the separating dot, which is why the dot
 * is inside this component.
 */
function TrustCounts({ summary }: { summary: CoordinatorTrustSummary | undefined }) {
  if (!summary)
    return (
      <span
        role="img"
        aria-label="Checking coordinator trust context"
        className="inline-block h-4 w-32 animate-pulse rounded-md bg-raised"
      />
    );
  // Agrees with the number put before it: "1 uses repository-listed infrastructure", but "2 use".
  const uses = summary.repositoryInfrastructure === 1 ? "uses" : "use";
  const texts: [number, string][] = [
    [summary.requested, "maintainer requested"],
    [summary.repositoryInfrastructure, `${uses} repository-listed infrastructure`],
    [summary.previouslyRequested, "with earlier maintainer direction"],
    [summary.operational, "operationally associated"],
    [summary.network, "seen in your network"],
    [summary.noKnownContext, "with no known context"],
  ];
  // Keeps the order of the table above and drops zeros: 2 requested and 1 without known context
  // give "2 maintainer requested" and "1 with no known context".
  const told = texts.filter(([n]) => n > 0).map(([n, text]) => `${n} ${text}`);
  return (
    told.length > 0 && (
      <span>
        <span aria-hidden className="max-sm:hidden">
          ·{" "}
        </span>
        {told.join(" · ")}
      </span>
    )
  );
}

interface CoordinatorRowProps {
  pubkey: string;
  /** None for one that isn't known to be there. */
  live: RepositoryCoordinatorEntry | undefined;
  /**
   * Runs found for this repository. It is shown in the row and takes no part in the sorting.
   */
  runCount: number;
}

/**
 * Those that are there first, then those with whom the project has to do. Anybody can invent any number of runs: they
 * raise nobody.
 */
function coordinatorRows(
  coordinators: readonly RepositoryCoordinatorEntry[],
  runs: readonly CiRunGroup[],
  { relationships, trust }: RepositoryCiTrust,
  standingOf: (pubkey: string) => Standing,
): CoordinatorRowProps[] {
  // Lower ranks come first. While trust isn't settled the rank is 0, so a row may move once its
  // classification is known.
  const rankOf = (pubkey: string) => {
    const resolution = lookupCiTrustResolution(trust, pubkey);
    return resolution.phase === "settled" ? ciTrustRank(resolution.classification) : 0;
  };
  const live = new Map(coordinators.map((entry) => [entry.pubkey, entry]));
  const runCounts = new Map<string, number>();
  // Counts the runs by key in one pass. The keys of this map also bring in coordinators known from
  // their runs alone.
  for (const { pubkey } of runs) runCounts.set(pubkey, (runCounts.get(pubkey) ?? 0) + 1);
  // Each comparison that yields 0 hands over to the next: live, trust rank, standing, key. For a
  // live b and an absent a, 1 - 0 is positive, so b goes first; standing is subtracted the other
  // way round from rank, so a higher one goes first. The key settles what is left, so that the
  // order doesn't depend on which data came first. Keys are unique here, so no case for equality
  // is needed.
  return unique([...live.keys(), ...runCounts.keys(), ...relationships.keys()])
    .map((pubkey) => ({ pubkey, live: live.get(pubkey), runCount: runCounts.get(pubkey) ?? 0 }))
    .sort(
      (a, b) =>
        Number(b.live !== undefined) - Number(a.live !== undefined) ||
        rankOf(a.pubkey) - rankOf(b.pubkey) ||
        standingOf(a.pubkey) - standingOf(b.pubkey) ||
        (a.pubkey < b.pubkey ? -1 : 1),
    );
}

/**
 * Given to ListPart as the height of a row. What a row really takes up is set by the padding and
 * the avatar in CoordinatorRow, so look at both when changing either.
 */
const ROW_HEIGHT = 57;
/**
 * Positions 0 to 19 are marked as wanted from the start, and ListPart decides about the rest.
 */
const ROWS_AT_FIRST = 20;

/** Everybody who runs workflows of the repository, or did. Any number of strangers may offer to. */
export function CoordinatorList({ runs, ciTrust }: CoordinatorListProps) {
  const coordinators = useKnownCoordinators(ciTrust.coordinatorState);
  const standingOf = useStanding();
  // Stays undefined until both the coordinators and the runs are there. An empty array is truthy,
  // so "nothing found" passes the check below and reaches its own message instead of the
  // placeholders.
  const found = coordinators && runs && coordinatorRows(coordinators, runs, ciTrust, standingOf);
  // Called before the early returns, as a hook must be, hence the empty list while loading. The
  // rows it returns are what gets drawn, not found itself, and its handlers belong on the list
  // that holds them.
  const { rows, handlers } = useSteadyRows(found ?? [], ({ pubkey }) => pubkey, undefined);
  if (!found)
    return (
      <Card className="divide-y shadow-none">
        {[1, 2, 3].map((row) => (
          <CoordinatorRowSkeleton key={row} />
        ))}
      </Card>
    );
  const isUncertain = mayLackSome(ciTrust.coordinatorState?.reading ?? "loading");
  // With relays lacking, the text doesn't claim that there are no coordinators, since one may be
  // on a relay that could not be read.
  if (rows.length === 0)
    return (
      <p className="rounded-lg border border-dashed px-4 py-10 text-center text-muted">
        {isUncertain
          ? "No CI coordinators were found, but some relays could not be read."
          : "No live or historical CI coordinators were found for this repository."}
      </p>
    );
  return (
    <Card className="shadow-none">
      <ul className="divide-y" {...handlers}>
        {rows.map((row, position) => (
          <ListPart
            key={row.pubkey}
            as="li"
            wanted={position < ROWS_AT_FIRST}
            text={shortNpub(row.pubkey)}
            height={ROW_HEIGHT}
            rowHeight={ROW_HEIGHT}
            className="px-4"
          >
            {() => <CoordinatorRow {...row} isUncertain={isUncertain} trust={ciTrust.trust} />}
          </ListPart>
        ))}
      </ul>
    </Card>
  );
}

function CoordinatorRow({
  pubkey,
  live,
  runCount,
  isUncertain,
  trust,
}: CoordinatorRowProps & { isUncertain: boolean; trust: CiTrustResolutionSet }) {
  const { basePath } = useRepoContext();
  const resolution = lookupCiTrustResolution(trust, pubkey);
  // Gives the badge a label of its own in this case. For the others the label is undefined and
  // left to the badge.
  const isRequested = resolution.phase === "settled" && resolution.classification === "maintainer-directed";
  const version = live?.advertisement.version;
  // Undefined for a coordinator that isn't live, which hides the text. A live one with no
  // selectors gives 0, and that is shown.
  const profiles = live?.advertisement.runnerSelectors.length;
  // The whole row is clickable: the link's "after" layer stretches over the list item, which is
  // therefore positioned. The trust badge is positioned too and comes later, so it lies above that
  // layer and still gets the pointer. UserLink has noLink set because a link must not contain
  // another.
  return (
    <li className="relative flex flex-wrap items-center gap-x-3 gap-y-1.5 px-4 py-3 transition-colors hover:bg-raised">
      <Link
        to={coordinatorDetailPath(basePath, pubkey)}
        className="flex min-w-0 flex-wrap items-center gap-x-2 after:absolute after:inset-0"
      >
        <span className="sr-only">Open coordinator </span>
        <UserLink pubkey={pubkey} avatarSize="md" nameClassName="font-medium" noLink withAddress />
      </Link>
      <CiTrustBadge
        resolution={resolution}
        displayLabel={isRequested ? "Maintainer requested" : undefined}
        className="relative"
      />
      <div className="flex flex-wrap items-center gap-x-3 gap-y-1 text-sm text-muted md:ml-auto">
        {version && <span className="max-w-32 truncate">v{version}</span>}
        <AvailabilityBadge availability={live?.availability ?? (isUncertain ? "unknown" : undefined)} />
        <span className="tabular-nums">
          {countedText(runCount, "run")}
          {profiles !== undefined && (
            <span className="max-md:hidden"> · {countedText(profiles, "runner profile")}</span>
          )}
        </span>
      </div>
    </li>
  );
}

/**
 * Repeats the row's padding and the places of avatar, name and details, so that little moves when
 * the real rows come in.
 */
function CoordinatorRowSkeleton() {
  return (
    <div className="flex items-center gap-3 px-4 py-3">
      <Skeleton className="size-8 rounded-full" />
      <Skeleton className="h-4 w-40" />
      <Skeleton className="ml-auto h-4 w-32" />
    </div>
  );
}
