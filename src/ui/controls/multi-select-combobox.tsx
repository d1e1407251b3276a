/*
 * A button that opens a list in which options are switched on and off while it stays open. The
 * caller holds the selection: a press on a row or on the clear button passes a new array to
 * onChange, and the trigger and the rows are drawn from what comes back. There is no search field,
 * so the focus goes to the menu itself, where cmdk handles the arrow keys and Enter. Refs steer
 * the focus when the list opens, is left by Tab or closes.
 */
import { Check, ChevronDown, X } from "lucide-react";
import { type ReactNode, useId, useRef, useState } from "react";
import { mergeClassNames } from "../class-names";
import { Badge } from "./badge";
import { buttonVariants } from "./button";
import { CommandMenu, CommandMenuEmpty, CommandMenuItem, CommandMenuList } from "./command-menu";
import { Popover, PopoverContent, PopoverTrigger } from "./popover";

/**
 * The value is the identity of an option: it is the React key, what cmdk knows the row by and what
 * the selection holds, so it has to be unique in the list.
 */
type SelectOption = { value: string; label: string };

/** Any number of choices from a list. */
export function MultiSelectCombobox({
  options,
  selected,
  onChange,
  placeholder = "Select...",
  className,
  icon,
  maxShown = 2,
}: {
  options: readonly SelectOption[];
  selected: readonly string[];
  onChange: (values: string[]) => void;
  placeholder?: string;
  className?: string;
  icon?: ReactNode;
  /**
   * Above this number the badges give way to a count: with 2, two choices show as badges and three
   * as "3 selected".
   */
  maxShown?: number;
}) {
  const [open, setOpen] = useState(false);
  // Ties the trigger to the list, in place of the panel's id that Radix would set. PopoverContent
  // can't find the trigger by that id then, so the panel gets an aria-label of its own.
  const listId = useId();
  const menu = useRef<HTMLDivElement>(null);
  const trigger = useRef<HTMLButtonElement>(null);
  // Tells the closing handler that Tab closed the list. It is a ref because nothing drawn depends
  // on it.
  const isLeft = useRef(false);
  // A selected value that isn't among the options is shown as it is.
  const labelOf = (value: string) => options.find((option) => option.value === value)?.label ?? value;
  // A new choice goes to the end, which keeps the order of choosing: "bug" after ["help"] gives
  // ["help", "bug"].
  const toggle = (value: string) =>
    onChange(selected.includes(value) ? selected.filter((kept) => kept !== value) : [...selected, value]);

  // Once something is chosen, the trigger keeps 14 spacing units free on the right: the clear
  // button starts 8 from the edge and is 6 wide, and the chevron moves to 3 from the edge, outside
  // of it.
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <div className={mergeClassNames("relative inline-flex", className)}>
        <PopoverTrigger
          ref={trigger}
          role="combobox"
          aria-expanded={open}
          aria-controls={listId}
          aria-label={
            selected.length > 0 ? `${placeholder}: ${selected.map(labelOf).join(", ")}` : placeholder
          }
          className={buttonVariants({
            variant: "outline",
            className: mergeClassNames("flex-1 justify-start", selected.length > 0 && "pr-14"),
          })}
        >
          {icon}
          {selected.length === 0 && <span className="text-muted">{placeholder}</span>}
          {selected.length > 0 &&
            selected.length <= maxShown &&
            selected.map((value) => (
              <Badge key={value} variant="secondary" className="max-w-32 bg-pressed text-ink">
                <span className="truncate">{labelOf(value)}</span>
              </Badge>
            ))}
          {selected.length > maxShown && `${selected.length} selected`}
          <ChevronDown
            className={mergeClassNames("ml-auto opacity-50", selected.length > 0 && "absolute right-3")}
            aria-hidden
          />
        </PopoverTrigger>
        {/* Beside the trigger, not in it: a button must not hold another one. */}
        {selected.length > 0 && (
          <button
            type="button"
            aria-label="Clear selection"
            onClick={() => onChange([])}
            className="absolute inset-y-0 right-8 inline-flex w-6 items-center justify-center text-muted hover:text-ink"
          >
            <X className="size-3.5" aria-hidden />
          </button>
        )}
      </div>
      <PopoverContent
        aria-label={placeholder}
        align="start"
        className="w-auto max-w-80 min-w-48 p-0"
        onOpenAutoFocus={(event) => {
          // Radix would pick the target itself, but the keys work while the focus is in the menu.
          event.preventDefault();
          menu.current?.focus();
        }}
        onKeyDown={({ key }) => {
          if (key !== "Tab") return;
          // The list stands at the end of the page: the browser goes on from the button that it belongs to.
          trigger.current?.focus();
          // Set before the closing, whose handler reads it. Tab isn't prevented, so the browser
          // then goes on from the trigger, or back from it with Shift.
          isLeft.current = true;
          setOpen(false);
        }}
        onCloseAutoFocus={(event) => {
          // Radix would give the focus back to the trigger and so undo the step that Tab made.
          if (isLeft.current) event.preventDefault();
          // Without the reset, a later closing by Escape wouldn't return the focus either.
          isLeft.current = false;
        }}
      >
        <CommandMenu ref={menu} label={placeholder} className="outline-none">
          <CommandMenuList id={listId} className="p-1">
            <CommandMenuEmpty>No options found.</CommandMenuEmpty>
            {options.map(({ value, label }) => {
              const checked = selected.includes(value);
              return (
                <CommandMenuItem key={value} value={value} onSelect={() => toggle(value)}>
                  <span
                    className={mergeClassNames(
                      "flex size-4 shrink-0 items-center justify-center rounded-sm border border-line-strong",
                      checked && "border-accent-fill bg-accent-fill text-on-accent",
                    )}
                  >
                    {checked && <Check className="size-3.5 stroke-3" aria-hidden />}
                  </span>
                  <span className="min-w-0">{label}</span>
                  <span className="sr-only">{checked ? "selected" : "not selected"}</span>
                </CommandMenuItem>
              );
            })}
          </CommandMenuList>
        </CommandMenu>
      </PopoverContent>
    </Popover>
  );
}
