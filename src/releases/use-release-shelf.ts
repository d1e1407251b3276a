/*
 * Joins the loaded software of a repository with the tags of its git refs into one memoised object
 * for the pages that show releases. The two sources load independently: software comes through
 * useRepositoryReleases, tags come from the state of the git pool, and either may arrive first.
 * The ids of the latest releases and the lookup by coordinate are worked out again whenever the
 * software, the tags, the base path or the relay hint change.
 */
import { useEffect, useMemo } from "react";
import { latestReleaseOf } from "@/events/software/release-selection";
import { SoftwareApplication, type SoftwareRelease } from "@/events/software/software-records";
import { type RepositoryGitPool, usePoolStatePart } from "@/git/pool/use-repository-git-pool";
import { groupBy } from "@/lib/group-by";
import { tagName } from "@/lib/ref-name";
import { toNevent } from "@/links/event-reference";
import { useRepoContext, useRepoRelays } from "@/repo/repo-context";
import { type ReleaseGitTag, releaseGitTags } from "./release-versions";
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

/**
 * Refs for which tagName gives undefined are never resolved here. A new refs value runs the effect
 * again, so tags that turn up later and are pending get their turn.
 */
function useReleaseGitTags(git: RepositoryGitPool): readonly ReleaseGitTag[] | undefined {
  const refs = usePoolStatePart(git, (state) => state.authoritativeRefs);
  const isSettled = usePoolStatePart(git, ({ health }) => health === "ok" || health === "degraded");
  const { pool } = git;
  useEffect(() => {
    if (!isSettled) return;
    for (const [ref, { isPending }] of refs)
      if (isPending && tagName(ref) !== undefined) void pool?.resolveRef(ref);
  }, [pool, refs, isSettled]);
  // Undefined stands for "not known yet", so a caller can tell it from a list that is empty.
  return useMemo(() => (isSettled ? releaseGitTags(refs) : undefined), [refs, isSettled]);
}

/**
 * An application without a latest release adds nothing, because flatMap flattens the empty array
 * away.
 */
function latestReleaseIds(releases: readonly SoftwareRelease[]): Set<string> {
  const byApplication = groupBy(releases, ({ applicationCoordinate }) => applicationCoordinate);
  return new Set([...byApplication.values()].flatMap((ofOne) => latestReleaseOf(ofOne)?.event.id ?? []));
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
      // The choice rests on instanceof, so a plain copy of an application would get the path of a
      // release.
      pathOf: (record) =>
        `${basePath}/releases/${record instanceof SoftwareApplication ? "apps/" : ""}${toNevent(record.event.id, relayHint ? [relayHint] : [])}`,
    }),
    [software, gitTags, basePath, relayHint],
  );
}
