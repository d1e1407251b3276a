/*
 * Styled parts for a list that is searched and walked by keyboard. cmdk holds the state they
 * share: text typed into the input filters the items, and the arrow keys move the highlight, so
 * the parts have to stand inside a CommandMenu.
 */
import { Command as Kit } from "cmdk";
import { Search } from "lucide-react";
import type { ComponentProps } from "react";
import { mergeClassNames } from "../class-names";

export function CommandMenu({ className, ...rest }: ComponentProps<typeof Kit>) {
  return <Kit className={mergeClassNames("flex size-full flex-col overflow-hidden", className)} {...rest} />;
}

/**
 * className goes to the input, not to the row around it that holds the icon and the line below.
 */
export function CommandMenuInput({ className, ...rest }: ComponentProps<typeof Kit.Input>) {
  return (
    <div className="flex items-center gap-2 border-b px-3">
      <Search className="size-4 shrink-0 text-muted" aria-hidden />
      <Kit.Input
        className={mergeClassNames(
          "h-9 w-full min-w-0 bg-transparent text-sm outline-none placeholder:text-muted disabled:cursor-not-allowed disabled:opacity-50 max-md:h-11 max-md:text-lg",
          className,
        )}
        {...rest}
      />
    </div>
  );
}

export function CommandMenuList({ className, ...rest }: ComponentProps<typeof Kit.List>) {
  return (
    <Kit.List
      className={mergeClassNames("max-h-[300px] overflow-y-auto overscroll-contain", className)}
      {...rest}
    />
  );
}

/**
 * cmdk shows this when no item matches the search.
 */
export function CommandMenuEmpty({ className, ...rest }: ComponentProps<typeof Kit.Empty>) {
  return (
    <Kit.Empty className={mergeClassNames("py-6 text-center text-sm text-muted", className)} {...rest} />
  );
}

/**
 * cmdk draws the heading itself, so its look is set from the group, by way of the attribute that
 * the heading carries.
 */
export function CommandMenuGroup({ className, ...rest }: ComponentProps<typeof Kit.Group>) {
  return (
    <Kit.Group
      className={mergeClassNames(
        "p-1 [&_[cmdk-group-heading]]:px-2 [&_[cmdk-group-heading]]:pt-1.5 [&_[cmdk-group-heading]]:pb-1 [&_[cmdk-group-heading]]:text-xs [&_[cmdk-group-heading]]:font-medium [&_[cmdk-group-heading]]:text-muted",
        className,
      )}
      {...rest}
    />
  );
}

/**
 * data-selected marks the highlighted row, not a choice that was made. A mark for chosen rows has
 * to be drawn inside the item, as MultiSelectCombobox does.
 */
export function CommandMenuItem({ className, ...rest }: ComponentProps<typeof Kit.Item>) {
  return (
    <Kit.Item
      className={mergeClassNames(
        "relative flex min-h-8 cursor-default items-center gap-2 rounded-sm px-2 py-1 text-sm outline-none select-none data-[disabled=true]:pointer-events-none data-[disabled=true]:opacity-50 data-[selected=true]:bg-accent-soft max-md:min-h-11 max-md:text-base [&>svg]:size-4 [&>svg]:shrink-0",
        className,
      )}
      {...rest}
    />
  );
}
