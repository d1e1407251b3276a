import type { PatchEvent } from "@/events/items/patch-event";
import { commitUrl } from "@/links/code-path";
import { toNevent } from "@/links/event-reference";

/** Where the parent of a patch's commit is shown: among the patches, or in the repository. */
interface ParentCommitLink {
  kind: "patch-chain" | "default-branch";
  commitId: string;
  href: string;
}

export function parentCommitLink(
  commitId: string,
  {
    series,
    prBasePath,
    basePath,
    relayHints,
  }: {
    series: readonly PatchEvent[];
    prBasePath: string;
    /** Of the repository. */
    basePath: string;
    relayHints: readonly string[];
  },
): ParentCommitLink {
  const patch = series.find((patch) => patch.commitId === commitId);
  if (!patch) return { kind: "default-branch", commitId, href: commitUrl(basePath, commitId) };
  return { kind: "patch-chain", commitId, href: `${prBasePath}/commit/${toNevent(patch.id, relayHints)}` };
}
