/*
 * Draws two segments in one bordered box: the left one performs an action, the right one shows how
 * many people did it and opens a list of them. `SocialButton` keeps no state of its own; whether
 * it is pressed, busy or how many people there are comes from the caller. From `useRepoItems` it
 * takes only how far the reading has come, which decides whether a zero may be shown.
 * `PressButton` handles the action and its refusal, and `People` draws the list inside the
 * popover.
 */
import type { LucideIcon } from "lucide-react";
import { type ReactNode, useEffect, useRef } from "react";
import { UserLink } from "@/identity/people/user-link";
import { formatCompactNumber } from "@/lib/number-text";
import { useRepoItems } from "@/repo/items/repo-items-context";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { Popover, PopoverContent, PopoverTrigger } from "@/ui/controls/popover";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/ui/controls/tooltip";

interface Person {
  readonly pubkey: string;
  /** Shown at the end of the row. */
  readonly note?: string;
}

interface SocialButtonProps {
  icon: LucideIcon;
  label: string;
  /** What a press does. */
  title: string;
  /** Whether the visitor has done it already. */
  pressed?: boolean;
  busy?: boolean;
  disabled?: boolean;
  /** Disables the button and is told by it. */
  disabledReason?: string | undefined;
  onPress: () => void;
  /**
   * Decides by itself between a plain number and a popover and is never compared with `people`, so
   * the caller has to keep the two in step.
   */
  count: number;
  /** The heading over the people, and the name of the button that shows them. */
  peopleTitle: string;
  /** How many they are, in words. */
  summary: ReactNode;
  people: readonly Person[];
  /**
   * The pubkey of the person to mark and scroll to; one that isn't among `people` marks nobody.
   */
  highlighted?: string | undefined;
  /**
   * Has no effect while `count` is 0, because there is no popover then. If it is already true, the
   * list opens as soon as the first person is counted.
   */
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
}

/**
 * The segments touch inside one border, so each gives up its own border and corners, and only the
 * outer ends are rounded.
 */
const SEGMENT = "rounded-none border-0 first:rounded-l-md last:rounded-r-md";

/** What people can do for a repository, and beside it who did. Its width stays while counts arrive. */
export function SocialButton(props: SocialButtonProps) {
  const { count, peopleTitle, summary } = props;
  const { reading } = useRepoItems(); // the same relays tell both
  const number = formatCompactNumber(count);
  // React prints the number 0 but nothing for `false`, so a zero stays blank while `reading` is
  // `loading` or `unread`, and doesn't claim that nobody did it. The blank has the same minimum
  // width as the button that may replace it.
  return (
    <div className="inline-flex divide-x rounded-md border bg-surface">
      <PressButton {...props} />
      {count === 0 ? (
        <span className="inline-flex min-w-8 items-center justify-center px-1.5 text-xs text-muted">
          {reading !== "loading" && reading !== "unread" && 0}
        </span>
      ) : (
        <Popover open={props.open} onOpenChange={props.onOpenChange}>
          <PopoverTrigger asChild>
            <Button
              variant="ghost"
              size="sm"
              className={mergeClassNames(SEGMENT, "min-w-8 px-1.5 tabular-nums")}
              aria-label={`${peopleTitle}: ${number}`}
            >
              {number}
            </Button>
          </PopoverTrigger>
          <PopoverContent align="end" aria-label={peopleTitle} className="w-64 p-0">
            <div className="border-b px-3 py-2">
              <h2 className="text-sm font-medium">{peopleTitle}</h2>
              <p className="text-xs text-muted">{summary}</p>
            </div>
            <People people={props.people} highlighted={props.highlighted} />
          </PopoverContent>
        </Popover>
      )}
    </div>
  );
}

function PressButton(props: SocialButtonProps) {
  const { icon: Icon, label, title, pressed, busy, disabled, disabledReason, onPress } = props;
  // Only `undefined` means that the button doesn't refuse.
  const isRefused = disabledReason !== undefined;
  // A refusal is expressed by `aria-disabled` and a missing `onClick`, because a natively disabled
  // button takes no focus and couldn't tell its reason. `disabled` is still passed on if the
  // caller sets it as well. The `title` is dropped so that the browser's own hint doesn't compete
  // with the tooltip.
  const button = (
    <Button
      variant="ghost"
      size="sm"
      // A refusing button can still be pointed at and focused, to tell why.
      className={mergeClassNames(
        SEGMENT,
        isRefused && "cursor-not-allowed aria-disabled:pointer-events-auto",
      )}
      title={isRefused ? undefined : title}
      aria-label={label}
      aria-pressed={pressed}
      aria-disabled={isRefused || undefined}
      busy={busy}
      disabled={disabled}
      onClick={isRefused ? undefined : onPress}
    >
      <Icon className={mergeClassNames(pressed && "fill-current text-accent")} aria-hidden />
      <span className="max-sm:hidden">{label}</span>
    </Button>
  );
  // The tooltip changes the element at the root, so React mounts the button anew when a refusal
  // begins or ends.
  if (!isRefused) return button;
  return (
    <Tooltip delayDuration={150}>
      <TooltipTrigger asChild>{button}</TooltipTrigger>
      <TooltipContent>{disabledReason}</TooltipContent>
    </Tooltip>
  );
}

/**
 * The pubkey is the React key of a row, so `people` must not hold the same one twice.
 */
function People({ people, highlighted }: { people: readonly Person[]; highlighted: string | undefined }) {
  const marked = useRef<HTMLLIElement>(null);
  // Runs once, when the list is mounted: a highlighted person who joins `people` later is marked
  // but not scrolled to. With `nearest`, a row already in view doesn't move the list.
  useEffect(() => marked.current?.scrollIntoView({ block: "nearest" }), []);
  return (
    <ul className="max-h-72 overflow-y-auto overscroll-contain p-1">
      {people.map(({ pubkey, note }) => (
        <li
          key={pubkey}
          ref={pubkey === highlighted ? marked : undefined}
          aria-current={pubkey === highlighted || undefined}
          className="flex min-h-8 items-center justify-between gap-2 rounded-sm px-2 text-sm aria-[current]:bg-accent-soft max-md:min-h-11"
        >
          <UserLink pubkey={pubkey} />
          {note && <span className="text-xs text-muted tabular-nums">{note}</span>}
        </li>
      ))}
    </ul>
  );
}
