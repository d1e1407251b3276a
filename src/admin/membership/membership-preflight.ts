import type { EventTemplate, NostrEvent } from "nostr-tools/pure";
import {
  type InvalidSelfDeferWarning,
  listedMaintainerPubkeys,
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
import { buildAcceptanceAnnouncement } from "./acceptance-announcement";
import type { MembershipIntent } from "./membership-intent";
import {
  assertAcceptanceKeepsRights,
  assertIntentRoleEffect,
  assertMembershipOutcome,
  type MembershipExpectation,
} from "./membership-outcome";
import { buildRosterRoleTags, type RosterChange, rosterChangeOf } from "./roster-role-tags";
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
  readonly expectedCloneUrls: readonly string[];
  readonly expectedRelayUrls: readonly string[];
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
      "A private repository announcement must include at least one relay hint.",
    );
  const resolveFor = (pubkey: string, events: readonly NostrEvent[]) =>
    resolveRepositoryView([...events, ...deletions], pubkey, view.identifier);
  const after = [...announcements.filter(({ pubkey }) => pubkey !== actor), simulated];
  const resolved = resolveFor(view.selectedMaintainer, after);
  refuseImmediateConfirmation(preflight, resolved);
  assertIntentRoleEffect(preflight.own, simulated, intent, preflight.lead, preflight.isMaintainer);
  if (intent.type !== "repair-self-defer") assertMembershipOutcome(view, resolved, intent, actor);
  if (!resolved)
    refuseMembershipMutation(
      "membership_side_effect",
      "The repaired announcement has no resolvable repository view.",
    );
  if (intent.type === "accept" && preflight.lead !== undefined) {
    const before = resolveFor(preflight.lead, announcements);
    const later = resolveFor(preflight.lead, after);
    const mendsOwnInterval = onlyMaintainerSelfDefer(view, actor) !== undefined;
    if (before && later)
      assertAcceptanceKeepsRights(before, later, actor, template.created_at, mendsOwnInterval);
  }

  return {
    template,
    replacedId: preflight.own?.id,
    expectedCloneUrls: sortedUnique(resolved.cloneUrls),
    expectedRelayUrls: sortedUnique(resolved.relays),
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
  if (blocking.length > 0)
    refuseMembershipMutation(
      "history_conflict",
      `Repository health warnings must be reconciled first: ${blocking.map(({ code }) => code).join(", ")}.`,
    );

  if (intent.type !== "accept" || !own) return;
  const repairable = onlyMaintainerSelfDefer(view, actor);
  const hasEarlierRole = hasPriorRoleIntervals(view, actor, now);
  if (repairable && hasEarlierRole) refuseEarlierRole(actor);
  if (repairable?.selfDefer.hasPriorIntervals)
    refuseMembershipMutation(
      "unsupported_role_effect_import",
      "The invalid self-maintainer record contains earlier intervals that acceptance cannot make authoritative.",
    );
  if (repairable?.selfDefer.superseded && repairable.selfDefer.proposedEnd === undefined)
    refuseMembershipMutation(
      "history_conflict",
      "The invalid self-maintainer interval has multiple possible signed successor boundaries.",
    );
  if (!repairable)
    refuseMembershipMutation(
      "unsupported_existing_announcement",
      `Invitee ${actor} already has a same-identifier announcement that requires full reconciliation.`,
    );
}

function refuseEarlierRole(invitee: string): never {
  return refuseMembershipMutation(
    "unsupported_role_effect_import",
    `Invitee ${invitee} has a prior role interval that could make historical role-scoped effects authoritative.`,
  );
}

/** Who joins must not bring along branches, another repository, or the members of one. */
function refuseJoiningOfOthers(preflight: Preflight, current: ReadonlyMap<string, NostrEvent>): void {
  const { view, announcements, deletions, states, actor, intent, roster, fields } = preflight;
  const continues = intent.type === "repair-self-defer" && intent.repair.action === "continue";
  const joining = roster?.addPubkeys ?? (intent.type === "accept" || continues ? [actor] : []);
  for (const pubkey of joining)
    if (states.some((state) => state.pubkey === pubkey))
      refuseMembershipMutation(
        "unsupported_existing_state",
        `Target ${pubkey} already authored repository state that requires full before-and-after reconciliation.`,
      );

  const knownRoots = new Set(
    view.confirmedAnnouncements.flatMap((event) => earliestUniqueCommitOf(event) ?? []),
  );
  for (const target of joining) {
    const announcement = current.get(target);
    if (!announcement) continue;
    const root = earliestUniqueCommitOf(announcement);
    if (knownRoots.size > 1 || (root !== undefined && knownRoots.size === 1 && !knownRoots.has(root)))
      refuseMembershipMutation(
        "identity_conflict",
        `The target coordinate's earliest-unique-commit identity differs from ${view.selectedCoordinate}.`,
      );
    const own = resolveRepositoryView([...announcements, ...deletions], target, view.identifier);
    if (own?.confirmedMaintainers.includes(target) && own.componentId !== view.componentId)
      refuseMembershipMutation(
        "unsupported_component_join",
        `The target ${target} already roots another active ${view.identifier} component.`,
      );
  }
  if (fields && !roster)
    refuseMembershipMutation(
      "membership_side_effect",
      "Announcement fields can only be combined with a roster update.",
    );
}

/** An invitation must wait for its answer: one that was given to an earlier invitation doesn't count. */
function refuseImmediateConfirmation(
  { view, roster }: Preflight,
  resolved: RepositoryView | undefined,
): void {
  for (const pubkey of roster?.addPubkeys ?? [])
    if (!view.confirmedMaintainers.includes(pubkey) && resolved?.confirmedMaintainers.includes(pubkey))
      refuseMembershipMutation(
        "unsupported_immediate_confirmation",
        `Adding ${pubkey} would confirm their standing acknowledgement immediately and requires full confirmation preflight.`,
      );
}

function buildReplacement(preflight: Preflight): EventTemplate {
  const { intent, roster } = preflight;
  if (roster) return buildRosterReplacement(preflight, roster);
  if (intent.type === "repair-self-defer") return buildRepair(preflight, intent);
  return intent.type === "accept" ? buildAcceptance(preflight) : buildLeaving(preflight);
}

/** Whether the branches stand where this maintainer signed them: without them, an older state would count again. */
function signedBranchesLast({ view, states }: Preflight, maintainer: string): boolean {
  const ofMaintainers = states.filter(({ pubkey }) => view.confirmedMaintainers.includes(pubkey));
  return newestEventOf(ofMaintainers)?.pubkey === maintainer;
}

function buildRosterReplacement(
  preflight: Preflight,
  { addPubkeys, removePubkeys }: RosterChange,
): EventTemplate {
  const { view, actor, own, lead, isMaintainer, fields, now } = preflight;
  const refuse: (reason: string) => never = (reason) =>
    refuseMembershipMutation("membership_side_effect", reason);
  const refuseLead: (reason: string) => never = (reason) =>
    refuseMembershipMutation("unsupported_lead_transition", reason);
  if (!isMaintainer || !own) refuse(`Actor ${actor} is not a current maintainer.`);
  if (addPubkeys.length + removePubkeys.length === 0) refuse("The roster update has no changes.");
  for (const list of [addPubkeys, removePubkeys])
    if (unique(list).length < list.length) refuse("The roster update contains a duplicate target.");
  const inBoth = addPubkeys.find((pubkey) => removePubkeys.includes(pubkey));
  if (inBoth) refuse(`Target ${inBoth} cannot be added and removed in the same roster update.`);
  if ([...addPubkeys, ...removePubkeys].includes(actor))
    refuse("The lead cannot add or remove their own relationship through a roster update.");
  if (lead !== undefined && lead !== actor)
    refuseLead(`Only resolved lead ${lead} may update the roster in this topology.`);
  if (lead === undefined && removePubkeys.length > 0)
    refuseLead("Only resolved lead (none) may remove roster relationships in this topology.");
  for (const pubkey of addPubkeys)
    if (view.confirmedMaintainers.includes(pubkey) || view.invitedMaintainers.includes(pubkey))
      refuse(`Target ${pubkey} is already confirmed or invited.`);
  for (const pubkey of removePubkeys) {
    if (!view.maintainerEdges.some(({ from, to }) => from === actor && to === pubkey))
      refuse(`Announcement ${actor} does not directly assign ${pubkey}.`);
    if (signedBranchesLast(preflight, pubkey))
      refuseMembershipMutation(
        "state_conflict",
        `Removing ${pubkey} would change the authoritative state candidate set.`,
      );
  }
  if (fields) {
    const identifiers = tagValues(fields, "d");
    if (identifiers.length !== 1 || identifiers[0] !== view.identifier)
      refuseMembershipMutation(
        "identity_conflict",
        `The edited announcement must retain repository identifier ${view.identifier}.`,
      );
  }
  const kept = listedMaintainerPubkeys(own).filter((pubkey) => !removePubkeys.includes(pubkey));
  const roleTags = buildRosterRoleTags(own, [...kept, ...addPubkeys], actor, now);
  const time = fields ? timeToSpeak(view.updatedAt, now) : now;
  return replacementAnnouncementTemplate({ ...own, ...fields }, roleTags, time);
}

function buildAcceptance({ view, actor, own, lead, graspServers, now }: Preflight): EventTemplate {
  if (!view.invitedMaintainers.includes(actor))
    refuseMembershipMutation("membership_side_effect", `Actor ${actor} has no current invitation.`);
  if (lead === undefined || lead === actor)
    refuseMembershipMutation(
      "unsupported_lead_transition",
      "The invitation has no distinct resolved lead to acknowledge.",
    );
  if (hasPriorRoleIntervals(view, actor, now)) refuseEarlierRole(actor);
  const time = Math.max(now, offeredAt(view, actor, now));
  return buildAcceptanceAnnouncement({ view, own, invitee: actor, lead, graspServers }, time);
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
  if (!own) refuse(`Actor ${actor} has no announcement containing the invalid self-defer.`);
  const warning: InvalidSelfDeferWarning | undefined = invalidSelfDefersOf(view, actor).find(
    (each) => each.role === role,
  );
  if (!warning) refuse(`Actor ${actor} has no invalid self-${role} defer to repair.`);
  const { superseded, successorRole, proposedEnd } = warning.selfDefer;
  if (repair.action === "continue" && superseded)
    refuse(
      `A later signed self-${successorRole ?? "role"} already supersedes this interval; close it at the successor boundary instead.`,
    );
  if (repair.action === "end" && proposedEnd !== undefined && repair.boundary !== proposedEnd)
    refuse(`The signed successor supplies ${proposedEnd} as the unambiguous repair boundary.`);
  return buildSelfDeferRepair(own, intent, now);
}

function buildLeaving(preflight: Preflight): EventTemplate {
  const { view, actor, own, lead, isMaintainer, now } = preflight;
  const refuse: (reason: string) => never = (reason) =>
    refuseMembershipMutation("membership_side_effect", reason);
  if (!own || !(isMaintainer || view.confirmedModerators.includes(actor)))
    refuse(`Actor ${actor} is not a current maintainer or moderator.`);
  if (lead === undefined || lead === actor)
    refuseMembershipMutation(
      "unsupported_lead_transition",
      "The resolved lead cannot leave through an ordinary one-person operation.",
    );
  if (view.maintainerEdges.some(({ from, to }) => from === actor && to !== lead))
    refuse(`Leaving would disconnect relationships authored by ${actor}.`);
  if (signedBranchesLast(preflight, actor))
    refuseMembershipMutation(
      "state_conflict",
      `Maintainer ${actor} has repository state that would leave the authority set.`,
    );
  const time = Math.max(now, offeredAt(view, actor, now));
  const roleTags = buildRosterRoleTags(own, [lead], lead, time).map((tag) => {
    const record = tag[0] === "o" ? parseValidRoleRecord(actor, tag) : undefined;
    return record?.subject === actor ? closeRoleRecordTag(record, time) : tag;
  });
  return replacementAnnouncementTemplate(own, roleTags, time);
}
