/*
 * Writes a value to the clipboard and shows the outcome: a mark on success, a toast on failure.
 * `CopyField` is the ready-made button, while `useCopyValue` gives the same behaviour to other
 * controls.
 */
import { Check, Copy } from "lucide-react";
import { mergeClassNames } from "./class-names";
import { useCopiedMark } from "./feedback/use-copied-mark";
import { useRecoveryToast } from "./feedback/use-recovery-toast";

/** Copies a value that is shown; a refusal is told with a way to try again. */
export function useCopyValue(value: string) {
  const { toast } = useRecoveryToast();
  const { copied, markCopied } = useCopiedMark();
  // The mark is set only after the browser has accepted the text, so a refusal never looks like a
  // success. Being async, this also turns a missing `navigator.clipboard` into a rejection.
  const write = async () => {
    await navigator.clipboard.writeText(value);
    markCopied();
  };
  // The rejection is handled here, so callers needn't await or catch. The toast gets `write`
  // rather than `copy`: a failed new attempt then rejects towards whoever runs it, instead of
  // raising another toast from here.
  const copy = () =>
    write().catch(() =>
      toast({
        title: "Could not copy",
        description: "Try again or select and copy the displayed value.",
        variant: "destructive",
        recovery: { action: write },
      }),
    );
  return { copied, copy };
}

/** A value with its name; a press copies it. */
export function CopyField({ label, value }: { label: string; value: string }) {
  const { copied, copy } = useCopyValue(value);
  const Icon = copied ? Check : Copy;
  return (
    <button
      type="button"
      onClick={copy}
      className={mergeClassNames(
        "flex min-h-9 w-full items-center gap-3 rounded-md border bg-surface px-3 py-1.5 text-left text-sm transition-colors hover:bg-raised max-md:min-h-11",
        copied && "border-open text-open",
      )}
    >
      <span className="grid min-w-0 flex-1 items-center gap-x-3 sm:grid-cols-[9rem_minmax(0,1fr)]">
        <span className={mergeClassNames("truncate", !copied && "text-muted")}>{label}</span>
        <span className="truncate font-mono text-xs">{value}</span>
      </span>
      <Icon className={mergeClassNames("size-4 shrink-0", !copied && "text-muted")} aria-hidden />
    </button>
  );
}
