/*
 * Draws a checkbox in the shape of a chip for each status worth showing. The selection belongs to
 * the caller: a click works out the new list and hands it to onChange, and the chip changes once
 * that list comes back as a prop. Beside its own count, a chip warns of items that were sent only
 * to other copies of the repository.
 */
import { Check, TriangleAlert } from "lucide-react";
import type { ItemStatus } from "@/events/threads/current-item-state";
import { countedText } from "@/lib/number-text";
import { ITEM_STATUS_STYLES, itemStatusStyle } from "@/repo/items/item-status";
import { mergeClassNames } from "@/ui/class-names";
import type { StatusCounts } from "./filter-items";

interface StatusFilterChipsProps {
  counts: StatusCounts;
  /** Until the items are read, nobody knows how many there are. */
  isCounted: boolean;
  /** Of items that were sent to other copies of the repository only. */
  secondaryCounts: StatusCounts;
  selected: readonly ItemStatus[];
  onChange: (statuses: ItemStatus[]) => void;
  variant: "issue" | "pr";
}

/**
 * The order of the keys in the styles is the order of the chips.
 */
const STATUSES = Object.keys(ITEM_STATUS_STYLES) as ItemStatus[];

export function StatusFilterChips(props: StatusFilterChipsProps) {
  const { counts, isCounted, secondaryCounts, selected, onChange, variant } = props;
  // A selected status stays even when both counts are 0, or nobody could switch it off again. With
  // "open" selected and no items at all, "open" is the only chip.
  const shown = STATUSES.filter(
    (status) => counts[status] > 0 || secondaryCounts[status] > 0 || selected.includes(status),
  );
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset brings a border and a legend of its own
    <div role="group" aria-label="Filter by status" className="contents">
      {shown.map((status) => {
        // Renamed with a capital, since JSX takes a lower-case tag for an HTML element.
        const { icon: Icon, label, badge } = itemStatusStyle(status, variant);
        // Decides what a click does: with ["open"] selected, "draft" gives ["open", "draft"], and
        // "open" gives an empty list. Both make a new array and leave the prop untouched.
        const isSelected = selected.includes(status);
        const elsewhere = secondaryCounts[status];
        const elsewhereText = `${countedText(elsewhere, "item")} sent to other repositories`;
        return (
          // biome-ignore lint/a11y/useSemanticElements: a native box can't hold an icon and counts
          <button
            key={status}
            type="button"
            role="checkbox"
            aria-checked={isSelected}
            onClick={() =>
              onChange(isSelected ? selected.filter((other) => other !== status) : [...selected, status])
            }
            className={mergeClassNames(
              "touch-target inline-flex h-7 items-center gap-1.5 rounded-full border px-2.5 text-sm font-medium transition-colors",
              isSelected
                ? badge
                : "border-transparent text-muted hover:border-line hover:bg-raised hover:text-ink",
            )}
          >
            {isSelected ? (
              <Check aria-hidden className="size-3.5" />
            ) : (
              <Icon aria-hidden className="size-3.5" />
            )}
            {label}
            {isCounted && <span className="text-xs tabular-nums">{counts[status]}</span>}
            {elsewhere > 0 && (
              <span title={elsewhereText} className="inline-flex items-center gap-0.5 text-xs text-warning">
                <TriangleAlert aria-hidden className="size-3" />
                <span aria-hidden>{elsewhere}</span>
                <span className="sr-only">{elsewhereText}</span>
              </span>
            )}
          </button>
        );
      })}
    </div>
  );
}
