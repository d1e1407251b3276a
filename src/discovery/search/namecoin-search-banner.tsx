import { Check, LoaderCircle, TriangleAlert } from "lucide-react";
import type { NamecoinQueryState } from "@/identity/names/namecoin/use-namecoin-query";
import { RetryControls } from "@/ui/feedback/retry-controls";

const LINE = "flex flex-wrap items-center gap-2 text-sm text-muted [&>svg]:size-4 [&>svg]:shrink-0";

/** Says whom a ".bit" name stands for, or why that isn't known. */
export function NamecoinSearchBanner({ query, namecoin }: { query: string; namecoin: NamecoinQueryState }) {
  const { status, pubkey, recovery } = namecoin;
  const name = <span className="font-mono text-ink">{query}</span>;
  if (status === "idle") return null;
  if (status === "resolving")
    return (
      <p role="status" className={LINE}>
        <LoaderCircle aria-hidden className="animate-spin" />
        <span>Resolving {name} via Namecoin…</span>
      </p>
    );
  if (status === "resolved" && pubkey)
    return (
      <p className={LINE}>
        <Check aria-hidden className="text-open" />
        <span>{name} resolved via Namecoin.</span>
      </p>
    );
  if (status === "unavailable")
    return (
      <div role="alert" className={LINE}>
        <TriangleAlert aria-hidden className="text-warning" />
        <span>Namecoin resolver unavailable — could not reach any ElectrumX server.</span>
        <RetryControls recovery={recovery} />
      </div>
    );
  return (
    <p className={LINE}>
      <span>{name} is not registered on Namecoin.</span>
    </p>
  );
}
