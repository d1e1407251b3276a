import type { NostrEvent } from "nostr-tools/pure";
import { listedMaintainerPubkeys } from "@/events/authority/announcement-roles";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveRepositoryView } from "@/events/authority/resolve-repository";
import { without } from "@/lib/sets";
import { waysToTakeOff } from "./membership-outcome";

type Copies = ReadonlyMap<string, RepositoryView>;

/** What the copy of each person shows. */
function readCopies(events: readonly NostrEvent[], identifier: string): Copies {
  const views = events.flatMap(({ pubkey }) => resolveRepositoryView(events, pubkey, identifier) ?? []);
  return new Map(views.map((view) => [view.selectedMaintainer, view]));
}

const isLed = ({ selectedMaintainer, leadResolution }: RepositoryView) =>
  leadResolution.leadMaintainer === selectedMaintainer;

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
function findLeadsOfTwo(before: Copies, after: Copies): LeadOfTwo[] {
  const counts = (copies: Copies, pubkey: string, owner: string) =>
    copies.get(owner)?.confirmedMaintainers.includes(pubkey) === true;
  const copies = [...after.values()];
  const led = copies.filter(isLed);
  // Whoever names another lead goes by that one's copy.
  const leaderless = without(copies, led).filter(
    ({ selectedMaintainer, leadResolution }) =>
      leadResolution.source !== "explicit" && counts(after, selectedMaintainer, selectedMaintainer),
  );
  return led.flatMap(({ selectedMaintainer: lead }) =>
    [...led, ...leaderless].flatMap((copy) => {
      const { selectedMaintainer: owner } = copy;
      if (owner === lead || !counts(after, lead, owner)) return [];
      const isMutual = counts(after, owner, lead);
      const isFound = counts(before, lead, owner)
        ? counts(before, owner, lead) && !isMutual
        : isLed(copy) || !isMutual;
      return isFound ? { lead, owner } : [];
    }),
  );
}

/** Why somebody can't change their announcement like this, and what helps. */
export function problemOfTwoRepositories(
  before: readonly NostrEvent[],
  after: readonly NostrEvent[],
  actor: string,
  identifier: string,
): string | undefined {
  const found = findLeadsOfTwo(readCopies(before, identifier), readCopies(after, identifier));
  const first = found.find(({ lead }) => lead === actor) ?? found[0];
  if (!first) return undefined;
  const { lead, owner } = first;
  const withoutLead = (events: readonly NostrEvent[]) =>
    resolveRepositoryView(
      events.filter(({ pubkey }) => pubkey !== lead),
      owner,
      identifier,
    );
  if (lead !== actor) {
    const home = withoutLead(before);
    const ways = home && waysToTakeOff([lead], home, owner);
    return `${lead} leads a repository of their own, and the two would become one by this. Ask ${lead} to open the copy of ${owner}, and to choose ${owner} as the lead in advanced repair there${ways && `, or ${ways}`}. Then try again.`;
  }
  // But for those on their list who belong there, they wouldn't.
  const listed = after.filter(({ pubkey }) => pubkey === lead).flatMap(listedMaintainerPubkeys);
  const members = withoutLead(after)?.confirmedMaintainers ?? [];
  const links = members.filter((pubkey) => listed.includes(pubkey)).join(" and ");
  return `${links} would belong to another team as well, whose branches yours would replace. Ask ${links} to open your copy of this repository, and to choose ${actor} as the lead in advanced repair there, or take them off your list.`;
}
