import type { Model } from "applesauce-core/event-store";
import type { RepositoryView } from "@/events/authority/repository-view";
import { ISSUE_KIND } from "@/events/event-kinds";
import { buildItemDetail, type ItemDetail } from "@/repo/items/item-detail";
import { judgingKey } from "@/repo/items/item-repository";
import { watchItem } from "@/repo/items/watch-item";

export type IssueDetail = ItemDetail<never>;

/** An issue and all that was said about it; undefined while the event store holds no issue of that id. */
export function issueModel(issueId: string, open: RepositoryView): Model<IssueDetail | undefined> {
  return watchItem(issueId, [ISSUE_KIND], open, (root, related, repository) =>
    buildItemDetail<never>(root, related(issueId), repository),
  );
}
issueModel.getKey = (issueId: string, open: RepositoryView): string => `${issueId} ${judgingKey(open)}`;
