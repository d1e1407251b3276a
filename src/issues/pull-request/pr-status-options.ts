/*
 * Offers the statuses that a pull request can be given, with "resolved", labelled "Merged", left
 * out unless the caller allows it.
 */
import type { StatusOption } from "../item-page/status-dropdown";

const STATUS_OPTIONS: readonly StatusOption[] = [
  { value: "open", label: "Open" },
  { value: "resolved", label: "Merged" },
  { value: "closed", label: "Closed" },
  { value: "draft", label: "Draft" },
];
const OPTIONS_OF_AUTHORS = STATUS_OPTIONS.filter(({ value }) => value !== "resolved");

export function prStatusOptions(canSayMerged: boolean): readonly StatusOption[] {
  return canSayMerged ? STATUS_OPTIONS : OPTIONS_OF_AUTHORS;
}
