import type { InvalidSelfDeferWarning } from "@/events/authority/announcement-roles";
import type { RepositoryView } from "@/events/authority/repository-view";
import { isMaintainerRole } from "@/events/authority/role-record";

type HealthView = Pick<RepositoryView, "repositoryHealth" | "departedMaintainers" | "roleHistory">;

/** The person's own role records that end in "defer", which only records about others may. */
export function invalidSelfDefersOf(
  { repositoryHealth }: Pick<RepositoryView, "repositoryHealth">,
  pubkey?: string,
): InvalidSelfDeferWarning[] {
  return repositoryHealth.filter(
    (warning): warning is InvalidSelfDeferWarning =>
      warning.code === "invalid-self-defer" && (pubkey === undefined || warning.author === pubkey),
  );
}

/** The one of them that stands for a maintainer role; none when there are several. */
export function onlyMaintainerSelfDefer(
  view: Pick<RepositoryView, "repositoryHealth">,
  pubkey: string,
): InvalidSelfDeferWarning | undefined {
  const [only, ...others] = invalidSelfDefersOf(view, pubkey).filter(({ role }) => isMaintainerRole(role));
  return others.length === 0 ? only : undefined;
}

/** Earlier role intervals that accepting or repairing a role would bring into force without anybody's wish. */
export function hasPriorRoleIntervals(view: HealthView, pubkey: string, time: number): boolean {
  const repairable = onlyMaintainerSelfDefer(view, pubkey);
  const { authorHistories, resolvedRecords } = view.roleHistory;
  // An offer that was taken back before it was answered never was a role.
  const hasAnswered = authorHistories.some(({ author }) => author === pubkey);
  return (
    invalidSelfDefersOf(view, pubkey).some(
      (warning) =>
        !warning.selfDefer.superseded && warning !== repairable && warning.selfDefer.lastValidStart >= time,
    ) ||
    view.departedMaintainers.includes(pubkey) ||
    (hasAnswered &&
      resolvedRecords.some(({ subject, boundaries }) => subject === pubkey && boundaries.length >= 2))
  );
}

export function hasUnrepairableDuplicateRoleRecord(
  { repositoryHealth }: Pick<RepositoryView, "repositoryHealth">,
  pubkey: string | undefined,
): boolean {
  return repositoryHealth.some(
    (warning) =>
      warning.code === "duplicate-role-record" && warning.author === pubkey && !warning.repairableBySelfDefer,
  );
}
