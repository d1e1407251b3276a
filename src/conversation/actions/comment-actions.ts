import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RepoCoordinate } from "@/events/coordinates";
import { CommentFactory } from "@/events/discussion/comment-event";
import {
  InlineReviewCommentFactory,
  type NewInlineCommentLocation,
  ThreadResolutionFactory,
} from "@/events/discussion/inline-comment-event";
import { repositoriesOf } from "@/events/items/item-events";
import { tagValues } from "@/events/tag-values";
import type { Action } from "@/identity/accounts/action-runner";
import { buildPublishGroups } from "@/nostr/outbox/publish-groups";

/**
 * Answers `parent` in the discussion of the item `root`, which may be the parent itself. Of the repositories that the item
 * names, the first hears of it that is the one whose people judge the item: a stranger's may name any other before that.
 */
export function postCommentAction(
  parent: NostrEvent,
  content: string,
  root: NostrEvent,
  repoCoords: readonly RepoCoordinate[],
  options: { extraTags?: string[][] } = {},
): Action {
  return async ({ self, sign, publish }) => {
    const comment = await sign(await CommentFactory.create(parent, content, { ...options, root }));
    const named = repositoriesOf(root).filter((coordinate) => repoCoords.includes(coordinate));
    const repository = [...named, ...repoCoords].slice(0, 1);
    const concerned = [root.pubkey, parent.pubkey, ...tagValues(comment, "p")];
    await publish(comment, buildPublishGroups(self, repository, concerned));
  };
}

/** Comments on lines of code. The parent is the version of the item that they belong to, or the item itself. */
export function postInlineReviewCommentAction(
  root: NostrEvent,
  parent: NostrEvent,
  content: string,
  location: NewInlineCommentLocation,
): Action {
  return async ({ self, sign, publish }) => {
    const comment = await sign(await InlineReviewCommentFactory.forLocation(root, parent, content, location));
    const concerned = [root.pubkey, parent.pubkey, ...tagValues(comment, "p")];
    await publish(comment, buildPublishGroups(self, location.repoCoords, concerned));
  };
}

export function markThreadResolvedAction(
  root: NostrEvent,
  threadHead: NostrEvent,
  repoCoords: readonly RepoCoordinate[],
): Action {
  return async ({ self, sign, publish }) =>
    publish(
      await sign(await ThreadResolutionFactory.create(root, threadHead)),
      buildPublishGroups(self, repoCoords, [root.pubkey, threadHead.pubkey]),
    );
}
