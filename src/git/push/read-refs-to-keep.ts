import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RepositoryView } from "@/events/authority/repository-view";
import { findRefsToKeep, mayLackBranches, servedCopies } from "@/events/repository/standing-branches";
import type { PlacedRef } from "@/events/repository/state-event";
import { shortRefName } from "@/lib/ref-name";
import type { GitServerPool } from "../pool/git-server-pool";
import { MOST_COMMITS_APART } from "../pool/history-queries";
import { findEarlierStates } from "./earlier-states";
import { readRefsNow } from "./push-ref-update";

/** Opens servers for one question; undefined where the repository has none. */
export type OpenServers = (
  cloneUrls: readonly string[],
  signal: AbortSignal,
) => Promise<GitServerPool | undefined>;

const OPENING_MS = 15_000;

/**
 * What the next state has to name beside what the latest one says. Servers are only asked where that may be anything.
 * Fails when none of them answers, or a single one tells what nobody else can confirm: they would drop what the new state
 * leaves out, and must not put anything into it.
 */
export async function readRefsToKeep(
  repo: RepositoryView,
  latest: NostrEvent | undefined,
  /** Those of the page, or how to open them. */
  servers: GitServerPool | OpenServers,
): Promise<readonly PlacedRef[]> {
  const { graspCloneUrls } = repo;
  if (graspCloneUrls.length === 0 || !mayLackBranches(repo, latest)) return [];
  if (typeof servers !== "function") return askForRefsToKeep(repo, latest, servers);
  const pool = await servers(graspCloneUrls, AbortSignal.timeout(OPENING_MS));
  return pool ? askForRefsToKeep(repo, latest, pool).finally(() => pool.dispose()) : [];
}

async function askForRefsToKeep(
  repo: RepositoryView,
  latest: NostrEvent | undefined,
  pool: GitServerPool,
): Promise<readonly PlacedRef[]> {
  const { graspCloneUrls } = repo;
  const earlier = findEarlierStates(repo);
  const served = await readRefsNow(pool, graspCloneUrls);
  const copies = servedCopies(repo, (_, place) => served[place]);
  if (copies.length > 0 && copies.every(({ refs }) => refs === undefined))
    throw new Error(
      "None of the git servers tells which branches it has. Somebody who is gone may have pushed some, which would be lost, so nothing was changed. Try again when the servers answer, or take those that are gone for good off the list in the settings.",
    );
  const kept: PlacedRef[] = [];
  for (const { ifBuiltOn, isUnconfirmed, ...ref } of findRefsToKeep(latest, copies, earlier)) {
    if (ifBuiltOn !== undefined) {
      if (!(await isBuiltOn(ref.commitId, ifBuiltOn, pool))) continue;
      // The device keeps the history of commits that no server has any more, and nobody could push those.
      if (await pool.isNowhere(ref.commitId, AbortSignal.timeout(OPENING_MS))) continue;
    }
    if (isUnconfirmed)
      throw new Error(
        `Only one git server answers now. It has ${shortRefName(ref.name)} where no maintainer has signed it: somebody who is gone may have pushed that, or the server is wrong. Nothing was changed. Try again when the other git servers answer, or take those that are gone for good off the list in the settings.`,
      );
    kept.push(ref);
  }
  return kept;
}

export async function isBuiltOn(tip: string, commitId: string, pool: GitServerPool): Promise<boolean> {
  const signal = AbortSignal.timeout(OPENING_MS);
  const history = await pool
    .getCommitHistory(tip, MOST_COMMITS_APART, signal, undefined, commitId)
    .catch(() => undefined);
  return history?.some(({ hash }) => hash === commitId) === true;
}
