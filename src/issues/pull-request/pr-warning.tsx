import { TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";

/** Above all parts of the page: why what it shows can't be taken for the whole. */
export function PrWarning({ children }: { children: ReactNode }) {
  return (
    <p
      role="alert"
      className="flex items-start gap-2 rounded-lg border border-warning/30 bg-warning-soft px-3 py-2.5 text-sm"
    >
      <TriangleAlert className="mt-0.5 size-4 shrink-0 text-warning" aria-hidden /> {children}
    </p>
  );
}
