import type { NostrEvent } from "nostr-tools/pure";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveCopyOf } from "@/events/authority/resolve-repository";
import { repoCoordinate } from "@/events/coordinates";
import { REPO_STATE_KIND } from "@/events/event-kinds";
import type { StandingBranches } from "@/events/repository/counting-state";
import { type PlacedRef, RepositoryStateFactory } from "@/events/repository/state-event";
import { shortCommitId } from "@/git/objects/commit-ids";
import type { OpenServers } from "@/git/push/read-refs-to-keep";
import { findOwnBranches } from "@/git/push/refs-on-servers";
import type { Action } from "@/identity/accounts/action-runner";
import { isDatedAhead } from "@/lib/newest-first";
import { unique, without } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { publicationGroups } from "@/nostr/outbox/publish-groups";
import { replaceEvent } from "@/nostr/read-before-write/replace-event";
import type { MembershipSituation } from "./membership-replacement";

/**
 * What somebody signs before their new announcement. With each one git servers look again at whose branches count, and go back
 * to older ones where somebody gone had pushed. New ones know nothing of that, nor of what a colleague pushed who goes next.
 */
export function branchesToTakeOver(
  repo: RepositoryView,
  self: string,
  latest: NostrEvent | undefined,
  /** What stands on the servers beside that. */
  elsewhere: readonly PlacedRef[],
  /** Where the code is from then on. */
  cloneUrls: readonly string[],
): StandingBranches | undefined {
  const isOfColleague = latest && latest.pubkey !== self && repo.confirmedMaintainers.includes(self);
  const isServerNew = without(cloneUrls, repo.cloneUrls).length > 0;
  // Who belongs here only through somebody whom they don't list has a copy of their own team, and servers go by that.
  const isUnknownThere =
    isOfColleague && resolveCopyOf(repo, self)?.confirmedMaintainers.includes(latest.pubkey) === false;
  return elsewhere.length > 0 || (isOfColleague && isServerNew) || isUnknownThere
    ? { state: latest, elsewhere, rival: latest }
    : undefined;
}

/**
 * Branches and tags that only the git servers of who joins have: these follow the repository from then on, and drop what it
 * doesn't name. Where it has others under such a name, the commit is added to it. Somebody whose own announcement still names
 * the lead joins as soon as they are invited.
 */
export async function findBranchesOfJoining(
  { view, announcements, states }: Pick<MembershipSituation, "view" | "announcements" | "states">,
  after: RepositoryView,
  standing: readonly PlacedRef[],
  openServers: OpenServers,
): Promise<PlacedRef[]> {
  const joining = without(after.confirmedMaintainers, view.confirmedMaintainers);
  const brought: PlacedRef[] = [];
  for (const own of announcements.filter(({ pubkey }) => joining.includes(pubkey))) {
    const signed = states.find(({ pubkey }) => pubkey === own.pubkey);
    const { onlyThere } = await findOwnBranches(own, signed, standing, view.cloneUrls, openServers);
    for (const ref of onlyThere) {
      const isTaken = [...standing, ...brought].some(({ name }) => name === ref.name);
      const name = `refs/${ref.name.slice("refs/".length)}-${shortCommitId(ref.commitId)}` as const;
      brought.push(isTaken ? { ...ref, name } : ref);
    }
  }
  return brought;
}

/** Signs the branches as they stand, which only counted because of somebody who goes. */
export function takeOverBranches(
  {
    identifier,
    selectedCoordinate,
    isPrivate,
  }: Pick<RepositoryView, "identifier" | "selectedCoordinate" | "isPrivate">,
  { state, elsewhere, servedHeadRef, rival }: StandingBranches,
): Action {
  return ({ self, sign, publish }) =>
    replaceEvent({
      address: { kind: REPO_STATE_KIND, pubkey: self, identifier },
      enough: async () => {}, // the relays were asked before
      make: async () => {
        const own = eventStore.getReplaceable(REPO_STATE_KIND, self, identifier);
        // A time that no clock shows is left to whoever signed it, and goes with them; also where they stay, and say the same.
        const isSaid = rival?.id === state?.id && elsewhere.length === 0;
        const outdone = [own, isSaid ? undefined : rival, state && !isDatedAhead(state) ? state : undefined];
        const event = await sign(
          await RepositoryStateFactory.takeOver(identifier, state, elsewhere, outdone, servedHeadRef),
        );
        // Who has just been invited to a private repository has no copy there, or a public one.
        const ofOwn = isPrivate ? [] : [repoCoordinate(self, identifier)];
        await publish(event, publicationGroups(event, unique([selectedCoordinate, ...ofOwn])));
      },
    });
}
