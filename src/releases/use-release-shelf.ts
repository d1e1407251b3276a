import { useMemo } from "react";
import { SoftwareApplication, type SoftwareRelease } from "@/events/software/software-records";
import { type RepositoryGitPool, usePoolStatePart } from "@/git/pool/use-repository-git-pool";
import { compareVersions } from "@/lib/version-order";
import { toNevent } from "@/links/event-reference";
import { useRepoContext, useRepoRelays } from "@/repo/repo-context";
import type { ReleaseGitTag } from "./release-versions";
import { type LoadedReleases, useRepositoryReleases } from "./use-repository-releases";

/** The software of the repository with what its pages show beside it. */
export interface ReleaseShelf {
  readonly software: LoadedReleases;
  readonly applicationByCoordinate: ReadonlyMap<string, SoftwareApplication>;
  /** The newest release of each application that is meant for everybody. */
  readonly latestIds: ReadonlySet<string>;
  /** Undefined as long as nobody has told them. */
  readonly gitTags: readonly ReleaseGitTag[] | undefined;
  readonly pathOf: (record: SoftwareApplication | SoftwareRelease) => string;
}

/** The newest version first. */
function useReleaseGitTags(git: RepositoryGitPool): readonly ReleaseGitTag[] | undefined {
  const refs = usePoolStatePart(git, (state) => state.authoritativeRefs);
  const isSettled = usePoolStatePart(git, ({ health }) => health === "ok" || health === "degraded");
  return useMemo(() => {
    if (!isSettled) return undefined;
    const tags: ReleaseGitTag[] = [];
    for (const [ref, { commitId }] of refs) {
      const name = /^refs\/tags\/(.+)/.exec(ref)?.[1];
      if (name) tags.push({ name, commitId });
    }
    return tags.sort((a, b) => compareVersions(a.name, b.name));
  }, [refs, isSettled]);
}

export function latestReleaseIds(releases: readonly SoftwareRelease[]): Set<string> {
  const latest = new Map<string, string>();
  for (const { channel, applicationCoordinate, event } of releases) {
    if (channel === "main" && !latest.has(applicationCoordinate)) latest.set(applicationCoordinate, event.id);
  }
  return new Set(latest.values());
}

export function useReleaseShelf(): ReleaseShelf {
  const { repo, git, itemRelays, basePath } = useRepoContext();
  const [relayHint] = useRepoRelays();
  const software = useRepositoryReleases(repo, itemRelays.repoRelayGroup, itemRelays.isPrivate);
  const gitTags = useReleaseGitTags(git);
  return useMemo(
    () => ({
      software,
      gitTags,
      applicationByCoordinate: new Map(software.applications.map((found) => [found.coordinate, found])),
      latestIds: latestReleaseIds(software.releases),
      pathOf: (record) =>
        `${basePath}/releases/${record instanceof SoftwareApplication ? "apps/" : ""}${toNevent(record.event.id, relayHint ? [relayHint] : [])}`,
    }),
    [software, gitTags, basePath, relayHint],
  );
}
