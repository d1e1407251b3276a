import { groupBy } from "@/lib/group-by";
import { unique } from "@/lib/sets";
import type { RepositoryView } from "./repository-view";
import { readCopy } from "./resolve-repository";

/** Invited people who answer together, since they maintain a repository of the same name with each other. */
export interface MaintainerInvitationGroup {
  readonly members: readonly string[];
  /** The invited people who led to this group. */
  readonly referencedMaintainers: readonly string[];
  readonly leadMaintainer?: string;
  readonly hasAnnouncement: boolean;
  readonly requestingMaintainers: readonly string[];
  readonly recipientMaintainers: readonly string[];
}

/** Nobody asks a crowd: whoever names more people than this has others see none of them, unless they lead. */
const MOST_ASKED_BY_ONE = 10;

function invitedInEarnest({
  invitedMaintainers,
  confirmedMaintainers,
  maintainerEdges,
  leadResolution,
}: RepositoryView): string[] {
  const offers = maintainerEdges.filter(
    ({ from, to }) => confirmedMaintainers.includes(from) && invitedMaintainers.includes(to),
  );
  const counts = groupBy(offers, ({ from }) => from);
  const meant = offers.filter(
    ({ from }) =>
      from === leadResolution.leadMaintainer || (counts.get(from)?.length ?? 0) <= MOST_ASKED_BY_ONE,
  );
  return invitedMaintainers.filter((pubkey) => meant.some(({ to }) => to === pubkey));
}

export function groupMaintainerInvitations(
  view: RepositoryView,
  invited: readonly string[] = invitedInEarnest(view),
): MaintainerInvitationGroup[] {
  const announcements = new Map(view.discoveredAnnouncements.map((event) => [event.pubkey, event]));
  const people = new Set(announcements.keys());
  const roster = { identifier: view.identifier, people, announcements, deletedAt: new Map() };

  const found = new Map<
    string,
    { members: readonly string[]; referenced: string[]; lead?: string; hasAnnouncement: boolean }
  >();
  for (const pubkey of invited) {
    const { team, leadResolution } = readCopy(roster, pubkey);
    const answering = [...team.maintainers].filter((member) => view.invitedMaintainers.includes(member));
    const hasAnnouncement = announcements.has(pubkey);
    const members = answering.includes(pubkey) ? answering : [pubkey, ...answering];
    const key = `${hasAnnouncement ? "repository" : "invitation"}:${members.toSorted().join(",")}`;
    const known = found.get(key);
    if (known) known.referenced.push(pubkey);
    else {
      const lead = leadResolution.leadMaintainer;
      found.set(key, {
        members,
        referenced: [pubkey],
        hasAnnouncement,
        ...(lead && { lead }),
      });
    }
  }

  return [...found.values()].map(({ members, referenced, lead, hasAnnouncement }) => {
    const edges = view.maintainerEdges.filter(
      ({ from, to }) => view.confirmedMaintainers.includes(from) && members.includes(to),
    );
    const requesters = unique(edges.map(({ from }) => from));
    const recipients = unique(edges.map(({ to }) => to));
    return {
      members,
      referencedMaintainers: referenced,
      hasAnnouncement,
      ...(lead && { leadMaintainer: lead }),
      requestingMaintainers: requesters.length > 0 ? requesters : [view.selectedMaintainer],
      recipientMaintainers: recipients.length > 0 ? recipients : referenced.slice(0, 1),
    };
  });
}
