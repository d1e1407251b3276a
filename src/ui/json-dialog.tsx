import { Dialog, DialogContent, DialogHeader, DialogTitle } from "./controls/dialog";

/** A record as it is, in JSON. */
export function JsonDialog({
  title,
  value,
  open,
  onOpenChange,
}: {
  title: string;
  value: unknown;
  open: boolean;
  onOpenChange: (open: boolean) => void;
}) {
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-h-[80dvh] max-w-3xl overflow-hidden" aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
        </DialogHeader>
        <pre
          // biome-ignore lint/a11y/noNoninteractiveTabindex: a scrolling area must be reachable by keyboard
          tabIndex={0}
          className="min-h-0 overflow-auto rounded-md border bg-page p-3 font-mono text-xs break-all whitespace-pre-wrap"
        >
          {JSON.stringify(value, null, 2)}
        </pre>
      </DialogContent>
    </Dialog>
  );
}
