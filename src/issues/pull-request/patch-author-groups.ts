import type { PatchEvent } from "@/events/items/patch-event";

/** What one person sent in one go. */
export interface PatchAuthorGroup {
  readonly pubkey: string;
  readonly createdAt: number;
  readonly patches: readonly [PatchEvent, ...PatchEvent[]];
  /** What the first of them stands on. */
  readonly baseCommitId: string | undefined;
}

/** How long after the first patch of a group others still belong to it, in seconds. */
const PATCH_GROUPING_WINDOW_S = 300;

/** Names the commit of a patch that doesn't say its id. */
export function patchCommitHash({ commitId, id }: PatchEvent): string {
  return commitId ?? id;
}

/** The commits of a series by who sent them and when; cover letters are none. */
export function groupPatchesByAuthor(series: readonly PatchEvent[]): PatchAuthorGroup[] {
  const groups: { patches: [PatchEvent, ...PatchEvent[]]; baseCommitId: string | undefined }[] = [];
  let previous: PatchEvent | undefined;
  for (const patch of series) {
    if (patch.isCoverLetter) continue;
    const group = groups.at(-1);
    const [first] = group?.patches ?? [];
    const belongs =
      first?.pubkey === patch.pubkey && patch.createdAt - first.createdAt <= PATCH_GROUPING_WINDOW_S;
    if (group && belongs) group.patches.push(patch);
    else
      groups.push({
        patches: [patch],
        baseCommitId: previous ? patchCommitHash(previous) : patch.parentCommitId,
      });
    previous = patch;
  }
  return groups.map((group) => ({
    ...group,
    pubkey: group.patches[0].pubkey,
    createdAt: group.patches[0].createdAt,
  }));
}
