/*
 * Lets people pick a value from a select, or write one that the select doesn't list. The value
 * belongs to the caller and each change goes out through onChange; all that is kept here is
 * whether somebody is writing. The text input stands below the select while that is so, or while
 * the value isn't among the choices.
 */
import { useState } from "react";
import { Field } from "@/ui/controls/field";
import { Input } from "@/ui/controls/input";
import {
  Select,
  SelectContent,
  SelectItem,
  SelectSeparator,
  SelectTrigger,
  SelectValue,
} from "@/ui/controls/select";
import { CUSTOM_CHOICE } from "./asset-choices";

interface ChoiceOrOwnFieldProps {
  label: string;
  choices: readonly string[];
  /** What a value is called that people write themselves. */
  ownLabel: string;
  placeholder: string;
  value: string;
  onChange: (value: string) => void;
  disabled: boolean;
  problem?: string | undefined;
}

/** A required value: one of the usual ones, or whatever people write. */
export function ChoiceOrOwnField(props: ChoiceOrOwnFieldProps) {
  const { label, choices, ownLabel, placeholder, value, onChange, disabled, problem } = props;
  const isUsual = choices.includes(value);
  // Whoever is writing may pass by a usual one.
  const [isWriting, setIsWriting] = useState(!isUsual);
  // Both parts are needed. With "beta" among the choices, typing "beta-2" passes through "beta",
  // where isUsual turns true and isWriting alone keeps the input in place. A value set from
  // outside that isn't listed shows the input although nobody chose to write.
  const isOwn = isWriting || !isUsual;
  return (
    <div className="min-w-0 space-y-2">
      <Field label={label} required problem={problem}>
        {(field) => (
          <Select
            value={isOwn ? CUSTOM_CHOICE : value}
            onValueChange={(choice) => {
              setIsWriting(choice === CUSTOM_CHOICE);
              // CUSTOM_CHOICE stays inside the select: the caller gets an empty string for it, and
              // the input starts empty.
              onChange(choice === CUSTOM_CHOICE ? "" : choice);
            }}
            disabled={disabled}
          >
            <SelectTrigger {...field}>
              <SelectValue />
            </SelectTrigger>
            <SelectContent>
              {choices.map((choice) => (
                <SelectItem key={choice} value={choice}>
                  {choice}
                </SelectItem>
              ))}
              <SelectSeparator />
              <SelectItem value={CUSTOM_CHOICE}>{ownLabel}…</SelectItem>
            </SelectContent>
          </Select>
        )}
      </Field>
      {isOwn && (
        <Input
          aria-label={ownLabel}
          placeholder={placeholder}
          value={value}
          disabled={disabled}
          onChange={(event) => onChange(event.target.value)}
        />
      )}
    </div>
  );
}
