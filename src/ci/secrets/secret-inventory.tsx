/*
 * Lists the secrets in the coordinator's last report, one row for each, and matches pending
 * changes to rows by name. A row shows what was reported, with a badge while an update or removal
 * of it awaits confirmation. The remove button changes nothing by itself: it hands the name to the
 * parent, and the row stays until new props leave it out.
 */
import type { CiHeldSecret } from "@/events/ci/coordinator-records";
import { UserLink } from "@/identity/people/user-link";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { useRelativeTime } from "@/ui/ticking-time";
import type { PendingSecretChange } from "./pending-secret-changes";

interface SecretInventoryProps {
  secrets: readonly CiHeldSecret[];
  pendingChanges: readonly PendingSecretChange[];
  disabled: boolean;
  /**
   * Gets the name exactly as reported. In the secrets dialog it only adds that name to the removal
   * text, which is sent later with the rest of the form.
   */
  onRemove: (name: string) => void;
}

/** What the coordinator says it holds, each with a way to remove it. */
export function SecretInventory({ secrets, pendingChanges, disabled, onRemove }: SecretInventoryProps) {
  return (
    <section className="space-y-2">
      <div>
        <h3 className="font-semibold">Effective inventory</h3>
        <p className="text-sm text-muted">The coordinator publishes names and provenance, never values.</p>
      </div>
      <ul className="divide-y rounded-md border">
        {secrets.map((secret) => (
          <li key={secret.name} className="flex items-center gap-3 px-3 py-2">
            <HeldSecret secret={secret} pending={pendingChanges.find(({ name }) => name === secret.name)} />
            <Button
              variant="outline"
              size="sm"
              aria-label={`Remove ${secret.name}`}
              disabled={disabled}
              onClick={() => onRemove(secret.name)}
            >
              Remove
            </Button>
          </li>
        ))}
      </ul>
    </section>
  );
}

function HeldSecret({
  secret: { name, sealed, sourcePubkey, createdAt },
  pending,
}: {
  secret: CiHeldSecret;
  /**
   * Undefined when no pending change bears this name. A pending change to a name that isn't held
   * yet has no row here to show it.
   */
  pending: PendingSecretChange | undefined;
}) {
  // A hook has to run on every render, so a missing time is passed as 0. Without a sourcePubkey
  // the result isn't shown.
  const since = useRelativeTime(createdAt ?? 0);
  return (
    <div className="min-w-0 flex-1">
      <p className="flex flex-wrap items-center gap-x-2 gap-y-1">
        <code className="font-mono text-sm wrap-anywhere">{name}</code>
        {pending && (
          <Badge variant="secondary">
            {pending.operation === "set" ? "Update pending" : "Removal pending"}
          </Badge>
        )}
        {sealed && <Badge variant="outline">Bunker-sealed</Badge>}
      </p>
      <p className="text-xs text-muted">
        {sourcePubkey ? (
          <>
            The service says: from <UserLink pubkey={sourcePubkey} variant="inline" /> {since}
          </>
        ) : (
          "Operator-provisioned override"
        )}
      </p>
    </div>
  );
}
