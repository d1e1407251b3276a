import type { StatusOption } from "../item-page/status-dropdown";

const STATUS_OPTIONS: readonly StatusOption[] = [
  { value: "open", label: "Open" },
  { value: "resolved", label: "Merged" },
  { value: "closed", label: "Closed" },
  { value: "draft", label: "Draft" },
];
const OPTIONS_OF_AUTHORS = STATUS_OPTIONS.filter(({ value }) => value !== "resolved");

/** Only who maintains the code can say that it was merged. */
export function prStatusOptions(isMaintainer: boolean): readonly StatusOption[] {
  return isMaintainer ? STATUS_OPTIONS : OPTIONS_OF_AUTHORS;
}
