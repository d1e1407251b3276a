import type { NostrEvent } from "nostr-tools/pure";
import { listedRoleKeys } from "@/events/authority/announcement-roles";
import { authorisedMembersAt, maintainerAuthorityAt } from "@/events/authority/authority-at-time";
import { refuseMembershipMutation } from "@/events/authority/membership-refusal";
import type { RepositoryView } from "@/events/authority/repository-view";
import { ROLE_TAG_NAMES, roleKey } from "@/events/authority/role-record";
import { sameStringSet, sortedUnique } from "@/lib/sets";
import type { MembershipIntent } from "./membership-intent";
import { rosterChangeOf } from "./roster-role-tags";

const listed = (values: Iterable<string>) => sortedUnique(values).join() || "none";

/** Refuses a new announcement that grants or ends other roles than the person meant to. */
export function assertIntentRoleEffect(
  current: NostrEvent | undefined,
  replacement: NostrEvent,
  intent: MembershipIntent,
  lead: string | undefined,
  isConfirmedMaintainer: boolean,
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
  } else if (intent.type === "accept") {
    if (lead === undefined)
      refuseMembershipMutation(
        "unsupported_lead_transition",
        "The invitation has no resolved lead relationship.",
      );
    expected.add(roleKey("M", lead));
    expected.add(roleKey("m", actor));
  } else if (intent.type === "leave") {
    if (isConfirmedMaintainer) dropMaintainer(actor);
    else expected.delete(roleKey("o", actor));
  } else if (intent.type === "repair-self-defer" && intent.repair.action === "continue") {
    expected.add(roleKey(intent.role, actor));
  }

  const actual = listedRoleKeys(replacement, lead);
  if (!sameStringSet(actual, expected))
    refuseMembershipMutation(
      "membership_side_effect",
      `The proposed announcement changes authored active roles beyond the named intent (expected ${listed(expected)}; got ${listed(actual)}).`,
    );
}

/** The members whom the change leaves in each place, if it does nothing but what it names. */
function predictMembers(view: RepositoryView, intent: MembershipIntent, actor: string) {
  const maintainers = new Set(view.confirmedMaintainers);
  const moderators = new Set(view.confirmedModerators);
  const invited = new Set(view.invitedMaintainers);
  const roster = rosterChangeOf(intent);
  for (const pubkey of roster?.addPubkeys ?? []) invited.add(pubkey);
  for (const pubkey of roster?.removePubkeys ?? []) {
    maintainers.delete(pubkey);
    invited.delete(pubkey);
  }
  if (intent.type === "accept") {
    maintainers.add(actor);
    moderators.delete(actor);
    invited.delete(actor);
  }
  if (intent.type === "leave") (maintainers.has(actor) ? maintainers : moderators).delete(actor);
  return { maintainers, moderators, invited };
}

/** Whoever invites the first other person becomes the declared lead by it. */
function becomesFirstLead(
  view: RepositoryView,
  resolved: RepositoryView,
  intent: MembershipIntent,
  actor: string,
): boolean {
  const own = view.confirmedAnnouncements.find(({ pubkey }) => pubkey === actor);
  return (
    (rosterChangeOf(intent)?.addPubkeys.length ?? 0) > 0 &&
    view.leadResolution.source === "none" &&
    sameStringSet(view.confirmedMaintainers, [actor]) &&
    view.maintainerEdges.length === 0 &&
    view.invitedMaintainers.length === 0 &&
    !own?.tags.some(([name = ""]) => ROLE_TAG_NAMES.has(name)) &&
    resolved.leadResolution.leadMaintainer === actor &&
    resolved.leadResolution.source === "explicit"
  );
}

/** Refuses a change after which the repository would differ in more than what the person meant. */
export function assertMembershipOutcome(
  view: RepositoryView,
  resolved: RepositoryView | undefined,
  intent: MembershipIntent,
  actor: string,
): void {
  if (!resolved)
    refuseMembershipMutation(
      "membership_side_effect",
      "The proposed announcement has no resolvable component.",
    );
  const { maintainers, moderators, invited } = predictMembers(view, intent, actor);

  const hasOtherInvitations =
    !sameStringSet(resolved.invitedMaintainers, invited) ||
    !sameStringSet(resolved.invitedModerators, view.invitedModerators);
  if (hasOtherInvitations) {
    const left = new Set([...resolved.invitedMaintainers, ...resolved.invitedModerators]);
    const withdrawn = [...invited, ...view.invitedModerators].filter((pubkey) => !left.has(pubkey));
    const start = "The proposed announcement changes invitations beyond the named intent";
    if (withdrawn.length > 0)
      refuseMembershipMutation("invitation_withdrawal", `${start} (withdrawn ${listed(withdrawn)}).`);
    refuseMembershipMutation("membership_side_effect", `${start} (unexpected invitation added).`);
  }

  const lead = resolved.leadResolution.leadMaintainer;
  const keepsLead = lead === view.leadResolution.leadMaintainer;
  const hasOtherMembers =
    !sameStringSet(resolved.confirmedMaintainers, maintainers) ||
    !sameStringSet(resolved.confirmedModerators, moderators);
  if (hasOtherMembers || !(keepsLead || becomesFirstLead(view, resolved, intent, actor)))
    refuseMembershipMutation(
      "membership_side_effect",
      `The proposed announcement changes more than the named intent (maintainers ${listed(resolved.confirmedMaintainers)}; invitations ${listed(resolved.invitedMaintainers)}; moderators ${listed(resolved.confirmedModerators)}; lead ${lead ?? "none"}).`,
    );
}

/**
 * Refuses an acceptance that would change anybody's authority but the invited person's own, from the acceptance on.
 * Rights are compared at every time at which some record could change them, since past statuses count by them.
 */
export function assertAcceptanceKeepsRights(
  before: RepositoryView,
  after: RepositoryView,
  invitee: string,
  acceptedAt: number,
  /** The acceptance also ends an earlier interval of the invited person's, which counts from then on. */
  mendsOwnInterval: boolean,
): void {
  const histories = [before.roleHistory, after.roleHistory];
  const boundaries = histories.flatMap(({ authorHistories }) =>
    authorHistories.flatMap(({ records }) => records.flatMap((record) => record.boundaries)),
  );
  const times = new Set([0, acceptedAt, ...boundaries.filter((boundary) => boundary !== "defer")]);
  const differing = new Set<string>();
  for (const time of times) {
    for (const authorityAt of [maintainerAuthorityAt, authorisedMembersAt]) {
      const expected = new Set(authorityAt(before.roleHistory, time));
      if (time >= acceptedAt) expected.add(invitee);
      const actual = authorityAt(after.roleHistory, time);
      if (mendsOwnInterval && time < acceptedAt && actual.has(invitee)) expected.add(invitee);
      for (const pubkey of [...expected, ...actual])
        if (expected.has(pubkey) !== actual.has(pubkey)) differing.add(pubkey);
    }
  }
  if (differing.size === 0) return;
  const records = histories.flatMap(({ resolvedRecords }) => resolvedRecords);
  const keys = records.filter(({ subject }) => differing.has(subject)).map(({ key }) => key);
  refuseMembershipMutation(
    "history_conflict",
    `Resolved role history disagrees for ${sortedUnique(keys).join(", ")}.`,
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
