/*
 * Lists the settings that were changed both here and elsewhere, and has the person choose a
 * version for each. It keeps no state: a choice goes to the parent through onSettle, and a row
 * disappears once the parent no longer names its field as a conflict.
 */
import { GitMerge } from "lucide-react";
import { Button } from "@/ui/controls/button";
import { FIELD_LABELS, type SettingsField, type SettingsForm, settingText } from "./settings-form";

interface NewerVersionNoticeProps {
  /**
   * Empty means that nothing is drawn. Each field may occur only once, since it is also the key of
   * its row.
   */
  conflicts: readonly SettingsField[];
  /** The settings as they were saved elsewhere. */
  newer: SettingsForm;
  /**
   * Settles one field and leaves the others open; "own" keeps what was typed here, "newer" takes
   * the value shown in the row.
   */
  onSettle: (field: SettingsField, version: "own" | "newer") => void;
}

/** Nothing that was saved on another device is overwritten unseen. */
export function NewerVersionNotice({ conflicts, newer, onSettle }: NewerVersionNoticeProps) {
  if (conflicts.length === 0) return null;
  return (
    <div role="alert" className="space-y-2 rounded-lg border border-warning/40 bg-warning-soft p-4 text-sm">
      <p className="flex items-center gap-2 font-semibold">
        <GitMerge aria-hidden className="size-4 text-warning" />
        These settings were saved elsewhere while you were editing. Review the newer version before you save.
      </p>
      <ul className="space-y-2">
        {conflicts.map((field) => (
          <li key={field} className="flex flex-wrap items-center gap-2">
            <span className="min-w-0 flex-1 basis-60">
              {FIELD_LABELS[field]} is now <q className="wrap-anywhere">{settingText(newer, field)}</q>
            </span>
            <Button size="sm" variant="outline" onClick={() => onSettle(field, "newer")}>
              Use the newer version
            </Button>
            <Button size="sm" variant="outline" onClick={() => onSettle(field, "own")}>
              Keep mine
            </Button>
          </li>
        ))}
      </ul>
    </div>
  );
}
