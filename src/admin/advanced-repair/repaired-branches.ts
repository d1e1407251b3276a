import type { NostrEvent } from "nostr-tools/pure";
import { standingAnnouncements } from "@/events/authority/maintainer-graph";
import { peopleOfRepository } from "@/events/authority/people-of-repository";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveRepositoryView } from "@/events/authority/resolve-repository";
import { isRole } from "@/events/authority/role-record";
import { canLeadOwnAgain } from "@/events/authority/succession";
import { REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import { getRepoCloneUrls, getRepoRelays } from "@/events/repository/announcement";
import { refsBeforeJoining } from "@/events/repository/before-joining";
import {
  type BranchesAfterChange,
  branchesAfterChange,
  newestStateOf,
  type StandingBranches,
} from "@/events/repository/counting-state";
import { getStateRefs, type PlacedRef } from "@/events/repository/state-event";
import { withTags } from "@/events/tag-values";
import { findEarlierStates } from "@/git/push/earlier-states";
import { type OpenServers, readRefsToKeep } from "@/git/push/read-refs-to-keep";
import { findLeftBehind, findNewestVersions, findOwnBranches } from "@/git/push/refs-on-servers";
import { latestEventByPubkey, unixNow } from "@/lib/newest-first";
import { shortRefName } from "@/lib/ref-name";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import { unique, without } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { findRepositoryStates } from "@/nostr/loaders/current-replaceable";
import { askRelays } from "@/nostr/read-before-write/ask-relays";
import { branchesToSign } from "../membership/take-over-branches";
import { problemOfTwoRepositories } from "../membership/two-repositories";

/** What other role records of one person do to the branches of the repository, and to their own. */
export interface RepairedBranches {
  /** To be signed in the person's own name first: without that, others would count, now or once somebody goes. */
  readonly takeOver: StandingBranches | undefined;
  /** They lead a repository of their own again, with the branches as before they joined another one, where that is known. */
  readonly ownAgain: "as-before" | "as-signed-last" | undefined;
  /** The records go out before that: until then, another team may go by what the person signs. */
  readonly areRecordsFirst: boolean;
  /** The person was the last to sign, and can't do so for those who stay. */
  readonly fallBack: BranchesAfterChange | undefined;
  /** Branches and tags of who comes, which their git servers drop. */
  readonly dropped: readonly { readonly pubkey: string; readonly names: readonly string[] }[];
  /** Of these, what is on no server of the repository. */
  readonly onlyThere: readonly string[];
  /** Branches and tags that are only on git servers which the repository names no longer. */
  readonly leftBehind: readonly string[];
  /** What the own git servers of somebody lack who leads apart from a team that they don't belong to. */
  readonly toPush: readonly string[];
  /** Why the records can't be published: somebody would count in two repositories. */
  readonly problem: string | undefined;
  /** Too few git servers tell what somebody gone had pushed. */
  readonly isUnread: boolean;
}

interface RepairedTeam {
  readonly before: RepositoryView;
  readonly after: RepositoryView;
  /** What those see afterwards with whom the person has maintained the repository. */
  readonly left: RepositoryView | undefined;
  /** The announcements of those whose git servers begin to follow this team. */
  readonly coming: readonly NostrEvent[];
  readonly problem: string | undefined;
  /** For whom what the person signs counts from then on: another team may still go by it as well. */
  readonly countingIn: readonly (readonly string[])[];
  /** What the person signs counts for this team, or for nobody yet. */
  readonly maySign: boolean;
  readonly isOwnAgain: boolean;
}

/** The team that the person belongs to after the repair, and as it is now: that of their lead, or the one they lead. */
function repairedTeam(
  repo: RepositoryView,
  announcement: NostrEvent,
  simulated: NostrEvent,
  named: readonly NostrEvent[],
): RepairedTeam | undefined {
  const { pubkey } = announcement;
  const known = latestEventByPubkey([...standingAnnouncements(repo), ...named]);
  const others = [...known.values()].filter((event) => event.pubkey !== pubkey);
  const resolve = (own: NostrEvent, of: string) =>
    resolveRepositoryView([...others, own], of, repo.identifier);
  // Also a lead who doesn't name them yet, or has no role records.
  const lead = resolve(simulated, pubkey)?.leadResolution.path.at(-1);
  const home = lead !== undefined && known.has(lead) ? lead : pubkey;
  // Who begins to lead goes on from where the team has its branches that they belong to now.
  const isParting = home === pubkey && repo.confirmedMaintainers.includes(pubkey);
  const before = isParting ? repo : resolve(announcement, home);
  const after = resolve(simulated, home);
  const colleagues = without(repo.confirmedMaintainers, [pubkey]);
  const { leadMaintainer: formerLead = colleagues[0] } = repo.leadResolution;
  const colleague = formerLead === pubkey ? colleagues[0] : formerLead;
  if (!before || !after) return undefined;
  // Also of whom nobody there has invited yet: their git servers follow whom they name as the lead.
  const coming = without([...after.confirmedMaintainers, pubkey], before.confirmedMaintainers);
  const isIn = ({ confirmedMaintainers }: RepositoryView) => confirmedMaintainers.includes(pubkey);
  const countingIn = others
    .flatMap((event) => resolve(simulated, event.pubkey) ?? [])
    .filter(isIn)
    .map(({ confirmedMaintainers }) => confirmedMaintainers);
  const { deletedAnnouncementTimestamps } = repo; // only events that stand were resolved
  return {
    before: { ...before, deletedAnnouncementTimestamps },
    after,
    left: isParting && colleague !== undefined ? resolve(simulated, colleague) : after,
    coming: [...others, announcement].filter((event) => coming.includes(event.pubkey)),
    problem: problemOfTwoRepositories(
      [...others, announcement],
      [...others, simulated],
      pubkey,
      repo.identifier,
    ),
    countingIn,
    maySign: isIn(after) || (coming.includes(pubkey) && countingIn.length === 0),
    isOwnAgain: home === pubkey && canLeadOwnAgain(resolve(announcement, pubkey)),
  };
}

const STATES_MS = 5_000;
/** For the lead, their colleagues, and whom these brought in. */
const MOST_ROUNDS = 3;

/** The page knows neither the copies of people whom only the new records name, nor what branches they signed. */
async function readNamed(
  repo: RepositoryView,
  { pubkey, tags }: NostrEvent,
): Promise<Record<"announcements" | "states", readonly NostrEvent[]>> {
  const named = tags.flatMap(([name, subject]) => (isRole(name) && subject ? [subject] : []));
  const announcementOf = (person: string) =>
    eventStore.getReplaceable(REPO_ANNOUNCEMENT_KIND, person, repo.identifier);
  const kinds = [REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND];
  const announcementsOf = (people: readonly string[]) =>
    people.flatMap((person) => announcementOf(person) ?? []);
  let people: string[] = [];
  let found = unique([pubkey, ...named, ...repo.discoveryPubkeys]);
  // Their colleagues may have signed branches too.
  for (let round = 0; round < MOST_ROUNDS && found.length > people.length; round++) {
    people = found;
    const ofOthers = repo.isPrivate ? [] : announcementsOf(people).flatMap(getRepoRelays);
    const relays = normalizeRelayUrlList([...repo.relays, ...ofOthers]);
    const { events } = await askRelays(relays, [{ kinds, authors: people, "#d": [repo.identifier] }], {
      deadline: Date.now() + STATES_MS,
      retryCount: 0,
      isEnough: ({ size }) => size >= relays.length,
    });
    for (const event of events) eventStore.add(event);
    found = unique([
      ...people,
      ...named.flatMap((person) => [...peopleOfRepository(person, announcementOf)]),
    ]);
  }
  return { announcements: announcementsOf(people), states: findRepositoryStates(repo.identifier, people) };
}

/** What the git servers of somebody who comes have beside the branches of the repository. */
interface ForeignBranches {
  readonly pubkey: string;
  readonly kept: readonly PlacedRef[];
  readonly dropped: readonly PlacedRef[];
  /** What is on no server of the repository, and isn't kept. */
  readonly onlyThere: readonly PlacedRef[];
}

async function readForeignBranches(
  announcement: NostrEvent,
  states: readonly NostrEvent[],
  standing: ReadonlyMap<string, PlacedRef>,
  { before, after }: RepairedTeam,
  openServers: OpenServers,
): Promise<ForeignBranches> {
  const { pubkey } = announcement;
  const { differing, onlyThere } = await findOwnBranches(
    announcement,
    states.find((state) => state.pubkey === pubkey),
    [...standing.values()],
    before.cloneUrls,
    openServers,
  );
  // Who begins to lead goes on with what their servers have beside the team's branches, or built on them.
  const standingThere = differing.flatMap(({ name }) => standing.get(name) ?? []);
  const newest =
    pubkey === after.selectedMaintainer
      ? await findNewestVersions(
          unique([...differing, ...standingThere]),
          getRepoCloneUrls(announcement),
          openServers,
        )
      : [];
  const kept = without(newest, standingThere);
  const isGone = ({ name }: PlacedRef) => newest.every((ref) => ref.name !== name);
  const dropped = differing.filter((ref) => !standing.has(ref.name) && isGone(ref));
  return { pubkey, kept, dropped, onlyThere: onlyThere.filter(isGone) };
}

const NO_RECORD_LEFT =
  "You were the last to sign the branches, and nothing would tell any more that you maintained the repository: the next merge would take away what you pushed. Keep the record about you, and end it; if there is none, choose the lead on this page first. Or wait: once another maintainer has merged or pushed something, this can be done.";

const shortName = ({ name }: PlacedRef) => shortRefName(name);

export async function readRepairedBranches(
  repo: RepositoryView,
  announcement: NostrEvent,
  simulated: NostrEvent,
  openServers: OpenServers,
): Promise<RepairedBranches> {
  const { pubkey } = announcement;
  const nothing = {
    takeOver: undefined,
    ownAgain: undefined,
    areRecordsFirst: false,
    fallBack: undefined,
    dropped: [],
    onlyThere: [],
    leftBehind: [],
    toPush: [],
    problem: undefined,
    isUnread: false,
  };
  const { announcements, states } = await readNamed(repo, simulated);
  const team = repairedTeam(repo, announcement, simulated, announcements);
  if (!team) return nothing;
  const { problem } = team;
  if (problem !== undefined) return { ...nothing, problem };
  if (team.isOwnAgain) {
    // Signed anew, since their git servers have followed the lead whom they had joined. What they pushed there may be known only
    // to other relays, so it is dated today.
    const last = newestStateOf([pubkey], states);
    const refs = refsBeforeJoining(announcement);
    const isTold = refs.length > 0;
    const state = last && { ...withTags(last, isTold ? refs : last.tags), created_at: unixNow() };
    return {
      ...nothing,
      takeOver: state && { state, elsewhere: [], rival: undefined },
      ownAgain: isTold ? "as-before" : "as-signed-last",
      areRecordsFirst: true,
    };
  }
  const after = team.after.confirmedMaintainers;
  const before = team.before.confirmedMaintainers;
  const isOfTeam = before.includes(pubkey);
  const change = branchesAfterChange(states, before, after);
  const { state: latest } = change;
  // The next merge keeps what somebody pushed who is gone only as long as their records tell that they belonged here. Whoever
  // carries a repository on that nobody maintains goes by its git servers.
  const { left } = team;
  const isGoing =
    left !== undefined && left.confirmedMaintainers.length > 0 && !left.confirmedMaintainers.includes(pubkey);
  const isLastToSign =
    isGoing &&
    latest?.pubkey === pubkey &&
    branchesAfterChange(states, before, left.confirmedMaintainers).kind !== "stay";
  if (isLastToSign && !findEarlierStates(left).ofTeam.includes(latest))
    return { ...nothing, problem: NO_RECORD_LEFT };
  const elsewhere = await readRefsToKeep(team.before, latest, openServers).catch(() => undefined);
  const standing = new Map(
    [...(latest ? getStateRefs(latest) : []), ...(elsewhere ?? [])].map((ref) => [ref.name, ref]),
  );
  const foreign = await Promise.all(
    team.coming.map((event) => readForeignBranches(event, states, standing, team, openServers)),
  );
  const ofComing = foreign.flatMap(({ kept }) => kept);
  // Without a state, each git server keeps what it has. Signing only what they agree on would take away the rest.
  const isAgreed = ofComing.length > 0 && foreign.every(({ dropped }) => dropped.length === 0);
  if (!latest && standing.size === 0 && !isAgreed) return { ...nothing, isUnread: elsewhere === undefined };

  // What counts must not hang on who goes next, so whoever changes their records signs the branches anew. While others go by
  // that as well, who have merged something since, only what would be lost is signed.
  const isBetween = team.countingIn.some((maintainers) => newestStateOf(maintainers, states) !== latest);
  const isToSign = team.maySign && (change.kind !== "stay" || !isBetween);
  // The repository names the git servers of its people. Whoever parts from it pushes by themselves what their own lack.
  const staying = isGoing && !after.includes(pubkey) ? left.cloneUrls : team.after.cloneUrls;
  const going = without(team.before.cloneUrls, staying);
  const missing = await findLeftBehind([...standing.values()], going, staying, openServers);
  const signed = branchesToSign(
    { self: pubkey, ...team, states },
    [...new Map([...(elsewhere ?? []), ...ofComing].map((ref) => [ref.name, ref])).values()],
    () => false,
  );
  return {
    // Whom the lead has yet to invite signs them too: what they had signed before would count as soon as they are.
    takeOver: isToSign ? signed : undefined,
    ownAgain: undefined,
    areRecordsFirst: !isOfTeam || change.kind === "stay",
    fallBack: change.kind === "fall-back" && !after.includes(pubkey) ? change : undefined,
    dropped: foreign.flatMap(({ pubkey, dropped }) =>
      dropped.length > 0 ? { pubkey, names: unique(dropped.map(shortName)) } : [],
    ),
    onlyThere: unique(foreign.flatMap(({ onlyThere }) => onlyThere.map(shortName))),
    leftBehind: isOfTeam ? missing.map(shortName) : [],
    toPush: isOfTeam ? [] : missing.map(shortName),
    problem,
    isUnread: elsewhere === undefined,
  };
}
