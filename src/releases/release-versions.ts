import type { SoftwareApplication, SoftwareRelease } from "@/events/software/software-records";
import type { GitPoolState } from "@/git/pool/pool-state";
import { sortByVersion, withVersionPrefix } from "@/lib/version-order";

/** Tags are often named "v1.2.0" where the version is 1.2.0. */
export function normaliseVersion(version: string): string {
  return version.trim().replace(/^v(?=\d)/i, "");
}

export function releaseTitle(
  release: Pick<SoftwareRelease, "version" | "appId">,
  application: Pick<SoftwareApplication, "name"> | undefined,
  showApplication: boolean,
): string {
  const version = withVersionPrefix(release.version);
  return showApplication ? `${application?.name ?? release.appId} ${version}` : version;
}

export interface ReleaseGitTag {
  readonly name: string;
  readonly commitId: string;
}

/** The tags of a repository, or why there are none yet: git servers may be slow, or silent. */
export type KnownGitTags = readonly ReleaseGitTag[] | "reading" | "unread";

/** The tags of commits, the newest version first. Undefined while it is still being read what one of them stands for. */
export function releaseGitTags(
  refs: GitPoolState["authoritativeRefs"],
): readonly ReleaseGitTag[] | undefined {
  const tags: ReleaseGitTag[] = [];
  for (const [ref, found] of refs) {
    const name = /^refs\/tags\/(.+)/.exec(ref)?.[1];
    if (name === undefined) continue;
    if (found.isPending) return undefined;
    if (!found.isUnread && !found.targetType) tags.push({ name, commitId: found.commitId });
  }
  return sortByVersion(tags);
}

type ReleaseGitTagMatch =
  { readonly status: "missing-tag" } | { readonly status: "match" | "mismatch"; readonly tag: ReleaseGitTag };

/** Whether the repository's tag for this version is on the commit that the release says it was built from. */
export function matchReleaseGitTag(
  version: string,
  commit: string,
  tags: readonly ReleaseGitTag[],
): ReleaseGitTagMatch {
  const bare = normaliseVersion(version);
  const candidates = tags.filter(({ name }) => normaliseVersion(name) === bare);
  const tag = candidates.find(({ name }) => name === version) ?? candidates[0];
  if (!tag) return { status: "missing-tag" };
  return { status: tag.commitId.toLowerCase() === commit.toLowerCase() ? "match" : "mismatch", tag };
}
