import { TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";

/** Something about a CI service that people should know before they rely on it. */
export function WarningNotice({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <div className="flex gap-2 rounded-md bg-warning-soft px-3 py-2 text-sm">
      <TriangleAlert aria-hidden className="mt-0.5 size-4 shrink-0 text-warning" />
      <div className="min-w-0 space-y-1 wrap-anywhere">
        {title && <p className="font-medium">{title}</p>}
        {children}
      </div>
    </div>
  );
}
