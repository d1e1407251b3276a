import type { ComponentProps } from "react";
import { useRepoContext } from "@/repo/repo-context";
import { ItemSidebar } from "../item-page/item-sidebar";
import type { PrDivergence } from "./use-pr-divergence";

const commits = (count: number) => `${count.toLocaleString()} ${count === 1 ? "commit" : "commits"}`;

/** Where a pull request stands, and who takes part in it. */
export function PrSidebar({
  divergence: { ahead, behind },
  targetBranch,
  ...controls
}: Omit<ComponentProps<typeof ItemSidebar>, "backPath" | "backLabel" | "children"> & {
  divergence: PrDivergence;
  targetBranch: string | undefined;
}) {
  const { basePath } = useRepoContext();
  const isKnown = ahead !== undefined || behind !== undefined;
  return (
    <ItemSidebar {...controls} backPath={`${basePath}/prs`} backLabel="Back to PRs">
      {isKnown && (
        <ul className="text-muted tabular-nums">
          {ahead !== undefined && <li>{commits(ahead)} ahead</li>}
          {behind !== undefined && <li>{commits(behind)} behind</li>}
          {targetBranch && <li>vs {targetBranch}</li>}
        </ul>
      )}
    </ItemSidebar>
  );
}
