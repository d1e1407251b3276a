import type { NostrEvent } from "nostr-tools/pure";
import { analyzeAnnouncementRoles, listedRoleKeys } from "@/events/authority/announcement-roles";
import { refuseMembershipMutation } from "@/events/authority/membership-refusal";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveCopyOf } from "@/events/authority/resolve-repository";
import { roleKey } from "@/events/authority/role-record";
import { whoLosesRole } from "@/events/authority/succession";
import { sameStringSet, without } from "@/lib/sets";
import type { MembershipIntent } from "./membership-intent";
import { rosterChangeOf } from "./roster-role-tags";

/** Refuses a new announcement that grants or ends other roles than the person meant to. */
export function assertIntentRoleEffect(
  current: NostrEvent | undefined,
  replacement: NostrEvent,
  intent: MembershipIntent,
  lead: string | undefined,
): void {
  const actor = replacement.pubkey;
  const expected = new Set(current ? listedRoleKeys(current, lead) : []);
  const dropMaintainer = (pubkey: string) => {
    expected.delete(roleKey("M", pubkey));
    expected.delete(roleKey("m", pubkey));
  };

  const roster = rosterChangeOf(intent);
  if (roster) {
    if (roster.addPubkeys.length > 0) {
      dropMaintainer(actor);
      expected.add(roleKey("M", actor));
    }
    for (const pubkey of roster.removePubkeys) dropMaintainer(pubkey);
    for (const pubkey of roster.addPubkeys) expected.add(roleKey("m", pubkey));
  } else if (intent.type === "repair-self-defer") {
    if (intent.repair.action === "continue") expected.add(roleKey(intent.role, actor));
  } else {
    // Who joins or leaves names nobody but the lead: others have their roles from there.
    for (const key of expected) if (!key.startsWith("o:")) expected.delete(key);
    if (lead !== undefined) expected.add(roleKey("M", lead));
    if (intent.type === "accept") expected.add(roleKey("m", actor));
    else expected.delete(roleKey("o", actor));
  }

  const actual = listedRoleKeys(replacement, lead);
  if (!sameStringSet(actual, expected))
    refuseMembershipMutation(
      "membership_side_effect",
      "This change would give or end other roles in your announcement than you asked for, so nothing was changed. Look through your role records in advanced repair, and remove those that name somebody twice.",
    );
}

/** What each of these colleagues has to do who list people that are to stay away. */
export function waysToTakeOff(
  people: readonly string[],
  { confirmedMaintainers, maintainerEdges }: RepositoryView,
  lead: string | undefined,
): string {
  // Nobody can take off their list whom they follow, nor anybody while it names no lead.
  const listedBy = (areBound: boolean) =>
    confirmedMaintainers
      .filter((pubkey) =>
        maintainerEdges.some(
          ({ from, to, role, source }) =>
            from === pubkey && people.includes(to) && areBound === (role === "M" || source === "legacy"),
        ),
      )
      .join(" and ");
  const ways = [
    listedBy(false) && `${listedBy(false)} to remove them`,
    listedBy(true) && `${listedBy(true)} to choose ${lead} as the lead in advanced repair`,
  ];
  return ways.filter(Boolean).join(", and ");
}

const refuse: (reason: string) => never = (reason) =>
  refuseMembershipMutation("membership_side_effect", reason);

/** Refuses a change after which others would belong to the repository than the person meant. */
export function assertMembershipOutcome(
  view: RepositoryView,
  resolved: RepositoryView,
  intent: MembershipIntent,
  actor: string,
): void {
  const { leadMaintainer: lead } = view.leadResolution;
  // Whoever is alone leads by inviting somebody.
  if (lead !== undefined && resolved.leadResolution.leadMaintainer !== lead)
    refuse(
      `Nobody could tell any more who leads this repository: no role records say it. Ask ${lead} to choose “You lead” in advanced repair, then ${intent.type === "leave" ? "leave" : "try again"}.`,
    );
  const roster = rosterChangeOf(intent);
  if (intent.type === "accept") assertOnlyActorJoins(actor, view, resolved);
  if (roster) assertOnlyInvitedJoin(roster.addPubkeys, view, resolved);
  // Whom only somebody who is removed has brought in goes with them: no lead is kept from removing anybody by what others
  // announce.
  if (intent.type === "leave") assertNobodyGoesAlong(actor, view, resolved);
}

/** Whom colleagues merely name costs nobody anything, nor who was asked already and answers through them. */
function broughtInBy(joining: readonly string[], view: RepositoryView, resolved: RepositoryView): string[] {
  const asked = [...view.confirmedMembers, ...view.invitedMaintainers, ...view.invitedModerators];
  return without(resolved.confirmedMembers, [...asked, ...joining]);
}

function assertOnlyActorJoins(actor: string, view: RepositoryView, resolved: RepositoryView): void {
  const broughtIn = broughtInBy([actor], view, resolved).join(", ");
  // Who accepts lists nobody but the lead and their own moderators: others come through somebody who is invited, and lists
  // the person.
  const invited = view.invitedMaintainers.filter((pubkey) => resolved.confirmedMembers.includes(pubkey));
  const others = without(invited, [actor]);
  if (broughtIn)
    refuse(
      `${broughtIn} would belong to the repository as well, so nothing was changed. ${
        others.length > 0
          ? `${others.join(", ")} would join at the same time: ask them to accept their own invitation first, or ${waysToTakeOff(others, view, view.leadResolution.leadMaintainer)}.`
          : "Your own announcement still names them: remove the record with the role o about them in advanced repair, then accept."
      }`,
    );
  if (!resolved.confirmedMaintainers.includes(actor))
    refuse(
      "Your answer would not make you a maintainer: records in your own announcement of this repository are in the way. Look through them in advanced repair.",
    );
}

function assertOnlyInvitedJoin(
  invited: readonly string[],
  view: RepositoryView,
  resolved: RepositoryView,
): void {
  const broughtIn = broughtInBy(invited, view, resolved).join(", ");
  if (broughtIn)
    refuse(
      `${invited.join(", ")} would bring in ${broughtIn} as well, whom their own announcement names. Invite both, or ask for that name to be taken off there in advanced repair first.`,
    );
  const [missed] = without(invited, [...resolved.confirmedMaintainers, ...resolved.invitedMaintainers]);
  if (missed !== undefined)
    refuse(
      `${missed} can’t be invited: their own announcement says that they left later than now. Check the clock of this device.`,
    );
}

/** Who would lose their role with somebody who leaves has to follow the lead first. */
function assertNobodyGoesAlong(actor: string, view: RepositoryView, resolved: RepositoryView): void {
  const { leadMaintainer: lead } = view.leadResolution;
  // Whom the lead has removed goes with the last colleague who kept them, unless that one has invited them since.
  const wordOf = (author: string | undefined) => {
    const announcement = view.confirmedAnnouncements.find(({ pubkey }) => pubkey === author);
    return announcement && analyzeAnnouncementRoles(announcement);
  };
  const lastTime = (author: string | undefined, subject: string, isListed: boolean) =>
    Math.max(
      ...(wordOf(author)?.roleRecords ?? [])
        .filter((record) => record.subject === subject && record.isOpenEnded === isListed)
        .map(({ boundaries }) => Number(boundaries.at(-1) ?? 0)),
    );
  const isRemoved = (pubkey: string) =>
    wordOf(lead)?.listedMembers.includes(pubkey) === false &&
    lastTime(lead, pubkey, false) > lastTime(actor, pubkey, true);
  // Who keeps their role under another lead, whom their own copy names, was here only since a colleague belongs to both. So was
  // who leads a copy of their own, and has removed the lead of this one there.
  const isElsewhere = (pubkey: string) => {
    const copy = resolveCopyOf(resolved, pubkey);
    const { leadMaintainer } = copy?.leadResolution ?? {};
    const namesLead = copy?.maintainerEdges.some(({ from, to }) => from === pubkey && to === lead);
    const hasAnother =
      leadMaintainer !== undefined && leadMaintainer !== lead && (leadMaintainer !== pubkey || !namesLead);
    return hasAnother && copy?.confirmedMembers.includes(pubkey) === true;
  };
  const lost = without(whoLosesRole(view, resolved), [actor]).filter(
    (pubkey) => !isRemoved(pubkey) && !isElsewhere(pubkey),
  );
  if (lost.length === 0) return;
  const isAsked = lost.every((pubkey) => view.invitedMaintainers.includes(pubkey));
  // Not everybody follows at once when somebody hands over the lead and leaves.
  const { listedMaintainers, listedMembers = [] } = wordOf(lead) ?? {};
  const isListed = lost.every((pubkey) =>
    view.confirmedMaintainers.includes(pubkey)
      ? listedMaintainers?.has(pubkey)
      : listedMembers.includes(pubkey),
  );
  const wayOn = isAsked
    ? `Ask them to accept the invitation of ${lead} first.`
    : isListed
      ? `Ask them to choose ${lead} as the lead in advanced repair first.`
      : "First the lead has to list them, and they have to name the lead in advanced repair.";
  refuse(
    `${lost.join(", ")} would lose their role with you: they belong to the repository only through you. ${wayOn}`,
  );
}

/** What a change must leave behind, written down before it is signed and looked for after it was sent. */
export interface MembershipExpectation {
  readonly actorPubkey: string;
  readonly intent: MembershipIntent;
  readonly expectedMaintainers: readonly string[];
  readonly expectedModerators: readonly string[];
  readonly expectedInvitations: readonly string[];
  readonly expectedModeratorInvitations: readonly string[];
  readonly expectedActorActiveRoles: readonly string[];
  readonly expectedLead: string | undefined;
}

export function matchesMembershipExpectation(
  expectation: MembershipExpectation,
  view: RepositoryView | undefined,
): boolean {
  const { actorPubkey, expectedLead } = expectation;
  const own = view?.discoveredAnnouncements.find(({ pubkey }) => pubkey === actorPubkey);
  return (
    view !== undefined &&
    own !== undefined &&
    view.leadResolution.leadMaintainer === expectedLead &&
    sameStringSet(listedRoleKeys(own, expectedLead), expectation.expectedActorActiveRoles) &&
    sameStringSet(view.confirmedMaintainers, expectation.expectedMaintainers) &&
    sameStringSet(view.confirmedModerators, expectation.expectedModerators) &&
    sameStringSet(view.invitedMaintainers, expectation.expectedInvitations) &&
    sameStringSet(view.invitedModerators, expectation.expectedModeratorInvitations)
  );
}
