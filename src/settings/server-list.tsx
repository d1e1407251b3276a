import { Server, X } from "lucide-react";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";

interface ServerListProps {
  label: string;
  addresses: readonly string[];
  badgeOf: (address: string) => string | undefined;
  /** Without it the list can only be read. */
  onRemove?: ((address: string) => void) | undefined;
  disabled?: boolean;
}

export function ServerList({ label, addresses, badgeOf, onRemove, disabled }: ServerListProps) {
  return (
    <ul aria-label={label} className="divide-y rounded-md border">
      {addresses.map((address) => {
        const badge = badgeOf(address);
        return (
          <li key={address} className="flex min-h-10 items-center gap-3 px-3 py-1">
            <Server aria-hidden className="size-4 shrink-0 text-muted" />
            <code title={address} className="min-w-0 truncate font-mono text-sm">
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
