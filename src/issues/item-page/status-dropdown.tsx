import { ChevronDown, CircleDashed, LoaderCircle } from "lucide-react";
import { useState } from "react";
import { setItemStatusAction } from "@/conversation/actions/item-actions";
import type { RepoCoordinate } from "@/events/coordinates";
import type { StatusName } from "@/events/items/status-event";
import type { ItemStatus, ItemSummary } from "@/events/threads/current-item-state";
import { actionRunner } from "@/identity/accounts/action-runner";
import { isItemRead } from "@/nostr/loaders/unread-items";
import type { Reading } from "@/nostr/subscriptions/relay-progress";
import { ItemStatusBadge, ItemStatusIcon, itemStatusStyle } from "@/repo/items/item-status";
import { useRepoItems } from "@/repo/items/repo-items-context";
import { mergeClassNames } from "@/ui/class-names";
import { Badge, badgeVariants } from "@/ui/controls/badge";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "@/ui/controls/dropdown-menu";
import { Skeleton } from "@/ui/controls/skeleton";
import { toast } from "@/ui/feedback/toast-store";
import { useAction } from "@/ui/feedback/use-action";
import { isUntold } from "./use-discussion-reading";

export interface StatusOption {
  readonly value: StatusName;
  readonly label: string;
}

interface StatusDropdownProps {
  item: Pick<ItemSummary, "event" | "status">;
  /** How far the relays were read that know what became of it. */
  reading: Reading;
  variant: "issue" | "pr";
  options: readonly StatusOption[];
  canEdit: boolean;
  repoCoords: readonly RepoCoordinate[];
  className?: string;
}

/** The status of an item, which whoever may can change by pressing it. */
export function ItemStatusDropdown({
  item,
  reading,
  variant,
  options,
  canEdit,
  repoCoords,
  className,
}: StatusDropdownProps) {
  const { status } = item;
  const { busy, run } = useAction(async (chosen: StatusName) => {
    await actionRunner.run(setItemStatusAction, item.event, repoCoords, chosen);
    toast({ title: "Status updated", description: `Status changed to "${chosen}".` });
  });
  // Changed by somebody else, it closes: nobody shall press a choice that has just moved to another place.
  const [openFor, setOpenFor] = useState<ItemStatus>();
  const choices = options.filter(({ value }) => value !== status);
  // Whoever comes from a list has seen there how it stands.
  const isListed = !isUntold(useRepoItems().reading) && isItemRead(item.event.id);
  // An item is open as long as nobody has said anything else.
  if (status === "open" && isUntold(reading) && !isListed)
    return reading === "loading" ? (
      <Skeleton
        role="status"
        aria-label="Reading the status"
        className={mergeClassNames("h-5 w-16 rounded-full", className)}
      />
    ) : (
      <Badge
        variant="outline"
        title="None of the repository's relays answered"
        className={mergeClassNames("text-muted", className)}
      >
        <CircleDashed aria-hidden />
        Status unknown
      </Badge>
    );
  if (!canEdit || status === "deleted" || choices.length === 0)
    return <ItemStatusBadge status={status} variant={variant} className={className} />;

  function choose(chosen: StatusName) {
    setOpenFor(undefined); // the menu, which is closed while busy, doesn't say so any more
    void run("Failed to update status", chosen);
  }
  const { icon: Icon, label, badge } = itemStatusStyle(status, variant);
  return (
    <DropdownMenu
      open={openFor === status && !busy}
      onOpenChange={(isOpen) => setOpenFor(isOpen ? status : undefined)}
    >
      <DropdownMenuTrigger
        aria-disabled={busy || undefined} // not disabled, or it would lose the focus
        aria-label={`Status: ${label}. Change it`}
        className={mergeClassNames(
          badgeVariants({ variant: "outline" }),
          "touch-target shrink-0 transition-opacity hover:border-current aria-disabled:opacity-60",
          badge,
          className,
        )}
      >
        {busy ? <LoaderCircle className="animate-spin" aria-hidden /> : <Icon aria-hidden />}
        {label}
        <ChevronDown aria-hidden />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start">
        {choices.map(({ value, label: name }) => (
          <DropdownMenuItem key={value} onSelect={() => choose(value)}>
            <ItemStatusIcon status={value} variant={variant} className="size-4" />
            {name}
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
