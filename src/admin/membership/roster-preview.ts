import type { NostrEvent } from "nostr-tools/pure";
import { standingAnnouncements } from "@/events/authority/maintainer-graph";
import { RepositoryMembershipMutationRefusal } from "@/events/authority/membership-refusal";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveRepositoryView } from "@/events/authority/resolve-repository";
import { whoLosesRole } from "@/events/authority/succession";
import type { StandingBranches } from "@/events/repository/counting-state";
import { unixNow } from "@/lib/newest-first";
import { without } from "@/lib/sets";
import { waysToTakeOff } from "./membership-outcome";
import { preflightMembershipIntent } from "./membership-preflight";
import type { RosterChange } from "./roster-role-tags";
import { branchesToSign } from "./take-over-branches";

/** What a change of the list of maintainers does beyond what it names. */
export interface RosterPreview {
  /** They lose their role too: only somebody who goes lists them. */
  readonly leaving: readonly string[];
  /** They have to accept once more: they list only people who go. */
  readonly askedAgain: readonly string[];
  /** They keep their role though they are removed, as colleagues list them as well: what to ask of these. */
  readonly kept: readonly { readonly pubkey: string; readonly wayOn: string }[];
  /** They needn't accept: they never laid down the role that they had. */
  readonly backAtOnce: readonly string[];
  readonly toSign: StandingBranches | undefined;
  /** Where the code is afterwards. */
  readonly cloneUrls: readonly string[];
}

/** From what the page knows; nothing where the change will be refused. */
export function previewRosterChange(
  repo: RepositoryView,
  roster: RosterChange,
  states: readonly NostrEvent[] = [],
  /** The copies of those who are to be invited, whom nobody here may name yet. */
  ofInvited: readonly NostrEvent[] = [],
): RosterPreview | undefined {
  if (roster.addPubkeys.length + roster.removePubkeys.length === 0) return undefined;
  const actor = repo.selectedMaintainer;
  const announcements = [...standingAnnouncements(repo), ...ofInvited];
  try {
    const plan = preflightMembershipIntent(
      { view: repo, announcements, states, deletions: [] },
      { actor, intent: { type: "update-roster", ...roster }, graspServers: [], now: unixNow() },
    );
    const { after } = plan;
    const lost = without(whoLosesRole(repo, after), roster.removePubkeys);
    // Who belongs only through those who go isn't asked to let them go.
    const remaining = resolveRepositoryView(
      after.discoveredAnnouncements.filter(({ pubkey }) => !roster.removePubkeys.includes(pubkey)),
      actor,
      repo.identifier,
    );
    const { confirmedMaintainers = [] } = remaining ?? {};
    const { leadMaintainer: lead } = after.leadResolution;
    const isAsked = (pubkey: string) => after.invitedMaintainers.includes(pubkey);
    return {
      leaving: lost.filter((pubkey) => !isAsked(pubkey)),
      askedAgain: lost.filter(isAsked),
      kept: roster.removePubkeys.flatMap((pubkey) => {
        const wayOn = waysToTakeOff(
          [pubkey],
          { ...after, confirmedMaintainers },
          lead === actor ? "you" : lead,
        );
        return after.confirmedMaintainers.includes(pubkey) && wayOn ? { pubkey, wayOn } : [];
      }),
      backAtOnce: roster.addPubkeys.filter((pubkey) => after.confirmedMaintainers.includes(pubkey)),
      toSign: branchesToSign(plan),
      cloneUrls: after.cloneUrls,
    };
  } catch (error) {
    if (error instanceof RepositoryMembershipMutationRefusal) return undefined;
    throw error;
  }
}
