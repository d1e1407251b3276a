/*
 * Lists the outbox items under a choice of three filters, either inside a popover or as part of a
 * page. The items come from one hook; the chosen filter narrows the list, while the counts on the
 * buttons are taken from the whole list and so do not change with the choice. Rows get onClose
 * passed through, and an empty result shows a note instead of the list.
 */
import { Inbox } from "lucide-react";
import { useState } from "react";
import { deliveryStatusOf, type OutboxItem } from "@/nostr/outbox/outbox-item";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import { ToggleGroup, ToggleGroupItem } from "@/ui/controls/toggle-group";
import { useKeptFocus } from "@/ui/use-kept-focus";
import { OutboxItemRow } from "./outbox-item-row";
import { useShownOutbox } from "./use-shown-outbox";

/**
 * The filters are not exclusive: an item can be counted under both pending and failed, so the
 * counts need not add up to the total.
 */
const FILTERS = {
  all: () => true,
  // Goes by the flag alone, so an item whose relays have all refused is still listed here while
  // the flag is not set.
  pending: (item: OutboxItem) => !item.broadlySent,
  failed: (item: OutboxItem) => ["failed", "no relay known"].includes(deliveryStatusOf(item)),
};

type Filter = keyof typeof FILTERS;

/**
 * At zero this is false and renders nothing, so a badge appears only when there is something to
 * count.
 */
function FilterCount({ count }: { count: number }) {
  return count > 0 && <Badge variant="destructive">{count}</Badge>;
}

/** What was published from this device, and how each relay answered. */
export function OutboxPanel({
  variant = "popover",
  onClose,
}: {
  /**
   * The popover shows the title and limits the height of the list, which then scrolls; the page
   * has a border instead and grows with the list.
   */
  variant?: "popover" | "page";
  onClose?: () => void;
}) {
  // The toggle group can also report an empty value, which its handler ignores, so one of the
  // filters stays chosen.
  const [filter, setFilter] = useState<Filter>("all");
  const items = useShownOutbox();
  const shown = items.filter(FILTERS[filter]);
  const isPage = variant === "page";
  const frame = useKeptFocus();
  return (
    <section
      aria-labelledby="outbox-title"
      className={mergeClassNames("flex flex-col", isPage && "rounded-lg border border-line bg-surface")}
    >
      <div className="flex flex-wrap items-center gap-x-4 gap-y-2 border-b border-line px-3 py-2">
        <h2 id="outbox-title" className={isPage ? "sr-only" : "grow text-sm font-semibold"}>
          Outbox
        </h2>
        <ToggleGroup
          type="single"
          size="sm"
          value={filter}
          onValueChange={(next: Filter | "") => next && setFilter(next)}
        >
          <ToggleGroupItem value="all">All ({items.length})</ToggleGroupItem>
          <ToggleGroupItem value="pending">
            Pending <FilterCount count={items.filter(FILTERS.pending).length} />
          </ToggleGroupItem>
          <ToggleGroupItem value="failed">
            Failed <FilterCount count={items.filter(FILTERS.failed).length} />
          </ToggleGroupItem>
        </ToggleGroup>
      </div>
      <div {...frame} className="outline-none">
        {shown.length > 0 ? (
          <ul className={mergeClassNames("divide-y divide-line", !isPage && "max-h-110 overflow-y-auto")}>
            {shown.map((item) => (
              <OutboxItemRow key={item.id} item={item} onClose={onClose} />
            ))}
          </ul>
        ) : (
          <p className="flex flex-col items-center gap-2 px-3 py-12 text-sm text-muted">
            <Inbox aria-hidden className="size-6" />
            {filter === "all" ? "No published events yet" : "Nothing here"}
          </p>
        )}
      </div>
    </section>
  );
}
