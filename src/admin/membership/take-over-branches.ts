import type { NostrEvent } from "nostr-tools/pure";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveCopyOf } from "@/events/authority/resolve-repository";
import { repoCoordinate } from "@/events/coordinates";
import { REPO_STATE_KIND } from "@/events/event-kinds";
import {
  branchesAfterChange,
  newestStateOf,
  type StandingBranches,
} from "@/events/repository/counting-state";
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

/** What somebody changes about who maintains a repository, or where its code is. */
export interface TeamChange {
  readonly self: string;
  readonly before: RepositoryView;
  readonly after: Pick<RepositoryView, "confirmedMaintainers" | "cloneUrls">;
  /** They may join next, with branches of their own. */
  readonly invited?: readonly string[];
  readonly states: readonly NostrEvent[];
}

export function branchesAfterTeamChange({ before, after, invited = [], states }: TeamChange) {
  const maintainers = [...after.confirmedMaintainers, ...invited];
  return branchesAfterChange(states, before.confirmedMaintainers, maintainers);
}

/**
 * The branches as somebody signs them before their new announcement, with which git servers look again at whose branches count;
 * nothing where they stay anyway, and all that stands on the servers was signed.
 */
export function branchesToSign(
  change: TeamChange,
  elsewhere: readonly PlacedRef[] = [],
  isEnoughBy = isColleagueEnough,
): StandingBranches | undefined {
  const { kind, state, next } = branchesAfterTeamChange(change);
  const isSigned = !state || state.pubkey === change.self || isEnoughBy(state.pubkey, change);
  if (elsewhere.length === 0 && kind === "stay" && isSigned) return undefined;
  // Whom the lead has yet to invite outdoes nobody, least of all with a date that is still to come.
  const rival = change.after.confirmedMaintainers.includes(change.self) ? next : undefined;
  return { state, elsewhere, rival, older: kind === "fall-back" ? next : undefined };
}

/** Whether the branches can go on as a colleague has signed them, who may go next. */
function isColleagueEnough(signer: string, { self, before, after, states }: TeamChange): boolean {
  const coming = without(after.confirmedMaintainers, before.confirmedMaintainers);
  if (newestStateOf(coming, states)) return false; // theirs would count then
  if (!before.confirmedMaintainers.includes(self)) return true;
  if (without(after.cloneUrls, before.cloneUrls).length > 0) return false; // new servers would know nothing of them
  // Who belongs here only through somebody whom they don't list has a copy of their own team, and servers go by that.
  return resolveCopyOf(before, self)?.confirmedMaintainers.includes(signer) !== false;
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
