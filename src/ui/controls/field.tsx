/*
 * Lays out a form control with its label and note and ties them together for screen readers. The
 * control comes from a function, children, which gets an id and ARIA attributes and has to put
 * them on the control: without the id the label points at nothing, and without the rest the note
 * isn't read with it.
 */
import { type ReactNode, useId } from "react";
import { mergeClassNames } from "../class-names";
import { Label } from "./label";

interface FieldAttributes {
  id: string;
  "aria-required": boolean;
  "aria-invalid": boolean;
  "aria-describedby": string | undefined;
}

/** What stands around a control of a form: its label, and below it what is wrong with it, or else a hint. */
export function Field({
  label,
  required = false,
  hint,
  problem,
  className,
  children,
}: {
  label: ReactNode;
  required?: boolean;
  hint?: ReactNode;
  problem?: string | undefined;
  className?: string;
  children: (attributes: FieldAttributes) => ReactNode;
}) {
  const id = useId();
  // A problem hides the hint. An empty text still counts as one: the control is marked invalid,
  // but there is no note for it to point to.
  const note = problem ?? hint;
  return (
    <div className={mergeClassNames("min-w-0 space-y-1.5", className)}>
      <Label htmlFor={id}>
        {label}
        {required && (
          <span aria-hidden className="text-danger">
            {" "}
            *
          </span>
        )}
      </Label>
      {children({
        id,
        "aria-required": required,
        "aria-invalid": problem !== undefined,
        "aria-describedby": note ? `${id}-note` : undefined,
      })}
      {note && (
        <p
          id={`${id}-note`}
          className={mergeClassNames(
            "text-xs wrap-anywhere text-muted",
            problem !== undefined && "text-danger",
          )}
        >
          {note}
        </p>
      )}
    </div>
  );
}
