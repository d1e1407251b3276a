/*
 * Decides whether a planned change of membership may be signed by trying it out on the events at
 * hand. `preflightMembershipIntent` gathers what follows from the situation and the change into
 * one `Preflight`, passes it through the refusals, and only then has `buildReplacement` make the
 * template. The result is put in place of the actor's announcements and the repository is resolved
 * a second time. The views before and after then show whether roles, lead or branches would change
 * in a way that wasn't asked for. Each refusal ends the run, so the code after one relies on its
 * condition being met.
 */
import type { EventTemplate, NostrEvent } from "nostr-tools/pure";
import { analyzeAnnouncementRoles, listedRoleKeys } from "@/events/authority/announcement-roles";
import { refuseMembershipMutation } from "@/events/authority/membership-refusal";
import { relevantWarnings } from "@/events/authority/relevant-warnings";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveRepositoryView } from "@/events/authority/resolve-repository";
import { otherLeads } from "@/events/authority/succession";
import {
  buildAnnouncementWithRoles,
  earliestUniqueCommitOf,
  withCurrentTexts,
} from "@/events/repository/announcement-builder";
import { refsBeforeJoining } from "@/events/repository/before-joining";
import { type BranchesAfterChange, compareStates } from "@/events/repository/counting-state";
import { getStateRefs } from "@/events/repository/state-event";
import { listedTagValues } from "@/events/tag-values";
import { isDatedAhead, latestEventByPubkey } from "@/lib/newest-first";
import { objectIdOf } from "@/lib/ref-object";
import { sortedUnique, unique, without } from "@/lib/sets";
import { refuseUnclearEnd } from "./acceptance-announcement";
import {
  assertIntentRoleEffect,
  assertMembershipOutcome,
  type MembershipExpectation,
} from "./membership-outcome";
import {
  buildReplacement,
  type MembershipSituation,
  type PlannedChange,
  type Preflight,
} from "./membership-replacement";
import { invitingLead } from "./own-list";
import { recordsUnderLead } from "./records-under-lead";
import { rosterChangeOf } from "./roster-role-tags";
import { hasPriorRoleIntervals, invalidSelfDefersOf, onlyMaintainerSelfDefer } from "./self-defer-repair";
import { branchesAfterTeamChange, type TeamChange } from "./take-over-branches";
import { problemOfTwoRepositories } from "./two-repositories";

/** A change that may be signed, and what the repository must look like afterwards. */
export interface MembershipPlan extends TeamChange {
  readonly template: EventTemplate;
  /**
   * Taken from the view resolved after the simulated change. Its lists are sorted and without
   * duplicates, so equal sets of people give equal lists.
   */
  readonly expectation: MembershipExpectation;
  /** The announcement that it replaces: another one means that something changed meanwhile. */
  readonly replacedId: string | undefined;
  /**
   * Resolved with the simulated announcement, before anything is signed: it says what should come
   * out, not what the relays hold.
   */
  readonly after: RepositoryView;
}

/** Builds the announcement that makes the change, or refuses it. Nothing is signed or sent. */
export function preflightMembershipIntent(
  situation: MembershipSituation,
  change: PlannedChange,
): MembershipPlan {
  const { view, announcements, deletions } = situation;
  const { actor, intent } = change;
  const roster = rosterChangeOf(intent);
  const current = latestEventByPubkey(announcements);
  // For an acceptance the lead who invited the actor comes first, and the lead of the view is only
  // the fallback. With A leading the view and B as the inviting lead, accepting follows B, while
  // any other intent follows A.
  const lead =
    (intent.type === "accept" ? invitingLead(view, actor) : undefined) ?? view.leadResolution.leadMaintainer;
  const announced = current.get(actor);
  // Whoever joins with a repository of their own keeps what it was called.
  const own = announced && intent.type !== "accept" ? withCurrentTexts(announced, view) : announced;
  // `own` is the basis for the builders, no longer always the event as it was received: the texts
  // may have been brought up to date, and for a roster change the records may already name the
  // lead.
  const preflight: Preflight = {
    ...situation,
    ...change,
    roster,
    own: own && roster ? followingLead(own, lead, view, change.now) : own,
    lead,
    isMaintainer: view.confirmedMaintainers.includes(actor),
  };
  // `buildReplacement` reads the fields only on its way through a roster change. With another
  // intent they would be dropped without a word, so that is refused here.
  if (change.fields && !roster)
    refuseMembershipMutation(
      "membership_side_effect",
      "The settings can only be saved with a change of the maintainers that you make for others.",
    );
  refuseFaultyRecords(preflight);
  refuseUnclearEnds(preflight);
  const joining = joiningBy(preflight);
  refuseOtherRoots(preflight, joining, current);
  // This concerns only people who join by their own act. Whoever is invited by somebody else
  // answers for their colleagues when they accept.
  if (joining.includes(actor)) refuseToLeaveTeamBehind(preflight);

  const template = buildReplacement(preflight);
  const simulated = simulate(template, actor);
  // Checked on the simulated event and not on the old one, because settings saved together with a
  // roster change may add the first relay or take away the last.
  if (view.isPrivate && listedTagValues(simulated, "relays").length === 0)
    refuseMembershipMutation(
      "missing_private_relay_hint",
      "A private repository needs at least one relay. Add one in the settings first.",
    );
  const before = [...announcements, ...deletions];
  // All announcements of the actor go, not just the latest, so that no older one stands beside the
  // simulated one. The deletions stay on both sides, which leaves the actor's announcement as the
  // only difference between `before` and `after`.
  const after = [...announcements.filter(({ pubkey }) => pubkey !== actor), simulated, ...deletions];
  const resolved = resolveRepositoryView(after, view.selectedMaintainer, view.identifier);
  if (!resolved)
    refuseMembershipMutation("membership_side_effect", "The repository can’t be read after this change.");
  // This check holds for each intent, a repair included. The ones in the block below are passed
  // over by `repair-self-defer`, which may therefore change who belongs to the repository or which
  // branches count.
  assertIntentRoleEffect(preflight.own, simulated, intent, preflight.lead);
  const { addPubkeys: invited = [] } = roster ?? {};
  const teamChange = { self: actor, before: view, after: resolved, invited, states: situation.states };
  if (intent.type !== "repair-self-defer") {
    // Whoever leaves isn't kept by what two leads have left between them.
    const isLeaving = intent.type === "leave";
    const problem = isLeaving ? undefined : problemOfTwoRepositories(before, after, actor, view.identifier);
    if (problem !== undefined) refuseMembershipMutation("membership_side_effect", problem);
    assertMembershipOutcome(view, resolved, intent, actor);
    refuseToMoveBranches(teamChange);
  }

  return {
    ...teamChange,
    template,
    replacedId: preflight.own?.id,
    expectation: {
      actorPubkey: actor,
      intent,
      expectedMaintainers: sortedUnique(resolved.confirmedMaintainers),
      expectedModerators: sortedUnique(resolved.confirmedModerators),
      expectedInvitations: sortedUnique(resolved.invitedMaintainers),
      expectedModeratorInvitations: sortedUnique(resolved.invitedModerators),
      expectedActorActiveRoles: listedRoleKeys(simulated, preflight.lead),
      expectedLead: resolved.leadResolution.leadMaintainer,
    },
  };
}

/**
 * Whoever changes their list under another lead names that lead by it. A list from before there were roles, or one that
 * names a former lead, may lead to the repository only through those who are to go.
 */
function followingLead(
  own: NostrEvent,
  lead: string | undefined,
  view: RepositoryView,
  now: number,
): NostrEvent {
  // The lead counts as named only if there is exactly one M record and it is about them. With
  // records about A and B and A as the lead, the length is 2, so the list isn't taken as it is.
  const named = analyzeAnnouncementRoles(own).listedRoles.filter(({ role }) => role === "M");
  const isNamed = named.length === 1 && named[0]?.pubkey === lead;
  // The list is left alone without a lead, when it names the lead already, or when that lead isn't
  // among the other leads found for the author. Only what remains is rebuilt.
  if (lead === undefined || isNamed || !otherLeads(view, own.pubkey).includes(lead)) return own;
  const { tags } = buildAnnouncementWithRoles(own, recordsUnderLead(own, lead, view, now), now);
  // Only the tags change. The id stays that of the given event, so `replacedId` still points to
  // the announcement that gets replaced, though id and signature no longer match the content.
  return { ...own, tags };
}

/** Only shown to the code that works out who belongs to a repository; never signed, stored or sent. */
function simulate(template: EventTemplate, pubkey: string): NostrEvent {
  return { ...template, pubkey, id: "0".repeat(64), sig: "0".repeat(128) };
}

/**
 * Collects the faults that stand in the way of this change, then words the refusal by whose
 * records they are. Accepting and repairing count as mending, and so pass some faults of the
 * actor's own that stop inviting, removing or leaving.
 */
function refuseFaultyRecords({ view, actor, intent, roster }: Preflight): void {
  const mends = intent.type === "accept" || intent.type === "repair-self-defer";
  // From here on authors count, not single warnings: one relevant warning about somebody brings
  // all their other warnings into the filter below. People to be added are looked at even if none
  // of their warnings is relevant to the actor.
  const concerned = new Set([
    ...relevantWarnings(view, actor).map(({ author }) => author),
    ...(roster?.addPubkeys ?? []),
  ]);
  const blocking = view.repositoryHealth.filter((warning) => {
    // Nobody makes themselves irremovable by the faults of their own records.
    if (!concerned.has(warning.author) || roster?.removePubkeys.includes(warning.author)) return false;
    // An invalid self-defer blocks only its own author, and only while no later record supersedes
    // it. The actor can still accept or repair with one, but can't invite others.
    if (warning.code === "invalid-self-defer")
      return warning.author === actor && !warning.selfDefer.superseded && !mends;
    // A duplicate also blocks only its own author. Mending gets past it only if a self-defer
    // repair can settle it; a duplicate of another kind blocks even an acceptance.
    if (warning.code === "duplicate-role-record")
      return warning.author === actor && !(mends && warning.repairableBySelfDefer);
    // Faults with any other code block whoever of those concerned wrote them, even when the change
    // is meant to mend something.
    return true;
  });
  if (blocking.length > 0) {
    const authors = unique(blocking.map(({ author }) => author));
    // `others` is shorter than `authors` exactly when the actor is among the authors. With faults
    // by the actor and by A that is 1 against 2, so the actor is told to mend their own first;
    // with faults by A alone it is 1 against 1, and A is named.
    const others = authors.filter((author) => author !== actor);
    const doubled = blocking.find(
      (warning) => warning.code === "duplicate-role-record" && warning.author === actor && warning.subject,
    );
    refuseMembershipMutation(
      "history_conflict",
      doubled?.code === "duplicate-role-record"
        ? `Your own announcement has two records with the role ${doubled.role} about ${doubled.subject}. In advanced repair, add the times of the later one to the earlier one, and remove the later one.`
        : others.length < authors.length
          ? "Some role records in your own announcement are faulty. Mend them in advanced repair first."
          : `Some role records in the announcement of ${others.join(", ")} are faulty. Ask them to mend these in advanced repair, or remove them first.`,
    );
  }
}

/** Whoever joins again has to have left for certain. */
function refuseUnclearEnds({ view, actor, intent, own, now }: Preflight): void {
  // Applies only to an acceptance by somebody who has an announcement with invalid self-defers.
  // The steps below let through just one repairable record, without earlier intervals, and with a
  // known end if a later record supersedes it.
  if (intent.type !== "accept" || !own || invalidSelfDefersOf(view, actor).length === 0) return;
  const repairable = onlyMaintainerSelfDefer(view, actor);
  if (!repairable) refuseUnclearEnd("unsupported_existing_announcement");
  if (hasPriorRoleIntervals(view, actor, now) || repairable.selfDefer.hasPriorIntervals)
    refuseUnclearEnd("unsupported_role_effect_import");
  // A superseded record says that something came later. Without a proposed end nothing tells when
  // the role stopped, so a new start can't be set against it.
  if (repairable.selfDefer.superseded && repairable.selfDefer.proposedEnd === undefined)
    refuseUnclearEnd("history_conflict");
}

/**
 * A roster change decides this alone, even with an empty list: one that only removes people gives
 * `[]`, and the checks on joining have nothing to do. Without a roster the actor joins by
 * accepting or by continuing a role, while leaving or ending one gives `[]` too.
 */
function joiningBy({ actor, intent, roster }: Preflight): readonly string[] {
  const continues = intent.type === "repair-self-defer" && intent.repair.action === "continue";
  return roster?.addPubkeys ?? (intent.type === "accept" || continues ? [actor] : []);
}

/** Who joins must not bring along another repository that only has the same name. */
function refuseOtherRoots(
  { view, actor }: Preflight,
  joining: readonly string[],
  current: ReadonlyMap<string, NostrEvent>,
): void {
  // Announcements that name no first commit add nothing here, so the set may be empty, and then no
  // root can contradict it.
  const knownRoots = new Set(
    view.confirmedAnnouncements.flatMap((event) => earliestUniqueCommitOf(event) ?? []),
  );
  for (const target of joining) {
    const announcement = current.get(target);
    if (!announcement) continue;
    const root = earliestUniqueCommitOf(announcement);
    // Asked only after the target turned out to have an announcement. Maintainers who disagree
    // about the first commit therefore don't stop somebody who brings no copy of their own.
    if (knownRoots.size > 1)
      refuseMembershipMutation(
        "identity_conflict",
        `The maintainers name different first commits of this repository in their settings. Before ${target === actor ? "you" : target} can join, whoever is wrong has to correct that, or to be removed.`,
      );
    // With the known root a, a joining announcement with root b is refused, while one with root a
    // or without a root passes.
    if (root !== undefined && knownRoots.size === 1 && !knownRoots.has(root))
      refuseMembershipMutation(
        "identity_conflict",
        target === actor
          ? "You have another repository under this name: the two begin with different commits. To join here, delete yours first."
          : `${target} has another repository under this name: the two begin with different commits. To join here, they have to delete theirs first.`,
      );
  }
}

/** Whoever has colleagues in a copy of their own brings them along by naming the lead, in place of accepting. */
function refuseToLeaveTeamBehind({ view, announcements, deletions, actor, lead }: Preflight): void {
  // The same events, seen from the actor as the selected maintainer: this shows the team that
  // their own copy has by itself.
  const ownCopy = resolveRepositoryView([...announcements, ...deletions], actor, view.identifier);
  if (lead === undefined || !ownCopy?.confirmedMembers.includes(actor)) return; // no lead: that has to be mended first
  // Colleagues who already belong to the repository aren't left behind. If the copy has the actor,
  // A and B, and A is a member here, only B remains, which is enough to refuse.
  const others = without(ownCopy.confirmedMembers, [actor, ...view.confirmedMembers]);
  if (others.length === 0) return;
  const [verb, next] = ownCopy.confirmedMaintainers.includes(actor)
    ? ["maintain", ""]
    : ["moderate", ", then accept"];
  refuseMembershipMutation(
    "unsupported_existing_announcement",
    `You ${verb} a separate repository of this name with ${others.join(", ")}. To join this one, choose ${lead} as the lead in advanced repair${next}.`,
  );
}

/** Whether nothing goes with the last state but branches that its author had brought along when they joined. */
function takesOnlyBrought({ state, next }: BranchesAfterChange, own: NostrEvent): boolean {
  if (!state || !next) return false;
  const brought = new Set(refsBeforeJoining(own).map(([, id]) => id));
  // Compared from `next` to `state`, so `added` holds the names that only the last state has:
  // exactly those that would go. Anything removed or moved would mean that going back changes
  // other refs as well.
  const { added, removed, moved } = compareStates(next, state);
  const going = getStateRefs(state).filter(({ name }) => added.includes(name));
  // If the last state has main and x, and the next one has the same main but no x, this is true
  // when the object of x was among those brought along. Two equal states also give true, as
  // nothing goes.
  return removed.length + moved.length === 0 && going.every((ref) => brought.has(objectIdOf(ref)));
}

/** Who comes or goes must not move the branches: whoever makes the change has to be able to sign them as they are. */
function refuseToMoveBranches(change: TeamChange): void {
  const { self, before, after } = change;
  const branches = branchesAfterTeamChange(change);
  const { kind, state, next } = branches;
  const { leadMaintainer: lead } = before.leadResolution;
  // Advanced repair would let them go at once. Some git servers go back as well then, and the last push would be lost.
  const own = before.confirmedAnnouncements.find(({ pubkey }) => pubkey === self);
  // Judged by the resolved view rather than by the intent, so it holds however the actor stops
  // being a maintainer.
  const isLeaving = !after.confirmedMaintainers.includes(self);
  if (kind === "fall-back" && isLeaving && !(own && takesOnlyBrought(branches, own)))
    refuseMembershipMutation(
      "state_conflict",
      `You changed the branches last, and without you they would go back to an older state. You can leave once another maintainer has merged or pushed something${lead === undefined ? "" : `, or ask ${lead} to remove you, which works at once`}.`,
    );
  // Two cases are left to refuse: the next state is dated ahead, or the repository had no state so
  // far. A next state that isn't dated ahead may take the place of an existing one.
  if (kind !== "replaced" || !next || (state && !isDatedAhead(next))) return;
  const isOwn = next.pubkey === self;
  const ofOwn = isOwn
    ? "You have signed other branches of your own"
    : `${next.pubkey} has signed other branches of their own`;
  refuseMembershipMutation(
    "unsupported_existing_state",
    isDatedAhead(next)
      ? `${ofOwn} with a date that is still to come, which would replace those of the repository until then. ${isOwn ? "Delete your copy of it, and ask to be invited again." : "Once they have deleted their copy, this can be done."}`
      : `${ofOwn}, and nobody has signed those of the repository yet. Once a maintainer has merged or pushed something here, this can be done.`,
  );
}
