import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveCopyOf } from "@/events/authority/resolve-repository";
import { ROLE_TAG_NAMES } from "@/events/authority/role-record";
import { otherLeads } from "@/events/authority/succession";
import { without } from "@/lib/sets";
import type { MembershipIntent } from "./membership-intent";

type Listings = Pick<RepositoryView, "maintainerEdges" | "leadResolution">;
type Standing = Pick<RepositoryView, "maintainerEdges" | "confirmedMaintainers" | "invitedMaintainers">;

function listBy({ maintainerEdges }: Pick<RepositoryView, "maintainerEdges">, author: string): string[] {
  return maintainerEdges.filter(({ from }) => from === author).map(({ to }) => to);
}

/** The lead, or whoever is alone and has named nobody yet. */
export function mayEditRoster(repo: RepositoryView, maintainer = repo.selectedMaintainer): boolean {
  const { confirmedMaintainers, confirmedAnnouncements, leadResolution } = repo;
  if (leadResolution.leadMaintainer !== undefined) return leadResolution.leadMaintainer === maintainer;
  const own = confirmedAnnouncements.find(({ pubkey }) => pubkey === maintainer);
  return (
    leadResolution.source === "none" &&
    confirmedMaintainers.length === 1 &&
    confirmedMaintainers[0] === maintainer &&
    listBy(repo, maintainer).length === 0 &&
    !own?.tags.some(([name = ""]) => ROLE_TAG_NAMES.has(name))
  );
}

/**
 * Whom a maintainer may take off their own list: the lead decides about everybody; others follow, where they still list
 * somebody whom the lead doesn't.
 */
export function removableBy(view: Listings, maintainer: string): readonly string[] {
  const { leadMaintainer: lead } = view.leadResolution;
  const own = listBy(view, maintainer);
  if (lead === undefined || lead === maintainer) return lead === undefined ? [] : own;
  const ofLead = [lead, ...listBy(view, lead)];
  return without(own, ofLead);
}

/** Who has left is invited again only by a role that starts anew: whoever still lists them doesn't ask for that. */
export function invitersOf(
  view: Pick<RepositoryView, "maintainerEdges" | "confirmedMaintainers" | "departedMaintainers">,
  invitee: string,
): readonly string[] {
  const hasLeft = view.departedMaintainers.includes(invitee);
  const offers = view.maintainerEdges.filter(
    ({ to, requiresFreshAcceptance }) => to === invitee && (requiresFreshAcceptance || !hasLeft),
  );
  return offers.map(({ from }) => from).filter((pubkey) => view.confirmedMaintainers.includes(pubkey));
}

/** Those of them who lead the repository by their own word: others may not name them yet. */
export function invitingLeads(view: RepositoryView, invitee: string): readonly string[] {
  const inviters = invitersOf(view, invitee);
  return otherLeads(view, invitee).filter((pubkey) => inviters.includes(pubkey));
}

/** The lead who invites somebody. With whom an answer named instead, the new member would go. */
export function invitingLead(view: RepositoryView, invitee: string): string | undefined {
  const leads = invitingLeads(view, invitee);
  const { leadMaintainer } = view.leadResolution;
  if (leadMaintainer !== undefined && invitersOf(view, invitee).includes(leadMaintainer))
    return leadMaintainer;
  return leads.length === 1 ? leads[0] : undefined;
}

/**
 * The copy in which a change is judged, since copies may disagree about who leads: that of whoever makes it, as the settings
 * show it, or that of the lead whose invitation they accept.
 */
export function copyToChange(
  repo: RepositoryView,
  actor: string,
  { type }: MembershipIntent,
): RepositoryView {
  if (type === "repair-self-defer" || repo.isPrivate) return repo; // only the copy on the page is admitted there
  const owner = type === "accept" ? invitingLead(repo, actor) : actor;
  return (owner !== undefined && resolveCopyOf(repo, owner)) || repo;
}

/** Whom a maintainer lists who holds the role or can take it up. Whoever has left can be invited again. */
export function invitedOrPresent(view: Standing, maintainer: string): readonly string[] {
  const standing = new Set([...view.confirmedMaintainers, ...view.invitedMaintainers]);
  return listBy(view, maintainer).filter((pubkey) => standing.has(pubkey));
}
