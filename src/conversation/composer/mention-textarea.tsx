/*
 * Wraps a controlled textarea and opens a suggestion list at the caret while a mention is being
 * written. `lookAtCaret` decides about the list: it runs after each change of `value`, on clicks
 * and on keys that move the caret sideways. It stores the trigger with its place on the screen,
 * and `MentionAutocomplete` works from both. A chosen suggestion is typed into the field, so it
 * comes back through `onChange` like any other input.
 */
import {
  type ComponentProps,
  type RefObject,
  startTransition,
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useState,
} from "react";
import { Textarea } from "@/ui/controls/textarea";
import type { TextPlace } from "@/ui/suggestion-popover";
import { createCaretMirror } from "../mentions/caret-position";
import { MentionAutocomplete } from "../mentions/mention-autocomplete";
import { findMentionTrigger, type MentionTrigger } from "../mentions/mention-trigger";
import { typeInto } from "./text-edits";

/** A text field that offers people after "@", and labels, issues and pull requests after "#". */
export function MentionTextarea({
  field,
  value,
  priorityPubkeys,
  autoFocus = false,
  ...rest
}: Omit<ComponentProps<"textarea">, "ref" | "onClick" | "onKeyUp"> & {
  field: RefObject<HTMLTextAreaElement | null>;
  value: string;
  priorityPubkeys: readonly string[] | undefined;
}) {
  const listId = useId();
  const [mention, setMention] = useState<{ trigger: MentionTrigger; place: TextPlace }>();
  // The highlighted suggestion, reported by the list. While there is none, the field points to
  // neither list nor option.
  const [activeId, setActiveId] = useState<string>();

  function lookAtCaret() {
    const { current } = field;
    const isWriting = current !== null && document.activeElement === current && !current.readOnly;
    // A field that is read-only or without focus yields no trigger, which also closes an open
    // list.
    const trigger = isWriting ? findMentionTrigger(current.value, current.selectionStart) : undefined;
    const next = trigger && current ? { trigger, place: placeOf(current, trigger.start) } : undefined;
    // Only opening is deferred. Moving or closing an open list happens at once.
    if (mention || !next) setMention(next);
    // Opening the list takes a while, for which the typed sign must not wait.
    else startTransition(() => setMention(next));
  }
  // A layout effect runs when the field already holds the new value but before it is painted, so
  // text and caret match when they are read.
  const onText = useEffectEvent(lookAtCaret);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whatever changes the text may begin or end a mention
  useLayoutEffect(() => onText(), [value]);

  const begin = useEffectEvent(() => {
    if (!autoFocus) return;
    field.current?.focus();
    field.current?.setSelectionRange(value.length, value.length);
  });
  // Runs on mount only, so later changes of the text don't pull the caret to its end.
  useEffect(() => begin(), []);

  return (
    <>
      <Textarea
        {...rest}
        ref={field}
        value={value}
        onClick={lookAtCaret}
        onKeyUp={({ key }) => {
          if (["ArrowLeft", "ArrowRight", "Home", "End"].includes(key)) lookAtCaret();
        }}
        aria-autocomplete="list"
        aria-haspopup="listbox"
        aria-controls={activeId && listId}
        aria-activedescendant={activeId}
      />
      {mention && (
        <MentionAutocomplete
          trigger={mention.trigger}
          place={mention.place}
          field={field}
          listId={listId}
          priorityPubkeys={priorityPubkeys}
          onInsertMention={(text) => field.current && typeInto(field.current, text)}
          onClose={() => setMention(undefined)}
          onActiveChange={setActiveId}
        />
      )}
    </>
  );
}

/**
 * In pixels, for when the computed line height is the word "normal", which parses to NaN; "24px"
 * gives 24.
 */
const USUAL_LINE_HEIGHT = 20;

/**
 * The mirror gives the character's offset within the field; adding the field's box makes it a
 * place in the viewport.
 */
function placeOf(field: HTMLTextAreaElement, index: number): TextPlace {
  const box = field.getBoundingClientRect();
  const character = createCaretMirror(field, index);
  const lineHeight = Number.parseFloat(getComputedStyle(field).lineHeight);
  return {
    top: box.top + character.top,
    left: box.left + character.left,
    height: Number.isNaN(lineHeight) ? USUAL_LINE_HEIGHT : lineHeight,
  };
}
