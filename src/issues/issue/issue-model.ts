import type { Model } from "applesauce-core/event-store";
import { roleHistoryKey } from "@/events/authority/role-history";
import { ISSUE_KIND } from "@/events/event-kinds";
import { buildItemDetail, type ItemDetail, type ItemRepository } from "@/repo/items/item-detail";
import { watchItem } from "@/repo/items/watch-item";

export type IssueDetail = ItemDetail<never>;

/** An issue and all that was said about it; undefined while the event store holds no issue of that id. */
export function issueModel(issueId: string, repository: ItemRepository): Model<IssueDetail | undefined> {
  return watchItem(issueId, [ISSUE_KIND], (root, related) =>
    buildItemDetail<never>(root, related(issueId), repository, { itemType: "issue" }),
  );
}
issueModel.getKey = (issueId: string, { roleHistory }: ItemRepository): string =>
  `${issueId} ${roleHistoryKey(roleHistory)}`;
