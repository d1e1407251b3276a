import { naddrEncode } from "nostr-tools/nip19";
import { parseUpstreamReference } from "@/admin/upstream/parse-upstream-reference";
import { decodeRepoCoordinate, type RepoCoordinate, toRepoCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";

/** The repository that an application names as its source, when it is one of ours and no other git address. */
export function sourceCoordinate(source: string | undefined): RepoCoordinate | undefined {
  return toRepoCoordinate(parseUpstreamReference(source ?? "").upstream.repository);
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
