import type { NostrEvent } from "applesauce-core/helpers/event";
import { type RepoCoordinate, repositoryOwners } from "@/events/coordinates";
import { COVER_NOTE_KIND } from "@/events/event-kinds";
import {
  CoverNoteFactory,
  getNewSubject,
  HashtagLabelFactory,
  SubjectRenameFactory,
} from "@/events/items/annotation-events";
import { GitIssueFactory, type IssueOptions } from "@/events/items/issue-event";
import {
  isStatusEvent,
  STATUS_KIND_BY_STATUS,
  StatusEventFactory,
  type StatusName,
  type StatusTarget,
} from "@/events/items/status-event";
import { tagValues } from "@/events/tag-values";
import type { Action } from "@/identity/accounts/action-runner";
import { isDatedAhead, unixNow } from "@/lib/newest-first";
import { buildPublishGroups } from "@/nostr/outbox/publish-groups";
import { timeToOverrule } from "@/repo/items/time-to-overrule";
import { textToSend } from "../composer/text-to-send";

// What people do to issues, patches and pull requests. `repoCoords` names the repository as each of its members
// announces it: they all hear of it.

type Item = Pick<NostrEvent, "id" | "pubkey">;

/** An author's word that is dated ahead waits for its time: they would see nothing change, and not know why. */
function timeThatCounts(
  self: string,
  item: Item,
  repoCoords: readonly RepoCoordinate[],
  isOfThisSort: (event: NostrEvent) => boolean,
): number {
  const time = timeToOverrule(item, repoCoords, isOfThisSort);
  const isMember = repositoryOwners(repoCoords).includes(self);
  if (self === item.pubkey && !isMember && isDatedAhead({ created_at: time }))
    throw new Error(
      "The last change here is dated later than now. Check the clock of this device; if it is right, try again later.",
    );
  return time;
}

export function createIssueAction(
  repoCoords: readonly RepoCoordinate[],
  subject: string,
  body: string,
  options?: IssueOptions,
): Action {
  return async ({ self, sign, publish }) => {
    const issue = await sign(await GitIssueFactory.create(repoCoords, subject, body, options));
    // It names the owners of the repository, and whom the text mentions.
    await publish(issue, buildPublishGroups(self, repoCoords, tagValues(issue, "p")));
  };
}

export function setItemStatusAction(
  item: StatusTarget,
  repoCoords: readonly RepoCoordinate[],
  status: StatusName,
  /** It follows a comment of this moment. Of the same second, it would stand above that. */
  isAfterComment = false,
): Action {
  return async ({ self, sign, publish }) => {
    const earliest = isAfterComment ? unixNow() + 1 : 0;
    const time = Math.max(timeThatCounts(self, item, repoCoords, isStatusEvent), earliest);
    const kind = STATUS_KIND_BY_STATUS[status];
    const event = StatusEventFactory.create(kind, item, repoCoords, self).created(time);
    const concerned = [item.pubkey, ...repositoryOwners(repoCoords)];
    await publish(await sign(await event), buildPublishGroups(self, repoCoords, concerned));
  };
}

export function renameSubjectAction(
  item: Item,
  newSubject: string,
  repoCoords: readonly RepoCoordinate[],
): Action {
  return async ({ self, sign, publish }) => {
    const time = timeThatCounts(self, item, repoCoords, (event) => getNewSubject(event) !== undefined);
    await publish(
      await sign(await SubjectRenameFactory.create(item, textToSend(newSubject)).created(time)),
      buildPublishGroups(self, repoCoords, [item.pubkey]),
    );
  };
}

export function addLabelsAction(
  item: Item,
  labels: readonly string[],
  repoCoords: readonly RepoCoordinate[],
): Action {
  return async ({ self, sign, publish }) =>
    publish(
      await sign(await HashtagLabelFactory.create(item.id, labels.map(textToSend))),
      buildPublishGroups(self, repoCoords, [item.pubkey]),
    );
}

/** Pins a note above the item, in place of the one that stands there. */
export function saveCoverNoteAction(
  item: NostrEvent,
  content: string,
  repoCoords: readonly RepoCoordinate[],
  options?: { extraTags?: string[][] },
): Action {
  return async ({ self, sign, publish }) => {
    const time = timeThatCounts(self, item, repoCoords, ({ kind }) => kind === COVER_NOTE_KIND);
    await publish(
      await sign(await CoverNoteFactory.create(item, content, options).created(time)),
      buildPublishGroups(self, repoCoords, [item.pubkey]),
    );
  };
}
