/*
 * Finds which invited maintainers' copies of a repository an item was sent to, and holds the words
 * that sentences use for such items.
 */
import { useMemo } from "react";
import {
  groupMaintainerInvitations,
  type MaintainerInvitationGroup,
} from "@/events/authority/maintainer-invitations";
import type { RepositoryView } from "@/events/authority/repository-view";
import { decodeRepoCoordinate, type RepoCoordinate } from "@/events/coordinates";
import { unique } from "@/lib/sets";

/** What people send to a repository, as sentences name it. */
export const ATTRIBUTION_ITEM_LABELS = {
  issue: { singular: "issue", plural: "issues" },
  "pull request": { singular: "PR", plural: "PRs" },
  patch: { singular: "patch", plural: "patches" },
  "pull request or patch": { singular: "PR", plural: "PRs" },
  workflow: { singular: "workflow", plural: "workflows" },
} as const;

export type AttributionItem = keyof typeof ATTRIBUTION_ITEM_LABELS;

/** The invited maintainers whose copies an item was sent to, by those who answer together. */
export function addressedMaintainerGroups(
  repo: RepositoryView,
  repoCoords: readonly RepoCoordinate[],
): MaintainerInvitationGroup[] {
  // The identifier must match and the owner must be invited. For a repository "docs" that invites
  // B, the coordinate B/docs yields B, while B/wiki and the copy of someone uninvited yield
  // nothing, as does a coordinate that doesn't decode.
  const addressed = repoCoords.flatMap((coordinate) => {
    const parts = decodeRepoCoordinate(coordinate);
    return parts?.identifier === repo.identifier && repo.invitedMaintainers.includes(parts.pubkey)
      ? parts.pubkey
      : [];
  });
  return addressed.length === 0 ? [] : groupMaintainerInvitations(repo, unique(addressed));
}

export function useAddressedMaintainerGroups(
  repo: RepositoryView,
  repoCoords: readonly RepoCoordinate[],
): MaintainerInvitationGroup[] {
  // Compared as text, an equal list in a new array doesn't cause the groups to be computed again.
  const key = JSON.stringify(repoCoords);
  return useMemo(() => addressedMaintainerGroups(repo, JSON.parse(key)), [repo, key]);
}
