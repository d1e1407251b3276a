import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RepoCoordinate } from "@/events/coordinates";
import { repoCoordinate } from "@/events/coordinates";
import {
  CI_RESULT_KINDS,
  COMMENT_KIND,
  ISSUE_KIND,
  PATCH_KIND,
  PR_KIND,
  PR_UPDATE_KIND,
  REACTION_KIND,
  REPO_ANNOUNCEMENT_KIND,
  SOFTWARE_APPLICATION_KIND,
  SOFTWARE_ASSET_KIND,
  SOFTWARE_RELEASE_KIND,
} from "@/events/event-kinds";
import { itemsOf, repositoriesOf } from "@/events/items/item-events";
import { addressRelayHints, eventRelayHint } from "@/events/items/item-readers";
import { tagValue } from "@/events/tag-values";
import { isEventId } from "@/lib/identifier-patterns";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import { commitUrl } from "@/links/code-path";
import { eventAnchorId, toNevent } from "@/links/event-reference";

/** What is known of the way that led to an event. */
export interface EventRoad {
  readonly hintRelays: readonly string[];
  /** What the visitor meant, within the thread that is shown. */
  readonly commentId?: string | undefined;
  readonly stargazerPubkey?: string | undefined;
  /** What the visitor opened, should the road end nowhere. */
  readonly originalEvent?: NostrEvent | undefined;
}

type EventDestination =
  | ({ page: "repository"; coordinates: readonly RepoCoordinate[]; subPath: string } & EventRoad)
  | ({ page: "event"; id: string } & EventRoad)
  | { page: "application" | "release" | "asset" | "unsupported" | "nowhere" };

const NOWHERE: EventDestination = { page: "nowhere" };

/** The anchor of an event within the page that shows it. */
export function eventAnchor(id: string): string {
  return `#${eventAnchorId(id)}`;
}

/** The page that shows an event, or the event that the way to it leads over. */
export function eventDestination(event: NostrEvent, road: EventRoad): EventDestination {
  switch (event.kind) {
    case REPO_ANNOUNCEMENT_KIND: {
      const identifier = tagValue(event, "d");
      if (!identifier) return NOWHERE;
      const coordinates = [repoCoordinate(event.pubkey, identifier)];
      return { page: "repository", coordinates, subPath: "", ...road };
    }
    case ISSUE_KIND:
      return onRepositoryPage(event, road, `/issues/${toNevent(event.id, road.hintRelays)}`);
    case PATCH_KIND:
    case PR_KIND:
      return onRepositoryPage(event, road, pullRequestPath(event, road));
    case COMMENT_KIND: {
      // A repository's address stays, while the version of its announcement that was commented on may be gone.
      const isOnRepository = tagValue(event, "K") === String(REPO_ANNOUNCEMENT_KIND);
      const coordinates = isOnRepository ? repositoriesOf(event) : [];
      if (coordinates.length > 0) return { page: "repository", coordinates, subPath: "", ...road };
      return throughEvent(itemsOf(event)[0], { ...road, commentId: event.id });
    }
    case PR_UPDATE_KIND:
      return throughEvent(itemsOf(event)[0], { ...road, commentId: event.id });
    case REACTION_KIND:
      return throughReaction(event, road);
    case SOFTWARE_APPLICATION_KIND:
      return { page: "application" };
    case SOFTWARE_RELEASE_KIND:
      return { page: "release" };
    case SOFTWARE_ASSET_KIND:
      return { page: "asset" };
    default: {
      const root = itemsOf(event)[0] ?? tagValue(event, "e");
      if (!isEventId(root) || root === event.id) {
        const isCiResult = CI_RESULT_KINDS.some((kind) => kind === event.kind);
        return isCiResult ? onRepositoryPage(event, road, checksPath(event)) : { page: "unsupported" };
      }
      return throughEvent(root, {
        ...road,
        commentId: road.commentId ?? event.id,
        originalEvent: road.originalEvent ?? event,
      });
    }
  }
}

function throughEvent(id: string | undefined, road: EventRoad): EventDestination {
  return isEventId(id) ? { page: "event", id, ...road } : NOWHERE;
}

function onRepositoryPage(event: NostrEvent, road: EventRoad, page: string): EventDestination {
  const coordinates = repositoriesOf(event);
  if (coordinates.length === 0) return { page: "unsupported" };
  const hintRelays = normalizeRelayUrlList([...addressRelayHints(event), ...road.hintRelays]);
  const anchor = road.commentId && !page.includes("/commit/") ? eventAnchor(road.commentId) : "";
  return { page: "repository", coordinates, subPath: page + anchor, hintRelays };
}

/** A patch that follows others is one commit of their pull request. */
function pullRequestPath(event: NostrEvent, { hintRelays }: EventRoad): string {
  const own = toNevent(event.id, hintRelays);
  const [first] = itemsOf(event);
  return first ? `/prs/${toNevent(first, hintRelays)}/commit/${own}` : `/prs/${own}`;
}

/** What CI ran is shown with its commit. */
function checksPath(event: NostrEvent): string {
  const commitId = tagValue(event, "c");
  return commitId ? `${commitUrl("", commitId)}#checks` : "/actions";
}

function throughReaction(reaction: NostrEvent, road: EventRoad): EventDestination {
  const [id] = itemsOf(reaction);
  const relay = id && eventRelayHint(reaction, id);
  const hintRelays = relay ? normalizeRelayUrlList([relay, ...road.hintRelays]) : road.hintRelays;
  const kind = tagValue(reaction, "k");
  if (kind !== String(REPO_ANNOUNCEMENT_KIND))
    return throughEvent(id, { hintRelays, ...(kind === String(COMMENT_KIND) && { commentId: id }) });

  // The announcement that was starred may have been replaced since; its address stays.
  const stargazerPubkey = reaction.pubkey;
  const coordinates = repositoriesOf(reaction).slice(-1);
  if (coordinates.length > 0)
    return { page: "repository", coordinates, subPath: "", hintRelays, stargazerPubkey };
  return throughEvent(id, { hintRelays, stargazerPubkey });
}
