/*
 * Edits the rows of names and values to set. The parent owns the rows: each edit, addition or
 * removal builds a new array and passes it up through onChange, and nothing is checked here beyond
 * the row limit. Only the choice to show or mask the values is kept here, one for all rows. There
 * has to be at least one row, which the removal of rows upholds.
 */
import { Eye, EyeOff, Plus, Trash2 } from "lucide-react";
import { useId, useState } from "react";
import { Button } from "@/ui/controls/button";
import { Input } from "@/ui/controls/input";
import { Label } from "@/ui/controls/label";
import { useKeptFocus } from "@/ui/use-kept-focus";
import { SecretValueField } from "./secret-value-field";
import { SECRET_ROWS_MAX, type SecretRow } from "./secrets-form";

interface SecretRowsSectionProps {
  rows: readonly SecretRow[];
  disabled: boolean;
  onChange: (rows: readonly SecretRow[]) => void;
}

export function SecretRowsSection({ rows, disabled, onChange }: SecretRowsSectionProps) {
  // Starts masked, and masks again whenever the section is mounted anew, since the choice is
  // stored nowhere else.
  const [areShown, setAreShown] = useState(false);
  // Merges the changed fields into the row with this id and keeps the other row objects as they
  // are.
  const change = (id: number, changes: Partial<SecretRow>) =>
    onChange(rows.map((row) => (row.id === id ? { ...row, ...changes } : row)));
  const add = () => {
    // One above the highest id present, so ids 1 and 4 give 5 and no two rows share a React key.
    // Without rows, Math.max would return -Infinity.
    const id = Math.max(...rows.map((row) => row.id)) + 1;
    onChange([...rows, { id, name: "", value: "" }]);
  };
  // The last row is emptied in place rather than dropped, so there is always a row to type in and
  // an id for the next one to count from.
  const remove = (id: number) =>
    rows.length === 1 ? change(id, { name: "", value: "" }) : onChange(rows.filter((row) => row.id !== id));
  // Spread onto the div around the list, which stays mounted when a row goes along with the button
  // that was just clicked.
  const frame = useKeptFocus();
  return (
    <section className="space-y-3">
      <div className="flex flex-wrap items-start gap-2">
        <div className="mr-auto">
          <h3 className="font-semibold">Set or replace</h3>
          <p className="text-sm text-muted">Values are never shown again after delivery.</p>
        </div>
        <Button variant="ghost" size="sm" disabled={disabled} onClick={() => setAreShown(!areShown)}>
          {areShown ? <EyeOff aria-hidden /> : <Eye aria-hidden />}
          {areShown ? "Hide values" : "Show values"}
        </Button>
      </div>
      <div {...frame} className="outline-none">
        <ul className="space-y-3">
          {rows.map((row, position) => (
            <SecretFields
              key={row.id}
              row={row}
              number={position + 1}
              isOnly={rows.length === 1}
              isShown={areShown}
              disabled={disabled}
              onChange={(changes) => change(row.id, changes)}
              onRemove={() => remove(row.id)}
            />
          ))}
        </ul>
      </div>
      <Button variant="outline" disabled={disabled || rows.length >= SECRET_ROWS_MAX} onClick={add}>
        <Plus aria-hidden />
        Add secret
      </Button>
    </section>
  );
}

interface SecretFieldsProps {
  row: SecretRow;
  /**
   * Counted from 1 by position, unlike the id: once the first of the rows with ids 1, 2 and 3 is
   * removed, ids 2 and 3 are numbered 1 and 2.
   */
  number: number;
  isOnly: boolean;
  isShown: boolean;
  disabled: boolean;
  onChange: (changes: Partial<SecretRow>) => void;
  onRemove: () => void;
}

function SecretFields({ row, number, isOnly, isShown, disabled, onChange, onRemove }: SecretFieldsProps) {
  // Base of both input ids, so that each label points to the input of its own row.
  const field = useId();
  // A single row reads "Name" and "Value"; among several, the second reads "Name 2" and "Value 2".
  const suffix = isOnly ? "" : ` ${number}`;
  const removeLabel = `Remove secret row ${number}`;
  return (
    <li className="grid grid-cols-[minmax(0,1fr)_auto] items-start gap-2 sm:grid-cols-[minmax(0,1fr)_minmax(0,1fr)_auto]">
      <div className="space-y-1.5 max-sm:col-span-2">
        <Label htmlFor={`${field}-name`}>{`Name${suffix}`}</Label>
        <Input
          id={`${field}-name`}
          autoComplete="off"
          spellCheck={false}
          placeholder="DEPLOY_TOKEN"
          className="font-mono"
          value={row.name}
          disabled={disabled}
          onChange={(event) => onChange({ name: event.target.value.toUpperCase() })}
        />
      </div>
      <div className="space-y-1.5">
        <Label htmlFor={`${field}-value`}>{`Value${suffix}`}</Label>
        <SecretValueField
          id={`${field}-value`}
          placeholder="Secret value"
          value={row.value}
          isShown={isShown}
          disabled={disabled}
          onChange={(value) => onChange({ value })}
        />
      </div>
      <Button
        variant="ghost"
        size="icon"
        className="mt-6.5" // beside the field, below the label's line
        title={removeLabel}
        aria-label={removeLabel}
        disabled={disabled}
        onClick={onRemove}
      >
        <Trash2 aria-hidden />
      </Button>
    </li>
  );
}
