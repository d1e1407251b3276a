import { readFilesAhead } from "@/code/files/use-code-view";
import { HISTORY_PAGE_SIZE } from "@/code/history/use-commit-history";
import { placeOf } from "@/code/refs/use-read-ahead";
import { readerOfHistoryEntry } from "@/device/private-history-entry";
import { repoCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { applyPoolStateEvent, getOrCreateGitServerPool } from "@/git/pool/pool-registry";
import { stateSnapshot } from "@/git/pool/use-repository-git-pool";
import { parseRepositoryPath, repositoryPageSuffix } from "@/links/repository-path";
import { parseRepoSubPage, type RepoSubPageRoute } from "@/links/repository-sub-page";
import { currentReplaceableEvent } from "@/nostr/loaders/current-replaceable";
import { fetchReplaceableIfMissing } from "@/nostr/loaders/stored-replaceable";
import { inspectKnownRepository } from "@/repo/finding/discover-private-repository";

/**
 * Begins to read what an address shows of a public repository that is known here, before its page is drawn for the first
 * time: that takes as long as a git server takes to answer. Done when the page can do without most of its placeholders.
 */
export async function readPageAhead(pathname: string): Promise<void> {
  const address = parseRepositoryPath(pathname);
  if (address?.type !== "npub" || readerOfHistoryEntry() !== undefined) return;
  const { pubkey, identifier } = address;
  await fetchReplaceableIfMissing(REPO_ANNOUNCEMENT_KIND, pubkey, identifier);
  const { view, isPrivate, wasPrivate } = inspectKnownRepository(pubkey, identifier);
  if (!view || view.cloneUrls.length === 0 || isPrivate || wasPrivate) return;

  const { confirmedMaintainers, cloneUrls } = view;
  const stateOf = (maintainer: string) => fetchReplaceableIfMissing(REPO_STATE_KIND, maintainer, identifier);
  await Promise.all(confirmedMaintainers.map(stateOf));
  const state = currentReplaceableEvent(REPO_STATE_KIND, pubkey, identifier, confirmedMaintainers);
  if (!state) return;
  const pool = getOrCreateGitServerPool({ cloneUrls, repository: repoCoordinate(pubkey, identifier) });
  applyPoolStateEvent(pool, stateSnapshot(state), "seed");
  await readWhatShows(pool, parseRepoSubPage(repositoryPageSuffix(pathname)));
}

async function readWhatShows(pool: GitServerPool, route: RepoSubPageRoute): Promise<unknown> {
  if (route.subPage === "code") {
    const place = placeOf(pool.getState(), route.treeRefAndPath);
    return place && readFilesAhead(pool, place);
  }
  if (route.subPage === "commits") {
    const place = placeOf(pool.getState(), route.commitsRef);
    return place && pool.prepareCommitHistory(place.commitId, HISTORY_PAGE_SIZE);
  }
  if (route.subPage === "commit" && route.commitId) return pool.prepareCommitDiff(route.commitId);
  return undefined;
}
