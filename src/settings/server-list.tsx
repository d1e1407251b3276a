/*
 * Renders addresses as rows with an optional badge and an optional remove button. It holds no
 * state: badgeOf is asked for every address on each render, and a removal is only reported to the
 * parent, which must pass a shorter list.
 */
import { Server, X } from "lucide-react";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { addressRow, addressText } from "./address-row";

interface ServerListProps {
  label: string;
  /**
   * An address doubles as its row's key and must therefore be unique in the list.
   */
  addresses: readonly string[];
  badgeOf: (address: string) => string | undefined;
  /** Without it the list can only be read. */
  onRemove?: ((address: string) => void) | undefined;
  /**
   * Affects the remove buttons alone; without onRemove it has no effect.
   */
  disabled?: boolean;
}

export function ServerList({ label, addresses, badgeOf, onRemove, disabled }: ServerListProps) {
  return (
    <ul aria-label={label} className="@container divide-y rounded-md border">
      {addresses.map((address) => {
        // The text also picks the look: exactly "new" gets the accent variant, any other text such
        // as "last decrypted" the secondary one, and undefined shows no badge.
        const badge = badgeOf(address);
        return (
          <li key={address} className={addressRow}>
            <Server aria-hidden className="size-4 shrink-0 text-muted" />
            <code title={address} className={addressText}>
              {address}
            </code>
            {badge && <Badge variant={badge === "new" ? "default" : "secondary"}>{badge}</Badge>}
            {onRemove && (
              <Button
                variant="ghost"
                size="icon"
                aria-label={`Remove ${address}`}
                disabled={disabled}
                onClick={() => onRemove(address)}
                className="ml-auto"
              >
                <X aria-hidden />
              </Button>
            )}
          </li>
        );
      })}
    </ul>
  );
}
