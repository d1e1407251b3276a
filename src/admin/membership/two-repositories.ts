import type { NostrEvent } from "nostr-tools/pure";
import { listedMaintainerPubkeys } from "@/events/authority/announcement-roles";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveCopyOf, resolveRepositoryView } from "@/events/authority/resolve-repository";
import { without } from "@/lib/sets";
import { waysToTakeOff } from "./membership-outcome";
import { mayEditRoster } from "./own-list";

/** What the copy of each person shows. */
type Copies = ReadonlyMap<string, RepositoryView>;

function readCopies(events: readonly NostrEvent[], identifier: string): Copies {
  const views = events.flatMap(({ pubkey }) => resolveRepositoryView(events, pubkey, identifier) ?? []);
  return new Map(views.map((view) => [view.selectedMaintainer, view]));
}

const leads = (copies: Copies, pubkey: string) =>
  copies.get(pubkey)?.leadResolution.leadMaintainer === pubkey;
const counts = (copies: Copies, pubkey: string, owner: string) =>
  copies.get(owner)?.confirmedMaintainers.includes(pubkey) === true;

/** Maintainers of somebody's copy who lead a repository without them: changes may have crossed, or others have gone. */
export function leadsApartIn(repo: RepositoryView): readonly string[] {
  const { selectedMaintainer: owner, confirmedMaintainers } = repo;
  const views = confirmedMaintainers.flatMap((pubkey) => resolveCopyOf(repo, pubkey) ?? []);
  const copies = new Map(views.map((view) => [view.selectedMaintainer, view]));
  return confirmedMaintainers.filter((pubkey) => leads(copies, pubkey) && !counts(copies, owner, pubkey));
}

interface LeadOfTwo {
  readonly lead: string;
  /** Of the other repository. */
  readonly owner: string;
}

/**
 * Who belongs to a copy follows from mutual lists, so somebody who leads a repository may also count in another one: what
 * they merge in the one replaces the branches in the other. That is sound only between a lead and their successor, who belong
 * to each other's team. Gives those who come to another team by a change, or keep counting in one from which they part.
 */
function findLeadsOfTwo(before: Copies, after: Copies, actor: string): LeadOfTwo[] {
  const people = [...after.keys()];
  const led = people.filter((pubkey) => leads(after, pubkey));
  // Whoever names another lead goes by that one's copy. Teams without a lead keep nobody else from joining somebody.
  const leaderless = without(people, led).filter(
    (pubkey) => counts(after, pubkey, pubkey) && after.get(pubkey)?.leadResolution.source !== "explicit",
  );
  const ledBefore = (pubkey: string) => {
    const copy = before.get(pubkey);
    return copy !== undefined && mayEditRoster(copy); // or is alone by an old list, which names no lead
  };
  return led.flatMap((lead) => {
    const owners = without([...led, ...(lead === actor ? leaderless : [])], [lead]);
    return owners
      .filter((owner) => {
        if (!counts(after, lead, owner)) return false;
        const isMutual = counts(after, owner, lead);
        // Whom the actor removes may stay through a colleague, who can only take them off afterwards.
        if (counts(before, lead, owner)) return owner !== actor && counts(before, owner, lead) && !isMutual;
        return !isMutual || (ledBefore(lead) && ledBefore(owner));
      })
      .map((owner) => ({ lead, owner }));
  });
}

/** Why somebody can't change their announcement like this, and what helps. */
export function problemOfTwoRepositories(
  before: readonly NostrEvent[],
  after: readonly NostrEvent[],
  actor: string,
  identifier: string,
): string | undefined {
  const copies = readCopies(before, identifier);
  const found = findLeadsOfTwo(copies, readCopies(after, identifier), actor);
  const first = found.find(({ lead }) => lead === actor) ?? found[0];
  if (!first) return undefined;
  const { lead, owner } = first;
  const withoutLead = (events: readonly NostrEvent[]) =>
    resolveRepositoryView(
      events.filter(({ pubkey }) => pubkey !== lead),
      owner,
      identifier,
    );
  const listOf = (pubkey: string) =>
    after.filter((event) => event.pubkey === pubkey).flatMap(listedMaintainerPubkeys);
  if (lead !== actor) {
    const home = withoutLead(before);
    // Whoever is about to follow another lead takes them off by that.
    const listing = home?.confirmedMaintainers.filter((pubkey) => listOf(pubkey).includes(lead)) ?? [];
    const ways = home && waysToTakeOff([lead], { ...home, confirmedMaintainers: listing }, owner);
    return `${lead} leads a repository of their own, and the two would become one by this. Ask ${lead} to open the copy of ${owner}, and to choose ${owner} as the lead in advanced repair there${ways && `, or ${ways}`}. Then try again.`;
  }
  // But for those on their list who belong there, they wouldn't.
  const listed = listOf(lead);
  const members = withoutLead(after)?.confirmedMaintainers ?? [];
  const links = members.filter((pubkey) => listed.includes(pubkey)).join(" and ");
  // Nobody can be chosen as the lead before they lead.
  const wayOn = leads(copies, actor)
    ? `Ask ${links} to open your copy of this repository, and to choose you as the lead in advanced repair there, or take them off your list.`
    : "Take them off your list first.";
  return `${links} would belong to another team as well, whose branches yours would replace. ${wayOn}`;
}
