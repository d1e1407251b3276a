import type { EventTemplate, NostrEvent } from "nostr-tools/pure";
import {
  analyzeAnnouncementRoles,
  type InvalidSelfDeferWarning,
  listedRoleKeys,
} from "@/events/authority/announcement-roles";
import { refuseMembershipMutation } from "@/events/authority/membership-refusal";
import { relevantWarnings } from "@/events/authority/relevant-warnings";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveRepositoryView } from "@/events/authority/resolve-repository";
import { closeRoleRecordTag, parseValidRoleRecord } from "@/events/authority/role-record";
import { timeToSpeak } from "@/events/authority/speaking-announcement";
import {
  earliestUniqueCommitOf,
  replacementAnnouncementTemplate,
  withCurrentTexts,
} from "@/events/repository/announcement-builder";
import { listedTagValues, tagValues } from "@/events/tag-values";
import type { GraspServiceEndpoint } from "@/lib/grasp-service-address";
import { isDatedAhead, latestEventByPubkey, newestEventOf } from "@/lib/newest-first";
import { sortedUnique, unique } from "@/lib/sets";
import { buildAcceptanceAnnouncement, refuseUnclearEnd } from "./acceptance-announcement";
import type { MembershipIntent } from "./membership-intent";
import {
  assertIntentRoleEffect,
  assertMembershipOutcome,
  findAlteredRights,
  type MembershipExpectation,
} from "./membership-outcome";
import { invitedOrPresent, removableBy } from "./own-list";
import {
  buildChangedRosterTags,
  buildRosterRoleTags,
  type RosterChange,
  rosterChangeOf,
} from "./roster-role-tags";
import { hasPriorRoleIntervals, invalidSelfDefersOf, onlyMaintainerSelfDefer } from "./self-defer-repair";
import { buildSelfDeferRepair } from "./self-defer-repair-template";

/** What is known of the repository, read from its relays just before the change. */
export interface MembershipSituation {
  readonly view: RepositoryView;
  readonly announcements: readonly NostrEvent[];
  readonly states: readonly NostrEvent[];
  readonly deletions: readonly NostrEvent[];
}

export interface PlannedChange {
  /** Who changes their announcement. */
  readonly actor: string;
  readonly intent: MembershipIntent;
  /** The settings saved together with a new roster, in place of those of the announcement. */
  readonly fields?: Pick<EventTemplate, "content" | "tags"> | undefined;
  readonly graspServers: readonly GraspServiceEndpoint[];
  /** In Unix seconds. */
  readonly now: number;
}

/** A change that may be signed, and what the repository must look like afterwards. */
export interface MembershipPlan {
  readonly template: EventTemplate;
  readonly expectation: MembershipExpectation;
  /** The announcement that it replaces: another one means that something changed meanwhile. */
  readonly replacedId: string | undefined;
  readonly after: RepositoryView;
}

interface Preflight extends MembershipSituation, PlannedChange {
  readonly roster: RosterChange | undefined;
  readonly own: NostrEvent | undefined;
  readonly lead: string | undefined;
  readonly isMaintainer: boolean;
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
  const own = current.get(actor);
  const preflight: Preflight = {
    ...situation,
    ...change,
    roster,
    own: own && withCurrentTexts(own, view),
    lead: view.leadResolution.leadMaintainer,
    isMaintainer: view.confirmedMaintainers.includes(actor),
  };
  refuseFaultyRecords(preflight);
  refuseJoiningOfOthers(preflight, current);

  const template = buildReplacement(preflight);
  const simulated = simulate(template, actor);
  if (view.isPrivate && listedTagValues(simulated, "relays").length === 0)
    refuseMembershipMutation(
      "missing_private_relay_hint",
      "A private repository needs at least one relay. Add one in the settings first.",
    );
  const resolveFor = (pubkey: string, events: readonly NostrEvent[]) =>
    resolveRepositoryView([...events, ...deletions], pubkey, view.identifier);
  const after = [...announcements.filter(({ pubkey }) => pubkey !== actor), simulated];
  const resolved = resolveFor(view.selectedMaintainer, after);
  if (!resolved)
    refuseMembershipMutation("membership_side_effect", "The repository can’t be read after this change.");
  assertIntentRoleEffect(preflight.own, simulated, intent, preflight.lead);
  if (intent.type !== "repair-self-defer") {
    assertMembershipOutcome(view, resolved, intent, actor);
    refuseOtherBranches(preflight, resolved);
    refuseAlteredRights(preflight, resolved, template.created_at, (lead) =>
      [announcements, after].map((events) => resolveFor(lead, events)),
    );
  }

  return {
    template,
    replacedId: preflight.own?.id,
    after: resolved,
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

/** Only shown to the code that works out who belongs to a repository; never signed, stored or sent. */
function simulate(template: EventTemplate, pubkey: string): NostrEvent {
  return { ...template, pubkey, id: "0".repeat(64), sig: "0".repeat(128) };
}

function refuseFaultyRecords({ view, actor, intent, roster, own, now }: Preflight): void {
  const mends = intent.type === "accept" || intent.type === "repair-self-defer";
  const concerned = new Set([
    ...relevantWarnings(view, actor).map(({ author }) => author),
    ...(roster?.addPubkeys ?? []),
  ]);
  const blocking = view.repositoryHealth.filter((warning) => {
    // Nobody makes themselves irremovable by the faults of their own records.
    if (!concerned.has(warning.author) || roster?.removePubkeys.includes(warning.author)) return false;
    if (warning.code === "invalid-self-defer")
      return warning.author === actor && !warning.selfDefer.superseded && !mends;
    if (warning.code === "duplicate-role-record")
      return warning.author === actor && !(mends && warning.repairableBySelfDefer);
    return true;
  });
  if (blocking.length > 0) {
    const authors = unique(blocking.map(({ author }) => author));
    const others = authors.filter((author) => author !== actor);
    refuseMembershipMutation(
      "history_conflict",
      others.length < authors.length
        ? "Some role records in your own announcement are faulty. Mend them in advanced repair first."
        : `Some role records in the announcement of ${others.join(", ")} are faulty. Ask them to mend these in advanced repair, or remove them first.`,
    );
  }

  if (intent.type !== "accept" || !own || invalidSelfDefersOf(view, actor).length === 0) return;
  const repairable = onlyMaintainerSelfDefer(view, actor);
  if (!repairable) refuseUnclearEnd("unsupported_existing_announcement");
  if (hasPriorRoleIntervals(view, actor, now) || repairable.selfDefer.hasPriorIntervals)
    refuseUnclearEnd("unsupported_role_effect_import");
  if (repairable.selfDefer.superseded && repairable.selfDefer.proposedEnd === undefined)
    refuseUnclearEnd("history_conflict");
}

/** Who joins must not bring along another repository, or the members of one. */
function refuseJoiningOfOthers(preflight: Preflight, current: ReadonlyMap<string, NostrEvent>): void {
  const { view, announcements, deletions, actor, intent, roster, fields } = preflight;
  const continues = intent.type === "repair-self-defer" && intent.repair.action === "continue";
  const joining = roster?.addPubkeys ?? (intent.type === "accept" || continues ? [actor] : []);
  const knownRoots = new Set(
    view.confirmedAnnouncements.flatMap((event) => earliestUniqueCommitOf(event) ?? []),
  );
  for (const target of joining) {
    const announcement = current.get(target);
    if (!announcement) continue;
    const root = earliestUniqueCommitOf(announcement);
    if (knownRoots.size > 1)
      refuseMembershipMutation(
        "identity_conflict",
        `The maintainers name different first commits of this repository in their settings. Before ${target} can join, whoever is wrong has to correct that, or to be removed.`,
      );
    if (root !== undefined && knownRoots.size === 1 && !knownRoots.has(root))
      refuseMembershipMutation(
        "identity_conflict",
        `${target} has announced another repository under this name: the two begin with different commits. It has to be deleted before they can join here.`,
      );
    const own = resolveRepositoryView([...announcements, ...deletions], target, view.identifier);
    if (!own?.confirmedMaintainers.includes(target) || own.componentId === view.componentId) continue;
    if (target === actor)
      refuseMembershipMutation(
        "unsupported_existing_announcement",
        "You maintain a separate repository of this name. To join this one, choose its lead in advanced repair.",
      );
    refuseMembershipMutation(
      "unsupported_component_join",
      `${target} maintains a separate repository of this name. To invite them all the same, add a record with the role m about them in advanced repair. When they accept, they read how to join the two.`,
    );
  }
  if (fields && !roster)
    refuseMembershipMutation(
      "membership_side_effect",
      "The settings can only be saved with a change of the maintainers that you make for others.",
    );
}

/** The branches stand where the newest state of a maintainer says: who comes or goes must not move them. */
function refuseOtherBranches({ view, states, roster }: Preflight, resolved: RepositoryView): void {
  const newestOf = (maintainers: readonly string[]) =>
    newestEventOf(states.filter(({ pubkey }) => maintainers.includes(pubkey)));
  const current = newestOf(view.confirmedMaintainers);
  const later = newestOf([...resolved.confirmedMaintainers, ...(roster?.addPubkeys ?? [])]);
  if (current?.id === later?.id) return;
  if (current && !resolved.confirmedMaintainers.includes(current.pubkey))
    refuseMembershipMutation(
      "state_conflict",
      `The branches stand where ${current.pubkey} signed them last, and would go back to an older state. Once another maintainer has merged or pushed something, this can be done. In advanced repair it can be done at once.`,
    );
  refuseMembershipMutation(
    "unsupported_existing_state",
    `${later?.pubkey} has signed other branches of their own since, which would replace those of the repository. Once a maintainer has merged or pushed something here, this can be done.`,
  );
}

/** Who joins changes nobody else's past. */
function refuseAlteredRights(
  preflight: Preflight,
  resolved: RepositoryView,
  changedAt: number,
  beforeAndAfter: (lead: string) => readonly (RepositoryView | undefined)[],
): void {
  const { view, actor, own, intent, roster, lead = actor } = preflight;
  const missingIn = (people: readonly string[], others: readonly string[]) =>
    people.filter((pubkey) => !others.includes(pubkey));
  const joining = roster?.addPubkeys ?? (intent.type === "accept" ? [actor] : []);
  if (joining.length === 0) return;
  // Whom the lead had removed and a colleague kept had no say about issues.
  const gained = missingIn(resolved.confirmedMaintainers, missingIn(view.confirmedMaintainers, joining));
  const [before, after] = beforeAndAfter(lead);
  if (!before || !after) return;
  const from = roster ? startAfterLeaving(preflight, roster.addPubkeys) : changedAt;
  const altered = findAlteredRights(before, after, {
    from,
    gained,
    lost: [...(roster?.removePubkeys ?? []), ...missingIn(view.confirmedMembers, resolved.confirmedMembers)],
  });
  if (altered.length === 0) return;
  const others = missingIn(gained, joining);
  const advice =
    others.length > 0
      ? `${others.join(", ")} would join at the same time: remove them first, or ask ${lead} to.`
      : !own
        ? `Ask ${lead} to look through the records about ${altered.join(", ")} in advanced repair.`
        : roster
          ? `To go on all the same, open advanced repair, add a record with the role m about ${joining.join(", ")} from ${from} on, and see there what changes.`
          : `To go on all the same, open advanced repair, add the time ${from} at the end of the record with the role m about yourself, and see there what changes.`;
  refuseMembershipMutation(
    "history_conflict",
    `What ${altered.join(", ")} decided in this repository would count differently, so nothing was changed. ${advice}`,
  );
}

function buildReplacement(preflight: Preflight): EventTemplate {
  const { intent, roster } = preflight;
  if (roster) return buildRosterReplacement(preflight, roster);
  if (intent.type === "repair-self-defer") return buildRepair(preflight, intent);
  return intent.type === "accept" ? buildAcceptance(preflight) : buildLeaving(preflight);
}

/** When a new role starts for people who may have laid down an earlier one: they can't have left after that. */
function startAfterLeaving({ announcements, now }: Preflight, pubkeys: readonly string[]): number {
  const ends = announcements
    .filter(({ pubkey }) => pubkeys.includes(pubkey))
    .flatMap((event) => analyzeAnnouncementRoles(event).roleRecords)
    .filter(({ author, subject, isOpenEnded }) => subject === author && !isOpenEnded)
    .map(({ boundaries }) => Number(boundaries.at(-1)))
    .filter((end) => !isDatedAhead({ created_at: end }, now));
  return Math.max(now, ...ends.map((end) => end + 1));
}

function buildRosterReplacement(
  preflight: Preflight,
  { addPubkeys, removePubkeys }: RosterChange,
): EventTemplate {
  const { view, actor, own, lead, isMaintainer, fields } = preflight;
  const refuse: (reason: string) => never = (reason) =>
    refuseMembershipMutation("membership_side_effect", reason);
  if (!isMaintainer || !own) refuse("You are no maintainer of this repository any more.");
  if (addPubkeys.length + removePubkeys.length === 0) refuse("Nobody was chosen to be invited or removed.");
  for (const list of [addPubkeys, removePubkeys])
    if (unique(list).length < list.length) refuse("Somebody was chosen twice.");
  const inBoth = addPubkeys.find((pubkey) => removePubkeys.includes(pubkey));
  if (inBoth) refuse(`${inBoth} can’t be invited and removed at once.`);
  if ([...addPubkeys, ...removePubkeys].includes(actor)) refuse("You can’t invite or remove yourself.");
  const removable = removableBy(view, actor);
  const isOthersToDecide =
    lead === undefined ? removePubkeys.length > 0 : lead !== actor && addPubkeys.length > 0;
  if (isOthersToDecide || !removePubkeys.every((pubkey) => removable.includes(pubkey)))
    refuseMembershipMutation(
      "unsupported_lead_transition",
      lead === undefined
        ? "This repository has no lead, who alone removes maintainers. To become its lead, choose that in advanced repair."
        : lead === actor
          ? "Somebody who was chosen to be removed is not on your list any more."
          : `Only the lead invites and removes maintainers: ask ${lead}.`,
    );
  const present = invitedOrPresent(view, actor);
  const known = addPubkeys.find((pubkey) => present.includes(pubkey));
  if (known) refuse(`${known} is invited already.`);
  if (fields) {
    const identifiers = tagValues(fields, "d");
    if (identifiers.length !== 1 || identifiers[0] !== view.identifier)
      refuseMembershipMutation(
        "identity_conflict",
        `The repository has to keep its identifier ${view.identifier}.`,
      );
  }
  const start = startAfterLeaving(preflight, addPubkeys);
  const roleTags = buildChangedRosterTags(own, { addPubkeys, removePubkeys }, preflight, start);
  const time = fields ? timeToSpeak(view.updatedAt, start) : start;
  return replacementAnnouncementTemplate({ ...own, ...fields }, roleTags, time);
}

function buildAcceptance(preflight: Preflight): EventTemplate {
  const { view, announcements, deletions, actor, own, lead, graspServers, now } = preflight;
  if (!view.invitedMaintainers.includes(actor))
    refuseMembershipMutation(
      "membership_side_effect",
      "You are not invited any more. Ask the lead to invite you again.",
    );
  if (lead === undefined || lead === actor)
    refuseMembershipMutation(
      "unsupported_lead_transition",
      "This repository has no lead whose invitation could be accepted. Ask who invited you to become its lead first.",
    );
  const time = Math.max(now, offeredAt(view, actor, now));
  const ownCopy = resolveRepositoryView([...announcements, ...deletions], actor, view.identifier);
  return buildAcceptanceAnnouncement({ view, own, ownCopy, invitee: actor, lead, graspServers }, time);
}

/**
 * When the role starts that others gave somebody, whose answer can't come before it. The clock of whoever gave it may run
 * some minutes ahead.
 */
function offeredAt({ roleHistory }: RepositoryView, holder: string, now: number): number {
  const starts = roleHistory.resolvedRecords
    .filter(({ subject, isOpenEnded }) => subject === holder && isOpenEnded)
    .map(({ boundaries }) => Number(boundaries.at(-1) ?? 0));
  return Math.max(0, ...starts.filter((start) => !isDatedAhead({ created_at: start }, now)));
}

function buildRepair(
  { view, actor, own, now }: Preflight,
  intent: Extract<MembershipIntent, { type: "repair-self-defer" }>,
): EventTemplate {
  const refuse: (reason: string) => never = (reason) => refuseMembershipMutation("history_conflict", reason);
  const { role, repair } = intent;
  const warning: InvalidSelfDeferWarning | undefined = invalidSelfDefersOf(view, actor).find(
    (each) => each.role === role,
  );
  if (!own || !warning) refuse("There is nothing to repair any more in your announcement.");
  const { superseded, proposedEnd } = warning.selfDefer;
  if (repair.action === "continue" && superseded)
    refuse("A later record of yours says how this role went on. End it instead.");
  if (repair.action === "end" && proposedEnd !== undefined && repair.boundary !== proposedEnd)
    refuse("A later record of yours says when this role ended. Reload the page to see the time.");
  return buildSelfDeferRepair(own, intent, now);
}

function buildLeaving({ view, actor, own, lead, isMaintainer, now }: Preflight): EventTemplate {
  if (!own || !(isMaintainer || view.confirmedModerators.includes(actor)))
    refuseMembershipMutation("membership_side_effect", "You have no role in this repository any more.");
  if (lead === undefined || lead === actor)
    refuseMembershipMutation(
      "unsupported_lead_transition",
      "The lead can’t leave. Hand over the lead first: advanced repair says how.",
    );
  const time = Math.max(now, offeredAt(view, actor, now));
  const roleTags = buildRosterRoleTags(own, [lead], lead, time).map((tag) => {
    const record = tag[0] === "o" ? parseValidRoleRecord(actor, tag) : undefined;
    return record?.subject === actor ? closeRoleRecordTag(record, time) : tag;
  });
  return replacementAnnouncementTemplate(own, roleTags, time);
}
