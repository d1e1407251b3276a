import { ArrowLeft } from "lucide-react";
import { Link } from "react-router";

/** Leads back, above the heading of a page below another one. */
export function BackLink({ to, label }: { to: string; label: string }) {
  return (
    <Link
      to={to}
      className="touch-target inline-flex w-fit items-center gap-1.5 text-sm text-muted transition-colors hover:text-accent"
    >
      <ArrowLeft className="size-4" aria-hidden />
      {label}
    </Link>
  );
}
