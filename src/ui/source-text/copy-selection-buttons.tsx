/*
 * Offers buttons that copy the selected lines or a permalink to them. Both are thin wrappers
 * around one general button, which asks for its text only when pressed, then swaps its icon and
 * tooltip while the copied mark lasts. Its mouse events don't bubble, so handlers around it never
 * see them.
 */
import { Check, Copy, Link } from "lucide-react";
import { type SyntheticEvent, useState } from "react";
import { Button } from "../controls/button";
import { Tooltip, TooltipContent, TooltipTrigger } from "../controls/tooltip";
import { useCopiedMark } from "../feedback/use-copied-mark";
import { useCopyWithRecovery } from "../feedback/use-copy-with-recovery";
import { codeLineRangeHash } from "./line-anchors";

const COPIED_MS = 1500;

/** A press on it ends here: the selection below it stays. */
const stop = (event: SyntheticEvent) => event.stopPropagation();

/** Copies a text and says so for a moment. */
export function CopyButton({
  icon: Icon,
  label,
  tooltip,
  getText,
  copiedMs = COPIED_MS,
}: {
  icon: typeof Copy;
  label: string;
  tooltip: string;
  getText: () => string;
  copiedMs?: number;
}) {
  const copy = useCopyWithRecovery();
  const { copied, markCopied } = useCopiedMark(copiedMs);
  // Hovering and focus set only this; the tooltip also stays open while the copied mark is on,
  // even if the pointer has left.
  const [pointedAt, setPointedAt] = useState(false);
  return (
    <Tooltip open={copied || pointedAt} onOpenChange={setPointedAt}>
      <TooltipTrigger asChild>
        <Button
          variant="ghost"
          size="icon"
          aria-label={label}
          className="size-7 text-muted"
          onMouseDown={stop}
          onClick={(event) => {
            stop(event);
            // The mark is handed over as a callback, not set here, because copying may fail.
            copy(getText(), markCopied);
          }}
        >
          {copied ? <Check className="text-open" aria-hidden /> : <Icon aria-hidden />}
        </Button>
      </TooltipTrigger>
      <TooltipContent>{copied ? "Copied!" : tooltip}</TooltipContent>
    </Tooltip>
  );
}

export function CopyLinesButton({ getText }: { getText: () => string }) {
  return <CopyButton icon={Copy} label="Copy selected lines" tooltip="Copy lines" getText={getText} />;
}

export function CopyPermalinkButton({
  filePath,
  startLine,
  endLine,
}: {
  filePath: string;
  startLine: number;
  endLine: number;
}) {
  const address = () => {
    // Starts from the address at the time of the press, so path and query stay and only the hash
    // is replaced.
    const url = new URL(window.location.href);
    url.hash = codeLineRangeHash(filePath, startLine, endLine);
    return url.href;
  };
  return <CopyButton icon={Link} label="Copy permalink" tooltip="Copy permalink" getText={address} />;
}
