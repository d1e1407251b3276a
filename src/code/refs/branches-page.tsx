import { GitBranch } from "lucide-react";
import { type ComponentProps, memo, useMemo } from "react";
import { Link } from "react-router";
import { treeUrl } from "@/links/code-path";
import { useRepoContext } from "@/repo/repo-context";
import { useGrowingCount } from "@/ui/use-growing-count";
import { sourceQuery } from "../explorer-source";
import { useGitPage } from "../git-page-frame";
import { sortBranchesForCompare } from "./branch-order";
import { RefListPage, useRefList } from "./ref-list-page";
import { FullRefRow } from "./ref-row";
import { useBranchDivergence } from "./use-branch-divergence";

const ROWS = { first: 40, step: 60 };

const BranchRow = memo(function BranchRow({
  href,
  ...row
}: ComponentProps<typeof FullRefRow> & { href: string }) {
  return (
    <Link to={href} className="block hover:bg-raised">
      <FullRefRow {...row} />
    </Link>
  );
});

/** Every branch of the repository, and how it stands to the default branch. */
export function BranchesPage() {
  const { basePath } = useRepoContext();
  const page = useGitPage();
  const list = useRefList(page);
  const { branches, servers } = list.verified;
  const defaultBranch = branches.find(({ isDefault }) => isDefault);
  const { loading, divergence } = useBranchDivergence(page.pool, branches, defaultBranch);
  const sorted = useMemo(() => sortBranchesForCompare(branches, divergence), [branches, divergence]);
  const drawn = useGrowingCount(sorted.length, page.selectedSource, ROWS);
  return (
    <RefListPage page={page} list={list} items={sorted} title="Branches" one="branch" icon={GitBranch}>
      {defaultBranch && (
        <p className="bg-page px-4 py-2 text-xs text-muted">
          Compared with <span className="font-mono text-ink">{defaultBranch.name}</span>
          {loading && " · computing divergence…"}
        </p>
      )}
      {sorted.slice(0, drawn).map((branch) => (
        <BranchRow
          key={branch.name}
          href={treeUrl(basePath, branch.linkName) + sourceQuery(page.selectedSource)}
          item={branch}
          pool={page.pool}
          servers={servers}
          divergence={divergence.get(`refs/heads/${branch.name}`)}
        />
      ))}
    </RefListPage>
  );
}
