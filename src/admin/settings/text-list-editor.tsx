import { Plus, X } from "lucide-react";
import { type KeyboardEvent, useId, useState } from "react";
import { Button } from "@/ui/controls/button";
import { Input } from "@/ui/controls/input";
import { belongsToInputMethod } from "@/ui/input-method";
import { useKeptFocus } from "@/ui/use-kept-focus";

interface TextListEditorProps {
  label: string;
  values: readonly string[];
  onChange: (values: string[]) => void;
  placeholder: string;
  /** The text as it is listed, or why it can't be. */
  read: (text: string) => { readonly value: string } | { readonly error: string };
}

/** Addresses that are added one by one. */
export function TextListEditor({ label, values, onChange, placeholder, read }: TextListEditorProps) {
  const id = useId();
  const frame = useKeptFocus();
  const [text, setText] = useState("");
  const [error, setError] = useState("");
  const add = () => {
    if (text.trim() === "") return;
    const entry = read(text.trim());
    if ("error" in entry) return setError(entry.error);
    if (values.includes(entry.value)) return setError("Already in the list");
    onChange([...values, entry.value]);
    setText("");
  };
  const addOnEnter = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || belongsToInputMethod(event.nativeEvent)) return;
    event.preventDefault();
    add();
  };
  return (
    <div {...frame} className="space-y-2 outline-none">
      {values.length > 0 && (
        <ul aria-label={label} className="divide-y rounded-md border">
          {values.map((value) => (
            <li key={value} className="flex min-h-10 items-center gap-2 py-1 pr-1 pl-3">
              <code className="min-w-0 flex-1 font-mono text-sm wrap-anywhere">{value}</code>
              <Button
                variant="ghost"
                size="icon"
                aria-label={`Remove ${value}`}
                onClick={() => onChange(values.filter((other) => other !== value))}
              >
                <X aria-hidden />
              </Button>
            </li>
          ))}
        </ul>
      )}
      <div className="flex flex-wrap gap-2 *:first:flex-1 *:first:basis-40">
        <Input
          data-adds
          aria-label={`New entry: ${label}`}
          aria-invalid={error !== ""}
          aria-describedby={`${id}-error`}
          className="font-mono"
          autoCapitalize="off"
          spellCheck={false}
          placeholder={placeholder}
          value={text}
          onChange={(event) => {
            setText(event.target.value);
            setError("");
          }}
          onKeyDown={addOnEnter}
        />
        <Button
          variant="outline"
          size="icon"
          aria-label={`Add to ${label}`}
          disabled={text.trim() === ""}
          onClick={add}
        >
          <Plus aria-hidden />
        </Button>
      </div>
      <p id={`${id}-error`} role="status" className="text-sm text-danger empty:hidden">
        {error}
      </p>
    </div>
  );
}
