/*
 * Shows the outcome of checking a patch against the commit id that it names. While the check runs
 * there is a spinning badge, on a mismatch a badge that opens a popover with both ids, and
 * otherwise nothing. The mismatch result is handed on whole, and its two ids end up in one
 * copyable row each.
 */
import { Check, Copy, LoaderCircle } from "lucide-react";
import { Badge, badgeVariants } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { Popover, PopoverContent, PopoverTrigger } from "@/ui/controls/popover";
import { useCopyValue } from "@/ui/copy-field";
import type { PatchVerification } from "./verify-patch-chain";

/** Says so while a patch is checked, and when it gives another commit than it names. */
export function CommitVerificationBadge({ result }: { result: PatchVerification | "computing" | undefined }) {
  // Comes before the status is read: `"computing"` is a plain string, and past this point only an
  // object or undefined is left.
  if (result === "computing") {
    return (
      <Badge variant="secondary" role="status">
        <LoaderCircle className="animate-spin" aria-hidden />
        checking
      </Badge>
    );
  }
  // A match stays as silent as a result that isn't there yet, so an absent badge doesn't prove
  // that the ids agree.
  if (result?.status !== "mismatch") return null;
  return <CommitHashDiffersPopover {...result} />;
}

function CommitHashDiffersPopover({ computed, claimed }: { computed: string; claimed: string }) {
  return (
    <Popover>
      <PopoverTrigger
        title="Click for details"
        className={badgeVariants({
          variant: "outline",
          className: "touch-target border-warning/25 bg-warning-soft text-warning",
        })}
      >
        hash differs
      </PopoverTrigger>
      <PopoverContent align="start" className="w-80 space-y-2 text-sm">
        <h2 className="font-medium">Commit hash differs</h2>
        <p className="text-muted">
          When our tooling applies this patch as a commit it produces a different commit ID. The difference
          may be cosmetic (GPG signatures, whitespace, timezone encoding), or the named commit holds other
          code.
        </p>
        <CopyableCommitHash label="claimed" hash={claimed} />
        <CopyableCommitHash label="computed" hash={computed} />
      </PopoverContent>
    </Popover>
  );
}

function CopyableCommitHash({ label, hash }: { label: string; hash: string }) {
  // Copies the full hash although the row shows only 12 characters of it. Each row calls the hook
  // for itself, so copying one hash doesn't put the check mark on the other.
  const { copied, copy } = useCopyValue(hash);
  return (
    <p className="flex items-center gap-1">
      {label}: <span className="font-mono">{hash.slice(0, 12)}</span>
      <Button
        variant="ghost"
        size="icon"
        aria-label={`Copy full hash (${label})`}
        title="Copy full hash"
        onClick={copy}
        className="size-7 text-muted"
      >
        {copied ? <Check className="text-open" aria-hidden /> : <Copy aria-hidden />}
      </Button>
    </p>
  );
}
