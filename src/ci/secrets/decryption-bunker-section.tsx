/*
 * Shows which decryption bunker the coordinator reports and lets a maintainer replace or remove
 * it. The connection text and the wish to remove are held by the caller: this section displays
 * them and reports changes through onChange, and sends nothing itself. It has two faces, a field
 * for a connection or a warning that the binding will go, and removesBinding picks between them.
 * Only whether the text is readable is kept here, inside the field.
 */
import { Eye, EyeOff } from "lucide-react";
import { useId, useState } from "react";
import type { CiHeldSecret } from "@/events/ci/coordinator-records";
import { UserLink } from "@/identity/people/user-link";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { Label } from "@/ui/controls/label";
import { useRelativeTime } from "@/ui/ticking-time";
import { WarningNotice } from "../coordinators/warning-notice";
import type { PendingSecretChange } from "./pending-secret-changes";
import { SecretValueField } from "./secret-value-field";

interface DecryptionBunkerSectionProps {
  /** As the coordinator reports it. */
  binding: CiHeldSecret | undefined;
  pending: PendingSecretChange | undefined;
  text: string;
  removesBinding: boolean;
  disabled: boolean;
  /**
   * Names just the fields that change, so the caller has to merge them into what it holds.
   */
  onChange: (changes: { bunkerText?: string; removesBinding?: boolean }) => void;
}

/** Where a maintainer names the remote signer that the coordinator may seal the secrets with. */
export function DecryptionBunkerSection({
  binding,
  pending,
  text,
  removesBinding,
  disabled,
  onChange,
}: DecryptionBunkerSectionProps) {
  // Asking for removal also empties the text, so that a new connection and a removal don't stand
  // side by side. Keeping the binding takes back the removal alone; the field returns without what
  // was typed before. Without a reported binding there is nothing to remove, and the button is
  // left out.
  return (
    <section className="space-y-2 rounded-md border p-3">
      <div className="flex flex-wrap items-center gap-2">
        <h3 className="font-semibold">At-rest sealing</h3>
        <Badge variant={binding && !pending ? "default" : "secondary"}>
          {bindingStatus(binding, pending)}
        </Badge>
      </div>
      <p className="text-sm text-muted">
        Supply a fresh NIP-46 bunker:// pairing URL or an established nbunksec connection so the coordinator
        can choose to store your secret values sealed against it. Authorized runs ask your bunker to unlock
        them once per workflow, immediately before execution.
      </p>
      {binding && <BindingSource binding={binding} />}
      {removesBinding ? (
        <div className="space-y-2">
          <WarningNotice>
            <p role="status">
              This update will remove the bunker binding. Existing sealed values may be unavailable until you
              bind a bunker again and resubmit them.
            </p>
          </WarningNotice>
          <Button variant="outline" disabled={disabled} onClick={() => onChange({ removesBinding: false })}>
            Keep bunker binding
          </Button>
        </div>
      ) : (
        <>
          <ConnectionField
            label={binding ? "Replace decryption bunker" : "Decryption bunker connection"}
            text={text}
            disabled={disabled}
            onChange={(bunkerText) => onChange({ bunkerText })}
          />
          {binding && (
            <Button
              variant="outline"
              disabled={disabled}
              onClick={() => onChange({ bunkerText: "", removesBinding: true })}
            >
              Remove bunker binding
            </Button>
          )}
        </>
      )}
    </section>
  );
}

function bindingStatus(binding: CiHeldSecret | undefined, pending: PendingSecretChange | undefined): string {
  // A pending change comes before what the coordinator reports: with a binding in place and a
  // pending "set", the badge reads "Bunker update pending". An operation other than "set" counts
  // as a removal.
  if (pending) return pending.operation === "set" ? "Bunker update pending" : "Bunker removal pending";
  return binding ? "Binding reported by coordinator" : "No maintainer bunker reported";
}

function BindingSource({ binding: { sourcePubkey, createdAt } }: { binding: CiHeldSecret }) {
  // A hook can't be called conditionally, so a missing time goes in as 0. If the result is empty,
  // the sentence ends without a time.
  const since = useRelativeTime(createdAt ?? 0);
  return (
    <p className="text-sm text-muted">
      Binding supplied by{" "}
      {sourcePubkey ? <UserLink pubkey={sourcePubkey} variant="inline" /> : "the coordinator operator"}
      {since && ` ${since}`}
    </p>
  );
}

function ConnectionField({
  label,
  text,
  disabled,
  onChange,
}: {
  label: string;
  text: string;
  disabled: boolean;
  onChange: (text: string) => void;
}) {
  // An id of its own for each field ties the label to the input, and with "-help" added, the input
  // to its explanation.
  const field = useId();
  // The text starts out hidden. The section takes this component away while a removal is chosen,
  // so the field is hidden again when it comes back, even if it was readable before.
  const [isShown, setIsShown] = useState(false);
  // Tells what a press will do, not what is the case now. The button holds just an icon, so this
  // is also its name for screen readers.
  const toggleLabel = isShown ? "Hide bunker connection" : "Show bunker connection";
  return (
    <div className="space-y-1.5">
      <Label htmlFor={field}>{label}</Label>
      <div className="flex gap-2">
        <SecretValueField
          id={field}
          placeholder="bunker://… or nbunksec1…"
          aria-describedby={`${field}-help`}
          value={text}
          isShown={isShown}
          disabled={disabled}
          onChange={onChange}
        />
        <Button
          variant="outline"
          size="icon"
          title={toggleLabel}
          aria-label={toggleLabel}
          disabled={disabled}
          onClick={() => setIsShown(!isShown)}
        >
          {isShown ? <EyeOff aria-hidden /> : <Eye aria-hidden />}
        </Button>
      </div>
      <p id={`${field}-help`} className="text-xs text-muted">
        A bunker:// URL pairs a dedicated connection; an nbunksec reuses an established one. Treat either as a
        private credential. It is encrypted in transit and never injected into a workflow. Replacing a bunker
        may require resubmitting values sealed to the old one.
      </p>
    </div>
  );
}
