import type { NostrEvent } from "applesauce-core/helpers/event";
import { itemsOf } from "@/events/items/item-events";
import { isPatchEvent } from "@/events/items/patch-event";
import { toNevent } from "@/links/event-reference";
import { pathSegments } from "@/links/path-segments";
import { repositoryPageSuffix } from "@/links/repository-path";

export type PrPageTab = "conversation" | "files" | "commits";

/** The tab that an address opens; the page of one commit belongs to the commits. */
export function prTabFromPath(pathname: string): PrPageTab {
  const [, , page] = pathSegments(repositoryPageSuffix(pathname));
  if (page === "files") return "files";
  return page === "commits" || page === "commit" ? "commits" : "conversation";
}

/**
 * Where a later patch of a series is shown: as a commit of that series. Its own address may name another commit, when
 * the patch only leads on to the series.
 */
export function laterPatchPath(
  event: NostrEvent,
  {
    basePath,
    commit,
    relayHints,
  }: {
    /** Of the repository. */
    basePath: string;
    commit: string | undefined;
    relayHints: readonly string[];
  },
): string | undefined {
  const [rootId] = isPatchEvent(event) ? itemsOf(event) : [];
  if (rootId === undefined) return undefined;
  const shown = commit ?? toNevent(event.id, relayHints);
  return `${basePath}/prs/${toNevent(rootId, relayHints)}/commit/${shown}`;
}
