import {
  Fragment,
  type ReactNode,
  type RefObject,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
} from "react";
import { mergeClassNames } from "./class-names";
import { Popover, PopoverAnchor, PopoverContent } from "./controls/popover";
import { belongsToInputMethod } from "./input-method";

/** A line of text on the screen, in pixels of the window. */
export interface TextPlace {
  top: number;
  left: number;
  height: number;
}

interface Suggestion {
  key: string;
  shown: ReactNode;
  choose: () => void;
}

interface SuggestionGroup {
  suggestions: readonly Suggestion[];
  /** What stands above them, and how screen readers call them. */
  heading?: { text: string; name: string };
}

/** What every list of suggestions is told by the text field that it belongs to. */
export interface SuggestionField {
  /** What was typed; the first suggestion is active again whenever it changes. */
  query: string;
  place: TextPlace;
  /** It keeps the focus, and its keys work the list. */
  field: RefObject<HTMLElement | null>;
  listId: string;
  onClose: () => void;
  /** For the field's `aria-activedescendant`. */
  onActiveChange: (optionId: string | undefined) => void;
}

/** Nobody who presses a key has read what came less than this before. */
const READ_AFTER_MS = 300;

/** Suggestions for what is being typed, at the place where it stands. */
export function SuggestionPopover({
  query,
  place: { top, left, height },
  field,
  listId,
  onClose,
  onActiveChange,
  label,
  groups,
  emptyText,
  className,
}: SuggestionField & {
  label: string;
  groups: readonly SuggestionGroup[];
  /** Without it nothing shows when there are no suggestions. */
  emptyText?: string;
  className: string;
}) {
  const suggestions = groups.flatMap((group) => group.suggestions);
  const [chosen, setChosen] = useState({ query, key: "" });
  const chosenIndex = chosen.query === query ? suggestions.findIndex(({ key }) => key === chosen.key) : -1;
  const index = Math.max(chosenIndex, 0);
  const active = suggestions[index];
  const activeId = active && `${listId}-${active.key}`;
  const first = useRef({ query, key: suggestions[0]?.key, replacedAt: 0 });
  useEffect(() => {
    const { current } = first;
    const key = suggestions[0]?.key;
    if (current.key === key && current.query === query) return;
    const isReplaced = current.query === query && current.key !== undefined;
    first.current = { query, key, replacedAt: isReplaced ? performance.now() : 0 };
  });

  const reportActive = useEffectEvent(onActiveChange);
  useEffect(() => {
    reportActive(activeId);
    if (activeId) document.getElementById(activeId)?.scrollIntoView({ block: "nearest" });
    return () => reportActive(undefined);
  }, [activeId]);

  const onKey = useEffectEvent((event: KeyboardEvent) => {
    const isPlain = !(event.ctrlKey || event.metaKey || event.altKey || event.shiftKey);
    if (!active || !isPlain || belongsToInputMethod(event)) return;
    const { length } = suggestions;
    const choose = (next: number) => setChosen({ query, key: suggestions[next % length]?.key ?? "" });
    const isUnread = chosenIndex < 0 && performance.now() - first.current.replacedAt < READ_AFTER_MS;
    if (event.key === "ArrowDown") choose(index + 1);
    else if (event.key === "ArrowUp") choose(index - 1 + length);
    else if (event.key !== "Enter" && event.key !== "Tab") return;
    else if (!isUnread) active.choose();
    // Neither the field nor what it stands in may act on the key as well.
    event.preventDefault();
    event.stopPropagation();
  });
  useEffect(() => {
    const target = field.current;
    const listener = (event: KeyboardEvent) => onKey(event);
    target?.addEventListener("keydown", listener);
    return () => target?.removeEventListener("keydown", listener);
  }, [field]);

  const list = useRef<HTMLDivElement>(null);
  const onMove = useEffectEvent(({ target }: Event) => {
    if (!(target instanceof Node && list.current?.contains(target))) onClose();
  });
  useEffect(() => {
    const listener = (event: Event) => onMove(event);
    window.addEventListener("scroll", listener, true);
    window.addEventListener("resize", listener);
    return () => {
      window.removeEventListener("scroll", listener, true);
      window.removeEventListener("resize", listener);
    };
  }, []);

  const anchor = useMemo(
    () => ({ current: { getBoundingClientRect: () => new DOMRect(left, top, 0, height) } }),
    [left, top, height],
  );
  if (!active && !emptyText) return null;
  return (
    <Popover open onOpenChange={(open) => !open && onClose()}>
      <PopoverAnchor virtualRef={anchor} />
      <PopoverContent
        align="start"
        aria-label={label}
        onOpenAutoFocus={(event) => event.preventDefault()}
        onCloseAutoFocus={(event) => event.preventDefault()}
        onInteractOutside={(event) => {
          if (event.target instanceof Node && field.current?.contains(event.target)) event.preventDefault();
        }}
        // The field keeps the focus, whatever is pressed in the list.
        onMouseDown={(event) => event.preventDefault()}
        className={mergeClassNames("max-w-[calc(100vw-16px)] overflow-hidden p-0", className)}
      >
        <div
          ref={list}
          className="max-h-[min(20rem,calc(var(--radix-popover-content-available-height)-2px))] overflow-y-auto overscroll-contain p-1"
        >
          {active ? (
            <div id={listId} role="listbox" aria-label={label}>
              {groups.map((group) => (
                <Group key={group.heading?.name ?? label} heading={group.heading}>
                  {group.suggestions.map((suggestion) => (
                    <Row
                      key={suggestion.key}
                      id={`${listId}-${suggestion.key}`}
                      isActive={suggestion === active}
                      suggestion={suggestion}
                    />
                  ))}
                </Group>
              ))}
            </div>
          ) : (
            <p role="status" className="px-2 py-1.5 text-sm text-muted">
              {emptyText}
            </p>
          )}
        </div>
      </PopoverContent>
    </Popover>
  );
}

function Group({ heading, children }: { heading: SuggestionGroup["heading"]; children: ReactNode[] }) {
  if (!heading) return <Fragment>{children}</Fragment>;
  if (children.length === 0) return null;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a list box may hold groups, but no sets of fields
    <div role="group" aria-label={heading.name}>
      <p aria-hidden className="px-2 pt-1.5 pb-1 text-xs font-medium text-muted">
        {heading.text}
      </p>
      {children}
    </div>
  );
}

function Row({
  id,
  isActive,
  suggestion: { shown, choose },
}: {
  id: string;
  isActive: boolean;
  suggestion: Suggestion;
}) {
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the text field hears the keys
    <div
      id={id}
      role="option"
      tabIndex={-1}
      aria-selected={isActive}
      onClick={choose}
      className="flex cursor-pointer items-center gap-2 rounded-sm px-2 py-1.5 text-sm hover:bg-raised aria-selected:bg-accent-soft max-md:min-h-11"
    >
      {shown}
    </div>
  );
}
