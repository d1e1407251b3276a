import type { RepositoryView } from "@/events/authority/repository-view";
import { otherLeads } from "@/events/authority/succession";
import { without } from "@/lib/sets";

type Listings = Pick<RepositoryView, "maintainerEdges" | "leadResolution">;
type Standing = Pick<RepositoryView, "maintainerEdges" | "confirmedMaintainers" | "invitedMaintainers">;

function listBy({ maintainerEdges }: Pick<RepositoryView, "maintainerEdges">, author: string): string[] {
  return maintainerEdges.filter(({ from }) => from === author).map(({ to }) => to);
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

export function invitersOf(
  view: Pick<Standing, "maintainerEdges" | "confirmedMaintainers">,
  invitee: string,
): readonly string[] {
  const offers = view.maintainerEdges.filter(({ to }) => to === invitee);
  return offers.map(({ from }) => from).filter((pubkey) => view.confirmedMaintainers.includes(pubkey));
}

/** Those of them who lead the repository by their own word: others may not name them yet. */
export function invitingLeads(view: RepositoryView, invitee: string): readonly string[] {
  const inviters = invitersOf(view, invitee);
  return otherLeads(view, invitee).filter((pubkey) => inviters.includes(pubkey));
}

/** Whom a maintainer lists who holds the role or can take it up. Whoever has left can be invited again. */
export function invitedOrPresent(view: Standing, maintainer: string): readonly string[] {
  const standing = new Set([...view.confirmedMaintainers, ...view.invitedMaintainers]);
  return listBy(view, maintainer).filter((pubkey) => standing.has(pubkey));
}
