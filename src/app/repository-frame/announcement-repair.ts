import {
  hasPriorRoleIntervals,
  hasUnrepairableDuplicateRoleRecord,
  invalidSelfDefersOf,
  onlyMaintainerSelfDefer,
} from "@/admin/membership/self-defer-repair";
import type { InvalidSelfDeferWarning, RepositoryHealthWarning } from "@/events/authority/announcement-roles";
import type { RepositoryView } from "@/events/authority/repository-view";
import { unique } from "@/lib/sets";

/** The record that accepting the open invitation would mend along the way, if there is no doubt about it. */
function selfDeferMendedByAcceptance(
  repo: RepositoryView,
  account: string,
  now: number,
): InvalidSelfDeferWarning | undefined {
  const warning = onlyMaintainerSelfDefer(repo, account);
  if (!warning || hasPriorRoleIntervals(repo, account, now)) return undefined;
  const { hasPriorIntervals, superseded, proposedEnd } = warning.selfDefer;
  return !hasPriorIntervals && (!superseded || proposedEnd !== undefined) ? warning : undefined;
}

export interface Invitation {
  /** To maintain the repository; otherwise the account moderates it already. */
  readonly isInvited: boolean;
  readonly inviters: readonly string[];
  readonly mendedSelfDefer: InvalidSelfDeferWarning | undefined;
  /** The account's own announcement doesn't say when its earlier role ended. */
  readonly isBlocked: boolean;
}

/** What the invitation banner offers; undefined for people whom it doesn't concern. */
export function invitationFor(repo: RepositoryView, account: string, now: number): Invitation | undefined {
  const isInvited = repo.invitedMaintainers.includes(account);
  if (!isInvited && !repo.confirmedModerators.includes(account)) return undefined;
  const edges = isInvited ? repo.maintainerEdges : repo.moderatorEdges;
  const offers = edges.filter(({ to }) => to === account);
  const mendedSelfDefer = hasUnrepairableDuplicateRoleRecord(repo, account)
    ? undefined
    : selfDeferMendedByAcceptance(repo, account, now);
  const hasUnclearEnd = invalidSelfDefersOf(repo, account).length > 0;
  return {
    isInvited,
    inviters: unique(offers.map(({ from }) => from)),
    mendedSelfDefer,
    isBlocked: isInvited && hasUnclearEnd && !mendedSelfDefer,
  };
}

export interface RepairChoice {
  readonly hasSelfDefers: boolean;
  /** The account's own record that comes first. */
  readonly repaired: InvalidSelfDeferWarning | undefined;
  readonly byAcceptance: boolean;
  /** Several records of the account are broken in the same way, so none can be chosen for it. */
  readonly isAmbiguous: boolean;
  readonly isBlockedByDuplicates: boolean;
  readonly hasOtherFaults: boolean;
  readonly needsAdvancedRepair: boolean;
}

function isMendedWithSelfDefer(warning: RepositoryHealthWarning): boolean {
  return (
    warning.code === "invalid-self-defer" ||
    (warning.code === "duplicate-role-record" && warning.repairableBySelfDefer)
  );
}

/** What is wrong with the repository's role records, and what the account can do about it. */
export function repairChoice(repo: RepositoryView, account: string | undefined, now: number): RepairChoice {
  const own = account === undefined ? [] : invalidSelfDefersOf(repo, account);
  const mended =
    account !== undefined && repo.invitedMaintainers.includes(account)
      ? selfDeferMendedByAcceptance(repo, account, now)
      : undefined;
  const repaired = mended ?? own[0];
  const isAmbiguous = own.filter(({ role }) => role === repaired?.role).length > 1;
  const otherFaults = repo.repositoryHealth.filter((warning) => !isMendedWithSelfDefer(warning));
  return {
    hasSelfDefers: invalidSelfDefersOf(repo).length > 0,
    repaired,
    byAcceptance: mended !== undefined,
    isAmbiguous,
    isBlockedByDuplicates: hasUnrepairableDuplicateRoleRecord(repo, account),
    hasOtherFaults: otherFaults.length > 0,
    needsAdvancedRepair: isAmbiguous || otherFaults.some(({ author }) => author === account),
  };
}
