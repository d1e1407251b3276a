/*
 * Draws one CI status as a small icon, with shape and colour looked up in a table.
 */
import { CircleAlert, CircleCheck, CircleMinus, CircleX, LoaderCircle, type LucideIcon } from "lucide-react";
import { type CiStatus, ciStatusLabel } from "@/events/ci/ci-status";
import { mergeClassNames } from "@/ui/class-names";

/**
 * Keyed by `CiStatus`, so a status added to that type needs an entry here before the code
 * compiles.
 */
const ICONS: Readonly<Record<CiStatus, readonly [LucideIcon, string]>> = {
  success: [CircleCheck, "text-open"],
  failure: [CircleX, "text-danger"],
  startup_failure: [CircleAlert, "text-danger"],
  timed_out: [CircleAlert, "text-danger"],
  neutral: [CircleMinus, "text-muted"],
  cancelled: [CircleMinus, "text-muted"],
  skipped: [CircleMinus, "text-muted"],
  pending: [LoaderCircle, "text-warning motion-safe:animate-spin"],
};

export function CiStatusIcon({
  status,
  className,
  decorative = false,
}: {
  status: CiStatus;
  className?: string;
  /** Something beside it says the same. */
  decorative?: boolean;
}) {
  const [Icon, look] = ICONS[status];
  // Either hidden from screen readers or announced as an image: with the same words beside it, a
  // label would be read twice.
  const name = decorative
    ? { "aria-hidden": true }
    : { role: "img", "aria-label": `CI: ${ciStatusLabel(status)}` };
  return <Icon className={mergeClassNames("size-4 shrink-0", look, className)} {...name} />;
}
