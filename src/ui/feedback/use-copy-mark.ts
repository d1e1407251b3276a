import { useCopiedMark } from "./use-copied-mark";
import { useCopyWithRecovery } from "./use-copy-with-recovery";

const COPIED_MS = 1_500;

/** Copies a text and says so for a moment. */
export function useCopyMark(text: string): { copied: boolean; copy: () => void } {
  const { copied, markCopied } = useCopiedMark(COPIED_MS);
  const copyText = useCopyWithRecovery();
  return { copied, copy: () => copyText(text, markCopied) };
}
