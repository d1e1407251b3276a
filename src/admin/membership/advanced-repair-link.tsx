import type { ReactNode } from "react";
import { Link } from "react-router";

interface AdvancedRepairLinkProps {
  /** Of the repository. */
  basePath: string;
  children?: ReactNode;
}

/** Within a sentence: to where people change the role records of their own announcement. */
export function AdvancedRepairLink({ basePath, children = "advanced repair" }: AdvancedRepairLinkProps) {
  return (
    <Link to={`${basePath}/settings/advanced`} className="text-accent underline">
      {children}
    </Link>
  );
}
