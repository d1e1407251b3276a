/*
 * Turns the git ref of a run into something to show: a badge that only names it, or a link that
 * leads to it. Both components read the ref through the same parser, so they agree on what counts
 * as a branch or tag, and both render nothing for any other ref. The link tries the pull request
 * first and needs the ref only when there is none.
 */
import { GitBranch, GitPullRequest, type LucideIcon, Tag } from "lucide-react";
import { Link } from "react-router";
import type { CiRunGroup } from "@/events/ci/ci-run-groups";
import { isHex64 } from "@/lib/identifier-patterns";
import { commitsUrl } from "@/links/code-path";
import { toNevent } from "@/links/event-reference";
import { Badge } from "@/ui/controls/badge";
import { buttonVariants } from "@/ui/controls/button";
import { Name } from "@/ui/name";

interface NamedRef {
  readonly name: string;
  readonly kind: "Branch" | "Tag";
  readonly icon: LucideIcon;
}

/** Nothing for what is neither a branch nor a tag. */
export function namedRef(ref: string | undefined): NamedRef | undefined {
  // At least one character must follow the folder, and slashes may be part of the name:
  // refs/heads/feature/x gives the branch feature/x, while refs/pull/3/head or a missing ref
  // leaves the name undefined.
  const [, folder, name] = /^refs\/(heads|tags)\/(.+)$/.exec(ref ?? "") ?? [];
  if (!name) return undefined;
  return folder === "tags" ? { name, kind: "Tag", icon: Tag } : { name, kind: "Branch", icon: GitBranch };
}

/** The branch or tag that a run was for. */
export function RunRefBadge({ triggerRef }: { triggerRef: string | undefined }) {
  const ref = namedRef(triggerRef);
  if (!ref) return null;
  const { name, kind, icon: Icon } = ref;
  return (
    <Badge variant="outline" title={name} className="max-w-40">
      <Icon aria-hidden />
      <span className="sr-only">{kind}: </span>
      <Name>{name}</Name>
    </Badge>
  );
}

const LINK_CLASSES = buttonVariants({
  variant: "outline",
  size: "sm",
  className: "max-w-[min(11rem,100%)] min-w-0",
});

/** Leads to the pull request, branch or tag that a run was for. */
export function RunRefLink({
  run: { prRootId, branchRef },
  basePath,
  repoRelays,
}: {
  run: CiRunGroup;
  basePath: string;
  repoRelays: readonly string[];
}) {
  // The id is checked before it is encoded into an address; a malformed one falls through to the
  // branch or tag.
  if (prRootId && isHex64(prRootId)) {
    return (
      <Link to={`${basePath}/prs/${toNevent(prRootId, repoRelays.slice(0, 1))}`} className={LINK_CLASSES}>
        <GitPullRequest aria-hidden />
        PR
      </Link>
    );
  }
  const ref = namedRef(branchRef);
  if (!ref) return null;
  const { name, kind, icon: Icon } = ref;
  return (
    <Link
      to={commitsUrl(basePath, name)}
      title={name}
      aria-label={`${kind}: ${name}`}
      className={LINK_CLASSES}
    >
      <Icon aria-hidden />
      <Name>{name}</Name>
    </Link>
  );
}
