/*
 * Renders one role record as an editable list item: a role menu, a badge for its validity, a
 * remove button and two text inputs. The row keeps no state of the record itself. It shows the
 * draft and status it is given and reports each edit through onChange, so the parent has to merge
 * the change and pass the new draft back, or the inputs would not move.
 */
import { X } from "lucide-react";
import { useId } from "react";
import {
  isRole,
  type Role,
  type RoleRecordDraft,
  type RoleRecordTagStatus,
} from "@/events/authority/role-record";
import { UserName } from "@/identity/people/user-link";
import { LOWER_HEX64_PATTERN } from "@/lib/identifier-patterns";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { Input } from "@/ui/controls/input";
import { Label } from "@/ui/controls/label";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "@/ui/controls/select";

/**
 * Typed over every RoleRecordTagStatus, so a new status doesn't compile until it has a text and
 * colours here.
 */
const STATUS: Record<RoleRecordTagStatus, { text: string; className: string }> = {
  active: { text: "valid, active", className: "bg-open-soft text-open" },
  inactive: { text: "valid, ended", className: "bg-raised text-muted" },
  "invalid-self-defer": { text: "invalid self-defer", className: "bg-warning-soft text-warning" },
  malformed: { text: "malformed", className: "bg-closed-soft text-danger" },
};

/**
 * The keys double as the values of the menu items, and their order here is the order in the menu.
 */
const ROLE_NAMES: Record<Role, string> = {
  M: "M — lead maintainer",
  m: "m — maintainer",
  o: "o — moderator",
};

interface RoleRecordRowProps {
  draft: RoleRecordDraft;
  /**
   * Serves only the labels for screen readers, where it tells the controls of one row from those
   * of another.
   */
  number: number;
  status: RoleRecordTagStatus;
  /**
   * Gets just the edited field, such as { subject: "ab" }; the other fields of the draft must be
   * kept by the caller.
   */
  onChange: (changes: Partial<RoleRecordDraft>) => void;
  onRemove: () => void;
}

export function RoleRecordRow({ draft, number, status, onChange, onRemove }: RoleRecordRowProps) {
  // Several rows can be on the page at once, so each needs a prefix of its own for its labels to
  // reach its own inputs.
  const id = useId();
  // Only the pattern test and the name shown use the trimmed text. The input and onChange keep
  // what was typed, spaces included.
  const subject = draft.subject.trim();
  // The menu hands back a plain string; isRole narrows it to a Role, and any other value is
  // dropped without a call to onChange.
  return (
    <li className="space-y-3 rounded-lg border p-3">
      <div className="flex flex-wrap items-center gap-2">
        <Select value={draft.role} onValueChange={(role) => isRole(role) && onChange({ role })}>
          <SelectTrigger aria-label={`Role of record ${number}`} className="w-52">
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            {Object.entries(ROLE_NAMES).map(([role, name]) => (
              <SelectItem key={role} value={role}>
                {name}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
        <Badge className={`max-sm:order-last ${STATUS[status].className}`}>{STATUS[status].text}</Badge>
        <Button
          variant="ghost"
          size="icon"
          aria-label={`Remove record ${number}`}
          className="ml-auto"
          onClick={onRemove}
        >
          <X aria-hidden />
        </Button>
      </div>
      <div className="space-y-1.5">
        <Label htmlFor={`${id}-subject`}>
          Subject pubkey
          {LOWER_HEX64_PATTERN.test(subject) && (
            <>
              {" — "}
              <UserName pubkey={subject} />
            </>
          )}
        </Label>
        <Input
          id={`${id}-subject`}
          className="font-mono"
          spellCheck={false}
          placeholder="64-character lowercase hex pubkey"
          value={draft.subject}
          onChange={(event) => onChange({ subject: event.target.value })}
        />
      </div>
      <div className="space-y-1.5">
        <Label htmlFor={`${id}-boundaries`}>Interval boundaries (optional)</Label>
        <Input
          id={`${id}-boundaries`}
          className="font-mono"
          spellCheck={false}
          placeholder='e.g. "1700000000 1710000000" — empty means always active'
          value={draft.boundaries}
          onChange={(event) => onChange({ boundaries: event.target.value })}
        />
      </div>
    </li>
  );
}
