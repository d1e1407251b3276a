/*
 * Radix's collapsible parts under the app's own names, without styles.
 */
import { Collapsible as Kit } from "radix-ui";

export const Collapsible = Kit.Root;
export const CollapsibleTrigger = Kit.Trigger;
export const CollapsibleContent = Kit.Content;
