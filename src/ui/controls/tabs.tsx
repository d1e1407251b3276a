/*
 * Styles the tabs of radix-ui. `Tabs` holds which value is active, and the kit marks triggers and
 * panels with `data-state`, from which the classes here take their look.
 */
import { Tabs as Kit } from "radix-ui";
import type { ComponentProps } from "react";
import { mergeClassNames } from "../class-names";

export const Tabs = Kit.Root;

export function TabsList({ className, ...rest }: ComponentProps<typeof Kit.List>) {
  return <Kit.List className={mergeClassNames("flex flex-wrap gap-x-1 border-b", className)} {...rest} />;
}

/**
 * The negative bottom margin lays the trigger's border over that of the list, so the active colour
 * covers the line.
 */
export function TabsTrigger({ className, ...rest }: ComponentProps<typeof Kit.Trigger>) {
  return (
    <Kit.Trigger
      className={mergeClassNames(
        "-mb-px flex min-h-9 items-center gap-1.5 border-b-2 border-transparent px-3 text-sm font-medium whitespace-nowrap text-muted transition-colors duration-100 hover:text-ink focus-visible:-outline-offset-2 disabled:pointer-events-none disabled:opacity-50 data-[state=active]:border-accent data-[state=active]:text-ink max-md:min-h-11 [&>svg]:size-4 [&>svg]:shrink-0",
        className,
      )}
      {...rest}
    />
  );
}

/** With `forceMount` it is built, and works, before it is first shown. */
export function TabsContent({ className, ...rest }: ComponentProps<typeof Kit.Content>) {
  // With `forceMount` the kit leaves an inactive panel in the page, so this class has to hide it.
  return <Kit.Content className={mergeClassNames("data-[state=inactive]:hidden", className)} {...rest} />;
}
