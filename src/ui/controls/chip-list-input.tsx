/*
 * Edits a list of texts that the caller holds: onChange gets a new array, and the component itself
 * keeps just the draft in the field. Enter, a comma, the Add button and leaving the group end in
 * the same step, which trims the draft, passes over blanks and duplicates, and empties the field.
 * Suggestions come from a datalist, so picking one fills the draft and still has to be added.
 * Removing a chip leaves the draft as it is.
 */
import { Plus, X } from "lucide-react";
import { type KeyboardEvent, useId, useRef, useState } from "react";
import { mergeClassNames } from "../class-names";
import { belongsToInputMethod } from "../input-method";
import { Badge } from "./badge";
import { Button } from "./button";
import { Input } from "./input";
import { Label } from "./label";

/** A list of short texts, typed or picked one after another. */
export function ChipListInput({
  label,
  values,
  onChange,
  suggestions = [],
  placeholder,
  disabled = false,
  autoFocus = false,
  recommendation,
  required = false,
  problem,
}: {
  label: string;
  values: readonly string[];
  onChange: (values: string[]) => void;
  suggestions?: readonly string[];
  placeholder?: string;
  disabled?: boolean;
  autoFocus?: boolean;
  /** What to put in, for a list that people should not leave empty. */
  recommendation?: string;
  required?: boolean;
  problem?: string | undefined;
}) {
  const id = useId();
  const [draft, setDraft] = useState("");
  const field = useRef<HTMLInputElement>(null);
  // A problem takes the place of the recommendation's text. The frame and the badge stay, as they
  // depend on the recommendation alone.
  const note = problem ?? recommendation;

  const add = () => {
    const value = draft.trim();
    // With "linux" in the list, a draft of " linux " is trimmed, found there and dropped without a
    // call of onChange. Case counts, so "Linux" would be added. The chips use the value as their
    // key, which has to be unique.
    if (value !== "" && !values.includes(value)) onChange([...values, value]);
    // Cleared even if nothing was added, so a duplicate doesn't stay in the field.
    setDraft("");
  };
  const addOnKey = (event: KeyboardEvent) => {
    // Enter and comma that belong to an input method are left to it, so that a half-composed text
    // isn't added.
    if ((event.key !== "Enter" && event.key !== ",") || belongsToInputMethod(event.nativeEvent)) return;
    // Keeps Enter from submitting a form around the field, and the comma from landing in the next
    // draft.
    event.preventDefault();
    add();
  };

  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would name the whole group like its only field
    <div
      role="group"
      aria-labelledby={`${id}-label`}
      onBlur={(event) => {
        // Moving between the field, the chips and Add isn't leaving, so the draft survives it.
        // Where the focus goes to nothing, relatedTarget is null, which counts as leaving.
        if (!event.currentTarget.contains(event.relatedTarget)) add();
      }}
      className={mergeClassNames(
        "space-y-1.5",
        recommendation && "rounded-md border border-accent/40 bg-accent-soft/40 p-3",
      )}
    >
      <div className="flex items-center gap-2">
        <Label id={`${id}-label`} htmlFor={id}>
          {label}
          {required && <span className="text-danger"> *</span>}
        </Label>
        {recommendation && <Badge>Recommended</Badge>}
      </div>
      {values.length > 0 && (
        <ul className="flex flex-wrap gap-1.5">
          {values.map((value) => (
            <li key={value} className="flex max-w-full items-center rounded-md border bg-raised text-sm">
              <span className="min-w-0 py-0.5 pl-2">{value}</span>
              <button
                type="button"
                aria-label={`Remove ${value}`}
                disabled={disabled}
                onClick={() => {
                  onChange(values.filter((kept) => kept !== value));
                  // The pressed button goes away with its chip, and the focus would be lost with
                  // it.
                  field.current?.focus();
                }}
                className="touch-target p-1 text-muted hover:text-danger disabled:opacity-50"
              >
                <X className="size-3.5" aria-hidden />
              </button>
            </li>
          ))}
        </ul>
      )}
      <div className="flex gap-2">
        <Input
          ref={field}
          id={id}
          list={`${id}-suggestions`}
          value={draft}
          placeholder={placeholder}
          disabled={disabled}
          autoFocus={autoFocus}
          aria-required={required}
          aria-invalid={problem !== undefined}
          aria-describedby={note && `${id}-note`}
          onChange={(event) => setDraft(event.target.value)}
          onKeyDown={addOnKey}
        />
        <Button
          variant="outline"
          size="icon"
          aria-label="Add"
          disabled={disabled || draft.trim() === ""}
          onClick={add}
        >
          <Plus aria-hidden />
        </Button>
      </div>
      <datalist id={`${id}-suggestions`}>
        {suggestions.map((suggestion) => (
          <option key={suggestion} value={suggestion} />
        ))}
      </datalist>
      {note && (
        <p
          id={`${id}-note`}
          className={mergeClassNames("text-xs text-muted", problem !== undefined && "text-danger")}
        >
          {note}
        </p>
      )}
    </div>
  );
}
