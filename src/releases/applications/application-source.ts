import { naddrEncode } from "nostr-tools/nip19";
import { parseUpstreamReference } from "@/admin/upstream/parse-upstream-reference";
import { decodeRepoCoordinate, type RepoCoordinate, toRepoCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import type { SoftwareApplication } from "@/events/software/software-records";

/** The repository that an application names as its source, when it is one of ours and no other git address. */
export function sourceCoordinate(source: string | undefined): RepoCoordinate | undefined {
  return toRepoCoordinate(parseUpstreamReference(source ?? "").upstream.repository);
}

/**
 * The repository whose commits and tags the releases are made of. An application may be linked to others besides: without
 * a word about its source, it is the one that it was linked to first.
 */
export function builtFrom({
  repository,
  repoCoords,
}: Pick<SoftwareApplication, "repository" | "repoCoords">): RepoCoordinate | undefined {
  return sourceCoordinate(repository) ?? repoCoords[0];
}

/** What an application names as its source when that is the repository with these coordinates. */
export function repositorySourceLink(
  coordinates: readonly RepoCoordinate[],
  relayHint: string | undefined,
): string | undefined {
  const repository = coordinates.map(decodeRepoCoordinate).find((decoded) => decoded !== undefined);
  return (
    repository &&
    naddrEncode({ ...repository, kind: REPO_ANNOUNCEMENT_KIND, relays: relayHint ? [relayHint] : [] })
  );
}
