import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RepositoryView } from "@/events/authority/repository-view";
import { findRefsToKeep, maySomebodyGoneHaveSignedSince } from "@/events/repository/standing-branches";
import type { PlacedRef } from "@/events/repository/state-event";
import type { GitServerPool } from "../pool/git-server-pool";
import { readRefsNow } from "./push-ref-update";

/** Opens servers for one question; undefined where the repository has none. */
export type OpenServers = (
  cloneUrls: readonly string[],
  signal: AbortSignal,
) => Promise<GitServerPool | undefined>;

const OPENING_MS = 15_000;

/**
 * What the next state has to name beside what the latest one says. Servers are only asked where that may be anything.
 * Fails when none of them answers: they would drop what the new state leaves out.
 */
export async function readRefsToKeep(
  repo: RepositoryView,
  latest: NostrEvent | undefined,
  /** Those of the page, or how to open them. */
  servers: GitServerPool | OpenServers,
): Promise<readonly PlacedRef[]> {
  const { graspCloneUrls } = repo;
  if (graspCloneUrls.length === 0 || !maySomebodyGoneHaveSignedSince(repo, latest)) return [];
  const opened =
    typeof servers === "function"
      ? await servers(graspCloneUrls, AbortSignal.timeout(OPENING_MS))
      : undefined;
  const pool = typeof servers === "function" ? opened : servers;
  const served = pool ? await readRefsNow(pool, graspCloneUrls).finally(() => opened?.dispose()) : [];
  if (!served.some((refs) => refs !== undefined))
    throw new Error(
      "None of the git servers tells which branches it has. Somebody who is gone may have pushed some, which would be lost, so nothing was changed. Try again when the servers answer.",
    );
  return findRefsToKeep(
    latest,
    graspCloneUrls.map((cloneUrl, place) => ({ cloneUrl, refs: served[place] })),
  );
}
