import type { Model } from "applesauce-core/event-store";
import { roleHistoryKey } from "@/events/authority/role-history";
import { ISSUE_KIND } from "@/events/event-kinds";
import { buildItemDetail, type ItemAuthority, type ItemDetail } from "@/repo/items/item-detail";
import { watchItem } from "@/repo/items/watch-item";

export type IssueDetail = ItemDetail<never>;

/** An issue and all that was said about it; undefined while the event store holds no issue of that id. */
export function issueModel(issueId: string, authority: ItemAuthority): Model<IssueDetail | undefined> {
  return watchItem(issueId, [ISSUE_KIND], (root, related) =>
    buildItemDetail<never>(root, related(issueId), authority, { itemType: "issue" }),
  );
}
issueModel.getKey = (issueId: string, { roleHistory }: ItemAuthority): string =>
  `${issueId} ${roleHistoryKey(roleHistory)}`;
