import { unique } from "@/lib/sets";
import { groupRepositoryComponents } from "./repository-components";
import type { RepositoryView } from "./repository-view";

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

export function groupMaintainerInvitations(
  view: RepositoryView,
  invited: readonly string[] = view.invitedMaintainers,
): MaintainerInvitationGroup[] {
  const announcements = new Map(view.discoveredAnnouncements.map((event) => [event.pubkey, event]));
  const { graphs, groups } = groupRepositoryComponents(view.dTag, announcements);

  const found = new Map<
    string,
    { members: readonly string[]; referenced: string[]; lead?: string; hasAnnouncement: boolean }
  >();
  for (const pubkey of invited) {
    const own = graphs.get(pubkey);
    const coMaintainers = groups.get(pubkey)?.confirmedMaintainers ?? [];
    const answering = coMaintainers.filter((member) => view.invitedMaintainers.includes(member));
    const members = answering.includes(pubkey) ? answering : [pubkey, ...answering];
    const key = `${own ? "repository" : "invitation"}:${members.toSorted().join(",")}`;
    const known = found.get(key);
    if (known) known.referenced.push(pubkey);
    else {
      const lead = own?.leadResolution.leadMaintainer;
      found.set(key, {
        members,
        referenced: [pubkey],
        hasAnnouncement: own !== undefined,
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
