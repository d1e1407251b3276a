import { ChevronDown, LoaderCircle } from "lucide-react";
import { useState } from "react";
import { setItemStatusAction } from "@/conversation/actions/item-actions";
import type { RepoCoordinate } from "@/events/coordinates";
import type { StatusName } from "@/events/items/status-event";
import type { ItemStatus, ItemSummary } from "@/events/threads/current-item-state";
import { actionRunner } from "@/identity/accounts/action-runner";
import { ItemStatusBadge, ItemStatusIcon, itemStatusStyle } from "@/repo/items/item-status";
import { mergeClassNames } from "@/ui/class-names";
import { badgeVariants } from "@/ui/controls/badge";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "@/ui/controls/dropdown-menu";
import { toast } from "@/ui/feedback/toast-store";
import { useAction } from "@/ui/feedback/use-action";

export interface StatusOption {
  readonly value: StatusName;
  readonly label: string;
}

interface StatusDropdownProps {
  item: Pick<ItemSummary, "event" | "status">;
  variant: "issue" | "pr";
  options: readonly StatusOption[];
  canEdit: boolean;
  repoCoords: readonly RepoCoordinate[];
  className?: string;
}

/** The status of an item, which whoever may can change by pressing it. */
export function ItemStatusDropdown({
  item,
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
