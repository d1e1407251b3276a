/*
 * Lists the tags of a git page, sorted by version, as rows that link to each tag's files. The
 * frame gets the whole sorted list, while only the first `drawn` rows are rendered.
 */
import { Tag } from "lucide-react";
import { useMemo } from "react";
import { sortByVersion } from "@/lib/version-order";
import { treeUrl } from "@/links/code-path";
import { useRepoContext } from "@/repo/repo-context";
import { useGrowingCount } from "@/ui/use-growing-count";
import { sourceQuery } from "../explorer-source";
import { useGitPage } from "../git-page-frame";
import { RefListPage, useRefList, useRowsInTurn } from "./ref-list-page";
import { TagRow } from "./tag-row";

const ROWS = { first: 40, step: 20 };

/** Every tag of the repository, the newest version first. */
export function TagsPage() {
  const { basePath } = useRepoContext();
  const page = useGitPage();
  const list = useRefList(page);
  const { tags } = list.verified;
  // A render that merely raises `drawn` does not sort again as long as `tags` is the same array.
  const sorted = useMemo(() => sortByVersion(tags), [tags]);
  const drawn = useGrowingCount(sorted.length, page.selectedSource, ROWS);
  const rows = useRowsInTurn(sorted);
  // The key includes the tag object's id, or else the hash, so a moved tag gets a new row with its
  // message closed.
  return (
    <RefListPage page={page} list={list} items={sorted} title="Tags" one="tag" icon={Tag}>
      {rows.slice(0, drawn).map((tag) => (
        <TagRow
          key={`${tag.name} ${tag.rawTagOid ?? tag.hash}`}
          tag={tag}
          href={treeUrl(basePath, tag.linkName) + sourceQuery(page.selectedSource)}
          pool={page.pool}
        />
      ))}
    </RefListPage>
  );
}
