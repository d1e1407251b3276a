import { Server } from "lucide-react";
import { useId } from "react";
import { DEFAULT_GRASP_SERVERS } from "@/device/built-in-services";
import type { GraspServerList } from "@/identity/own-lists/use-grasp-server-list";
import { uniqueGraspServiceAddresses } from "@/lib/grasp-service-address";
import { Badge } from "@/ui/controls/badge";
import { Checkbox } from "@/ui/controls/checkbox";
import { AddGraspServer } from "./add-grasp-server";

interface GraspServerSelectorProps {
  selected: readonly string[];
  onChange: (addresses: string[]) => void;
  /** The person's own list, or the built-in servers. */
  offered: Pick<GraspServerList, "servers" | "isFromUserList">;
  /** Those that the repository uses already. */
  current?: readonly string[];
}

/** The servers on which a repository is kept: ticked from the person's list, or added by address. */
export function GraspServerSelector({ selected, onChange, offered, current = [] }: GraspServerSelectorProps) {
  const id = useId();
  const own = offered.servers.map(({ serviceAddress }) => serviceAddress);
  const addresses = uniqueGraspServiceAddresses([...own, ...selected, ...current]);
  const badgeOf = (address: string) => {
    if (current.includes(address)) return "current";
    if (offered.isFromUserList && own.includes(address)) return "your list";
    return DEFAULT_GRASP_SERVERS.includes(address) ? "default" : undefined;
  };
  const toggle = (address: string, isSelected: boolean) =>
    onChange(isSelected ? [...selected, address] : selected.filter((other) => other !== address));
  return (
    <div className="space-y-2">
      <ul aria-label="GRASP servers" className="divide-y rounded-md border">
        {addresses.map((address, position) => {
          const badge = badgeOf(address);
          return (
            <li key={address} className="flex min-h-10 items-center gap-3 px-3 py-1">
              <Checkbox
                id={`${id}-${position}`}
                checked={selected.includes(address)}
                onCheckedChange={(checked) => toggle(address, checked === true)}
              />
              <label
                htmlFor={`${id}-${position}`}
                className="flex min-w-0 flex-1 items-center gap-2 py-1 text-sm"
              >
                <Server aria-hidden className="size-4 shrink-0 text-muted max-sm:hidden" />
                <span className="flex min-w-0 flex-1 flex-wrap items-center gap-x-2">
                  <code className="mr-auto min-w-0 font-mono wrap-anywhere">{address}</code>
                  {badge && <Badge variant={badge === "current" ? "default" : "secondary"}>{badge}</Badge>}
                </span>
              </label>
            </li>
          );
        })}
      </ul>
      <AddGraspServer
        listed={selected}
        disabled={false}
        onAdd={(address) => onChange([...selected, address])}
      />
      {selected.length === 0 && (
        <p role="status" className="text-sm text-warning">
          Select at least one GRASP server to continue.
        </p>
      )}
    </div>
  );
}
