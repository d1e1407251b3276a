/*
 * Derives from the stored pull requests and their updates which of them stand on others, and which
 * merge bases must be looked up in git to tell whether that still holds. Each batch of events is
 * evaluated as a whole, with one judge of who may change items, so stacks and checks in a result
 * belong together.
 */
import type { Model } from "applesauce-core/event-store";
import { map } from "rxjs";
import { type RoleHistory, roleHistoryKey } from "@/events/authority/role-history";
import { judgeOfCode } from "@/events/authority/who-may-change-items";
import type { RepoCoordinate } from "@/events/coordinates";
import { PR_KIND, PR_UPDATE_KIND } from "@/events/event-kinds";
import { getPrTargetBranch } from "@/events/items/item-readers";
import { buildPrStackMap, getPrMergeBases, type PrStackMap } from "@/events/threads/pull-request-stacks";
import { calmly } from "@/lib/calmly";
import type { StackLandingCheck } from "./stack-landing";

const CHANGES_GATHERED_MS = 100;

interface PrChildren {
  /** As their merge bases tell: some may have landed long ago. */
  readonly stacks: PrStackMap;
  /**
   * Holds only children in the stack map whose merge base is known; the others can't be checked
   * against a branch.
   */
  readonly checks: readonly StackLandingCheck[];
}

/** Which pull requests of a repository seem to stand on others. */
export function prChildrenModel(
  coordinates: readonly RepoCoordinate[],
  roleHistory: RoleHistory,
): Model<PrChildren> {
  const judge = judgeOfCode({ roleHistory });
  return (store) =>
    store.timeline({ kinds: [PR_KIND, PR_UPDATE_KIND], "#a": [...coordinates] }).pipe(
      calmly(CHANGES_GATHERED_MS),
      map((events) => {
        const stacks = buildPrStackMap(events, coordinates, judge);
        const mergeBases = getPrMergeBases(events, coordinates, judge);
        const checks = events.flatMap((event) => {
          const mergeBase = stacks.has(event.id) && mergeBases.get(event.id);
          return mergeBase ? { childId: event.id, mergeBase, targetBranch: getPrTargetBranch(event) } : [];
        });
        return { stacks, checks };
      }),
    );
}
// The key has to cover both arguments, since the judge depends on the roles. Coordinates are
// joined in the order given, so callers must sort them to share one model.
prChildrenModel.getKey = (coordinates: readonly RepoCoordinate[], roleHistory: RoleHistory): string =>
  `${coordinates.join()} ${roleHistoryKey(roleHistory)}`;
