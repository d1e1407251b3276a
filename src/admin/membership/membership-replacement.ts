/*
 * Builds the unsigned announcement that puts a membership change into effect. `buildReplacement`
 * picks one builder, and a roster change goes before the type of the intent. Each builder first
 * compares what is asked with the view, since that may have changed since the person made their
 * choice, and refuses what no longer fits. The builders for roster, acceptance and leaving then
 * raise the time where an earlier role, deletion or invitation would otherwise be as late or
 * later. Tags and time finally go to a template helper.
 */
import type { EventTemplate, NostrEvent } from "nostr-tools/pure";
import {
  analyzeAnnouncementRoles,
  type InvalidSelfDeferWarning,
} from "@/events/authority/announcement-roles";
import { collectAnnouncementDeletions } from "@/events/authority/author-deletions";
import { refuseMembershipMutation } from "@/events/authority/membership-refusal";
import type { RepositoryView } from "@/events/authority/repository-view";
import { timeToSpeak } from "@/events/authority/speaking-announcement";
import { otherLeads } from "@/events/authority/succession";
import { replacementAnnouncementTemplate } from "@/events/repository/announcement-builder";
import { newestStateOf } from "@/events/repository/counting-state";
import { tagValues } from "@/events/tag-values";
import type { GraspServiceEndpoint } from "@/lib/grasp-service-address";
import { isDatedAhead, latestEventByPubkey } from "@/lib/newest-first";
import { unique } from "@/lib/sets";
import { buildAcceptanceAnnouncement } from "./acceptance-announcement";
import type { MembershipIntent } from "./membership-intent";
import { invitedOrPresent, invitersOf, invitingLeads, mayEditRoster, removableBy } from "./own-list";
import { recordsUnderLead } from "./records-under-lead";
import { buildChangedRosterTags, type RosterChange } from "./roster-role-tags";
import { invalidSelfDefersOf } from "./self-defer-repair";
import { buildSelfDeferRepair } from "./self-defer-repair-template";

/** What is known of the repository, read from its relays just before the change. */
export interface MembershipSituation {
  /**
   * The view has to come from the same events as the lists below. The preflight takes it as the
   * state before the change, and resolves the lists again for the state after it.
   */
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

/** The same with what follows from it. */
export interface Preflight extends MembershipSituation, PlannedChange {
  /**
   * Undefined for an intent that invites and removes nobody. Whether it is set decides in
   * `buildReplacement` which builder runs.
   */
  readonly roster: RosterChange | undefined;
  /**
   * The actor's announcement as the basis for the new one, perhaps with texts and role tags
   * already adjusted. Undefined if they have none, which only an acceptance can do with.
   */
  readonly own: NostrEvent | undefined;
  /**
   * Whom the new announcement follows. Undefined if nobody leads, in which case accepting and
   * leaving are refused.
   */
  readonly lead: string | undefined;
  readonly isMaintainer: boolean;
}

/** Each builder refuses what its person may not do, or what can't be done any more. */
export function buildReplacement(preflight: Preflight): EventTemplate {
  const { intent, roster } = preflight;
  if (roster) return buildRosterReplacement(preflight, roster);
  if (intent.type === "repair-self-defer") return buildRepair(preflight, intent);
  return intent.type === "accept" ? buildAcceptance(preflight) : buildLeaving(preflight);
}

/** When a new role starts for people who may have laid down an earlier one: they can't have left after that. */
function startAfterLeaving(
  { view, announcements, deletions, now }: Preflight,
  pubkeys: readonly string[],
): number {
  // Also of whom nobody here has named yet.
  const deletedAt = collectAnnouncementDeletions(
    deletions,
    view.identifier,
    latestEventByPubkey(announcements),
  );
  // Ends that people wrote down about themselves: records whose subject is the author and that are
  // closed, so that the last boundary is the end. What others wrote about them doesn't count here.
  const ends = announcements
    .filter(({ pubkey }) => pubkeys.includes(pubkey))
    .flatMap((event) => analyzeAnnouncementRoles(event).roleRecords)
    .filter(({ author, subject, isOpenEnded }) => subject === author && !isOpenEnded)
    .map(({ boundaries }) => Number(boundaries.at(-1)));
  const deleted = pubkeys.flatMap((pubkey) => deletedAt.get(pubkey) ?? []);
  // An end dated too far ahead is ignored, or a single wrong date would push the new role into the
  // future.
  const known = [...ends, ...deleted].filter((end) => !isDatedAhead({ created_at: end }, now));
  // One second later, so that the new role starts strictly after the old one ended. At 1000, an
  // end at 900 gives 1000, and an end at 1003 that isn't ignored gives 1004. Without any known end
  // it is simply `now`.
  return Math.max(now, ...known.map((end) => end + 1));
}

function buildRosterReplacement(
  preflight: Preflight,
  { addPubkeys, removePubkeys }: RosterChange,
): EventTemplate {
  const { view, actor, own, lead, isMaintainer, fields } = preflight;
  // The written-out type with `never` is needed: through it TypeScript knows that nothing goes on
  // after a call, and treats `own` as present below.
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
  // Inviting and removing are permitted separately. Inviting needs the right to edit the roster,
  // removing needs each person to be on the actor's removable list, so a change that only removes
  // people doesn't need the first.
  const mayInvite = addPubkeys.length === 0 || mayEditRoster(view, actor);
  if (!mayInvite || !removePubkeys.every((pubkey) => removable.includes(pubkey)))
    refuseMembershipMutation(
      "unsupported_lead_transition",
      lead === undefined
        ? "This repository has no lead, who alone invites and removes maintainers. To become its lead, choose that in advanced repair."
        : lead === actor
          ? "Somebody who was chosen to be removed is not on your list any more."
          : `Only the lead invites and removes maintainers: ask ${lead}.`,
    );
  const present = invitedOrPresent(view, actor);
  const known = addPubkeys.find((pubkey) => present.includes(pubkey));
  if (known) refuse(`${known} is invited already.`);
  // The fields bring their own tags, `d` among them. Relays replace such an event by author, kind
  // and identifier, so another `d` would announce a second repository and leave the old one
  // standing. Two `d` tags are refused even if both are right.
  if (fields) {
    const identifiers = tagValues(fields, "d");
    if (identifiers.length !== 1 || identifiers[0] !== view.identifier)
      refuseMembershipMutation(
        "identity_conflict",
        `The repository has to keep its identifier ${view.identifier}.`,
      );
  }
  // Only added people matter for the start. If people are just removed, the list is empty and the
  // start is `now`.
  const start = startAfterLeaving(preflight, addPubkeys);
  const roleTags = buildChangedRosterTags(own, { addPubkeys, removePubkeys }, preflight, start);
  const time = fields ? timeToSpeak(view.updatedAt, start) : start;
  // Fields take the place of the content and tags of `own`, while the role tags were worked out
  // from `own` itself. Without fields the spread adds nothing.
  return replacementAnnouncementTemplate({ ...own, ...fields }, roleTags, time);
}

function buildAcceptance(preflight: Preflight): EventTemplate {
  const { view, states, actor, own, lead, graspServers, now } = preflight;
  if (!view.invitedMaintainers.includes(actor))
    refuseMembershipMutation(
      "membership_side_effect",
      "You are not invited any more. Ask the lead to invite you again.",
    );
  // Used only to word the refusal. It tells apart several inviting leads, another lead who hasn't
  // invited the actor, and no lead at all, because each needs somebody else to act.
  const rivals = invitingLeads(view, actor);
  // Who led once, and comes back with a new copy, is only asked by colleagues who still name them as the lead.
  const next = otherLeads(view, actor).find((pubkey) => view.confirmedMaintainers.includes(pubkey));
  if (lead === undefined || lead === actor)
    refuseMembershipMutation(
      "unsupported_lead_transition",
      rivals.length > 1
        ? `${rivals.join(" and ")} each lead this repository. Ask one of them to choose the other as the lead in advanced repair, then accept. If the invitation is gone by then, ask for a new one.`
        : next !== undefined
          ? `${next} leads this repository now, and hasn’t invited you. Ask them to, then accept.`
          : `This repository has no lead whose invitation could be accepted. Ask ${invitersOf(view, actor).join(" or ")} to choose “You lead” in advanced repair, then accept. If the invitation is gone by then, ask for a new one.`,
    );
  // An invitation that starts at 1120 when it is 1000 here moves the acceptance to 1120, as long
  // as that doesn't count as dated ahead. One that does is left out, and the time stays 1000.
  const time = Math.max(now, offeredAt(view, actor, now));
  const ownState = newestStateOf([actor], states);
  return buildAcceptanceAnnouncement({ view, own, ownState, invitee: actor, lead, graspServers }, time);
}

/**
 * When the role starts that others gave somebody, whose answer can't come before it. The clock of whoever gave it may run
 * some minutes ahead.
 */
function offeredAt({ roleHistory }: RepositoryView, holder: string, now: number): number {
  // In an open-ended record the last boundary is the start of the period that still runs, not an
  // end as in `startAfterLeaving`.
  const starts = roleHistory.resolvedRecords
    .filter(({ subject, isOpenEnded }) => subject === holder && isOpenEnded)
    .map(({ boundaries }) => Number(boundaries.at(-1) ?? 0));
  // Gives 0 if no start is left, so that the callers, who take the later of this and `now`, end up
  // with `now`.
  return Math.max(0, ...starts.filter((start) => !isDatedAhead({ created_at: start }, now)));
}

function buildRepair(
  { view, actor, own, now }: Preflight,
  intent: Extract<MembershipIntent, { type: "repair-self-defer" }>,
): EventTemplate {
  const refuse: (reason: string) => never = (reason) => refuseMembershipMutation("history_conflict", reason);
  const { role, repair } = intent;
  // Looked up again by role in the current view, because the record may have been repaired or
  // superseded since the repair was chosen.
  const warning: InvalidSelfDeferWarning | undefined = invalidSelfDefersOf(view, actor).find(
    (each) => each.role === role,
  );
  if (!own || !warning) refuse("There is nothing to repair any more in your announcement.");
  const { superseded, proposedEnd } = warning.selfDefer;
  if (repair.action === "continue" && superseded)
    refuse("A later record of yours says how this role went on. End it instead.");
  // A proposed end from a later record is binding: with 500 proposed, a boundary of 600 is
  // refused. Without a proposal this check lets the chosen boundary through.
  if (repair.action === "end" && proposedEnd !== undefined && repair.boundary !== proposedEnd)
    refuse("A later record of yours says when this role ended. Reload the page to see the time.");
  return buildSelfDeferRepair(own, intent, now);
}

function buildLeaving({ view, actor, own, lead, isMaintainer, now }: Preflight): EventTemplate {
  // Moderators can leave as well, so being a maintainer isn't required, unlike for a roster
  // change.
  if (!own || !(isMaintainer || view.confirmedModerators.includes(actor)))
    refuseMembershipMutation("membership_side_effect", "You have no role in this repository any more.");
  if (lead === undefined || lead === actor)
    refuseMembershipMutation(
      "unsupported_lead_transition",
      lead === undefined
        ? "Nobody leads this repository any more. To leave it, delete your copy."
        : "The lead can’t leave. Hand over the lead first: advanced repair says how.",
    );
  // The end must not come before the start of the role. If the role was given at 1120 by a clock
  // that runs ahead and it is 1000 here, leaving is dated 1120, and the same time goes into the
  // records and the event.
  const time = Math.max(now, offeredAt(view, actor, now));
  return replacementAnnouncementTemplate(own, recordsUnderLead(own, lead, view, time, "ends"), time);
}
