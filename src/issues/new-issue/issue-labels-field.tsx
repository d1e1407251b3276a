/*
 * A field for the labels of an issue, with those that come from hashtags in its description. The
 * caller owns both lists: labels change through onChange, while hashtags are locked here. Enter, a
 * comma, the button, leaving the field and the parent's handle all lead to the same add, which
 * checks, normalizes and skips duplicates. The note below shows either why a text can't be a label
 * or, for a few seconds, why a hashtag can't be removed.
 */
import { Lock, Plus, X } from "lucide-react";
import { type KeyboardEvent, type Ref, useEffect, useId, useImperativeHandle, useRef, useState } from "react";
import { normalizeHashtag } from "@/events/discussion/content-tags";
import { isSingleWordLabel } from "@/events/items/label-words";
import { Button } from "@/ui/controls/button";
import { Input } from "@/ui/controls/input";
import { Label } from "@/ui/controls/label";
import { belongsToInputMethod } from "@/ui/input-method";
import { LabelBadge } from "@/ui/label-badge";

/**
 * Lets a parent take in text that was typed but not yet added, and learn whether it may go on.
 */
export interface IssueLabelsHandle {
  /** Adds what stands in the field. If that can't be a label, people are told why, and it returns false. */
  addTyped: () => boolean;
}

interface IssueLabelsFieldProps {
  ref: Ref<IssueLabelsHandle>;
  /** Those that stand as hashtags in the description. */
  hashtags: readonly string[];
  /**
   * May hold a label that is also a hashtag; it is then drawn once, as the locked one.
   */
  labels: readonly string[];
  onChange: (labels: string[]) => void;
  disabled: boolean;
}

const NOTE_SHOWN_MS = 3500;

export function IssueLabelsField({ ref, hashtags, labels, onChange, disabled }: IssueLabelsFieldProps) {
  const id = useId();
  const [text, setText] = useState("");
  const [isInvalid, setInvalid] = useState(false);
  // A time instead of a flag: another click on a lock gives another value, so the effect starts
  // its timer anew and the note stays for the full time after the last click.
  const [notedAt, setNotedAt] = useState<number>();
  const input = useRef<HTMLInputElement>(null);
  useEffect(() => {
    if (notedAt === undefined) return;
    const timer = setTimeout(() => setNotedAt(undefined), NOTE_SHOWN_MS);
    // Stops the old timer, which would otherwise hide a newer note too early.
    return () => clearTimeout(timer);
  }, [notedAt]);

  // Returns false only for text that can't be a label. Leaving the field calls this for valid text
  // only, so an invalid one stays there without an error until somebody tries to add it.
  const add = () => {
    const typed = text.trim();
    // An empty field is no error, so that addTyped doesn't hold up a parent when nothing was
    // typed.
    if (typed !== "" && !isSingleWordLabel(typed)) {
      setInvalid(true);
      input.current?.focus();
      return false;
    }
    // Duplicates are sought after normalizing, so that two spellings of one label don't both get
    // in. A duplicate still counts as success and empties the field.
    const label = normalizeHashtag(typed);
    if (label !== "" && !labels.includes(label) && !hashtags.includes(label)) onChange([...labels, label]);
    setText("");
    return true;
  };
  // Without a dependency list the handle is renewed with each render. An empty list would keep the
  // first add, which knows only the empty text and the first labels.
  useImperativeHandle(ref, () => ({ addTyped: add }));
  const addOnKey = (event: KeyboardEvent) => {
    // Keys that belong to an input method are left to it, as Enter may just confirm a composed
    // word there.
    if ((event.key !== "Enter" && event.key !== ",") || belongsToInputMethod(event.nativeEvent)) return;
    // Keeps the comma out of the field, and Enter from submitting a form around it.
    event.preventDefault();
    add();
  };
  return (
    <div className="space-y-2">
      <Label htmlFor={id}>Labels</Label>
      <div className="flex gap-2">
        <Input
          ref={input}
          id={id}
          placeholder="Add a label and press Enter"
          autoCapitalize="off"
          value={text}
          disabled={disabled}
          aria-invalid={isInvalid}
          aria-describedby={`${id}-note`}
          onChange={(event) => {
            setText(event.target.value);
            // The error was about the old text; the new one is judged when it is added.
            setInvalid(false);
          }}
          onKeyDown={addOnKey}
          onBlur={() => isSingleWordLabel(text.trim()) && add()} // whoever goes on to "Submit" means it
        />
        <Button
          variant="outline"
          size="icon"
          aria-label="Add label"
          disabled={disabled || text.trim() === ""}
          onClick={add}
        >
          <Plus aria-hidden />
        </Button>
      </div>
      <p id={`${id}-note`} role="status" className="text-sm text-muted empty:hidden">
        {isInvalid ? (
          <span className="text-danger">
            Labels can only contain letters, numbers, and combining marks — no spaces, hyphens, or
            underscores.
          </span>
        ) : (
          notedAt !== undefined && (
            <>
              Labels derived from <code>#hashtags</code> in the description are removed by editing the
              description.
            </>
          )
        )}
      </p>
      {hashtags.length + labels.length > 0 && (
        <ul className="flex flex-wrap gap-1.5">
          {hashtags.map((label) => (
            <li key={`#${label}`} className="inline-flex items-center">
              <LabelBadge label={label} />
              <button
                type="button"
                aria-label={`Cannot remove label ${label} — derived from #hashtag in description`}
                className="touch-target p-1 text-muted opacity-60"
                onClick={() => setNotedAt(Date.now())}
              >
                <Lock aria-hidden className="size-3.5" />
              </button>
            </li>
          ))}
          {labels
            .filter((label) => !hashtags.includes(label))
            .map((label) => (
              <li key={label} className="inline-flex items-center">
                <LabelBadge label={label} />
                <button
                  type="button"
                  aria-label={`Remove label ${label}`}
                  disabled={disabled}
                  className="touch-target p-1 text-muted hover:text-danger"
                  onClick={() => {
                    onChange(labels.filter((other) => other !== label));
                    // The clicked button vanishes together with its label, so the focus needs
                    // another place, or keyboard users would lose theirs.
                    input.current?.focus();
                  }}
                >
                  <X aria-hidden className="size-3.5" />
                </button>
              </li>
            ))}
        </ul>
      )}
    </div>
  );
}
