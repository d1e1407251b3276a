import type { ReactNode } from "react";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "./controls/dialog";

/** A record as it is, in JSON. `children` are what can be done with it. */
export function JsonDialog({
  title,
  description,
  label = title,
  value,
  open,
  onOpenChange,
  children,
}: {
  title: string;
  description?: string;
  /** Names the text for those who don't see it. */
  label?: string;
  value: unknown;
  open: boolean;
  onOpenChange: (open: boolean) => void;
  children?: ReactNode;
}) {
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        className="max-h-[80dvh] max-w-3xl overflow-hidden"
        {...(!description && { "aria-describedby": undefined })}
      >
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          {description && <DialogDescription>{description}</DialogDescription>}
        </DialogHeader>
        <section
          aria-label={label}
          // biome-ignore lint/a11y/noNoninteractiveTabindex: a scrolling area must be reachable by keyboard
          tabIndex={0}
          className="min-h-0 overflow-auto rounded-md border bg-page p-3"
        >
          <pre className="font-mono text-xs break-all whitespace-pre-wrap">
            {JSON.stringify(value, null, 2)}
          </pre>
        </section>
        {children && <DialogFooter>{children}</DialogFooter>}
      </DialogContent>
    </Dialog>
  );
}
