import {
  STATUS_CLOSED_KIND,
  STATUS_DRAFT_KIND,
  STATUS_OPEN_KIND,
  STATUS_RESOLVED_KIND,
} from "@/events/event-kinds";

export type StatusName = "open" | "resolved" | "closed" | "draft";

export const STATUS_KIND_BY_STATUS: Readonly<Record<StatusName, number>> = {
  open: STATUS_OPEN_KIND,
  resolved: STATUS_RESOLVED_KIND,
  closed: STATUS_CLOSED_KIND,
  draft: STATUS_DRAFT_KIND,
};

const STATUS_BY_KIND = new Map<number, StatusName>([
  [STATUS_RESOLVED_KIND, "resolved"],
  [STATUS_CLOSED_KIND, "closed"],
  [STATUS_DRAFT_KIND, "draft"],
]);

export function statusNameFromKind(kind: number): StatusName {
  return STATUS_BY_KIND.get(kind) ?? "open";
}
