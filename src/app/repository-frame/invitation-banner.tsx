import { UserPlus } from "lucide-react";
import { AdvancedRepairLink } from "@/admin/membership/advanced-repair-link";
import type { MembershipMutation } from "@/admin/membership/membership-intent";
import { invitingLead } from "@/admin/membership/own-list";
import { standingAnnouncements } from "@/events/authority/maintainer-graph";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveCopyOf } from "@/events/authority/resolve-repository";
import { hasOwnRepository } from "@/events/authority/succession";
import { AddressOrKey } from "@/identity/people/address-or-key";
import { UserLink, UserName } from "@/identity/people/user-link";
import { unixNow } from "@/lib/newest-first";
import { invitationFor } from "./announcement-repair";
import { MembershipButton, MembershipNews } from "./membership-button";
import { useIsCopyForProposals } from "./use-is-copy-for-proposals";

interface MaintainerInvitationBannerProps {
  repo: RepositoryView;
  basePath: string;
  accountPubkey: string;
  /** All announcements and states are known, so nothing is decided on an old view. */
  isSettled: boolean;
  membership: MembershipMutation | undefined;
}

/** Lets somebody take up the maintainer role they were offered, or lay down that of a moderator. */
export function MaintainerInvitationBanner(props: MaintainerInvitationBannerProps) {
  const { repo, basePath, accountPubkey, isSettled, membership } = props;
  const isCopyForProposals = useIsCopyForProposals(repo, accountPubkey);
  const invitation = invitationFor(repo, accountPubkey, unixNow());
  if (!invitation) return null;
  const { isInvited, inviters, mendedSelfDefer, isBlocked } = invitation;
  const lead = invitingLead(repo, accountPubkey) ?? repo.leadResolution.leadMaintainer;
  const isGivenAway =
    isInvited && hasOwnRepository(resolveCopyOf(repo, accountPubkey)) && !isCopyForProposals;
  const hasCopy = standingAnnouncements(repo).some(({ pubkey }) => pubkey === accountPubkey);
  return (
    <section aria-label="Your role" className="border-b bg-accent-soft text-sm">
      <div className="mx-auto flex max-w-[1280px] flex-wrap items-start gap-x-3 gap-y-2 px-4 py-2.5">
        <UserPlus className="mt-1.5 size-4 shrink-0 text-accent" aria-hidden />
        <div className="min-w-0 flex-1 basis-64 space-y-1">
          <p className="flex min-h-7 flex-wrap items-center gap-x-3 gap-y-1">
            <strong className="font-semibold">
              {isInvited ? `You’re invited to maintain ${repo.name}` : `You moderate ${repo.name}`}
            </strong>
            {inviters.length > 0 && (
              <span className="inline-flex min-w-0 flex-wrap items-center gap-x-2 text-muted">
                {isInvited ? "Invited by" : "Assigned by"}
                {inviters.map((pubkey) => (
                  <span key={pubkey} className="inline-flex min-w-0 flex-wrap items-center gap-x-1.5">
                    <UserLink pubkey={pubkey} avatarSize="xs" withAddress />
                  </span>
                ))}
              </span>
            )}
          </p>
          {isInvited && hasCopy && !isBlocked && (
            <p className="text-muted">
              Once you accept, your own copy takes on the name, description, branches and tags of this
              repository, and its lead decides who may change them. Branches and tags that only you have are
              added to the repository.
            </p>
          )}
          {isInvited && mendedSelfDefer && (
            <p className="text-muted">
              {mendedSelfDefer.selfDefer.superseded
                ? "Accepting closes your invalid interval at its signed successor boundary and opens the maintainer role at the acceptance time."
                : "Accepting explicitly closes your invalid deferred interval and opens the new role at the same signed boundary."}
            </p>
          )}
          {isBlocked && (
            <p className="text-muted">
              Your announcement doesn’t say when your earlier role here ended. Write that time into it in{" "}
              <AdvancedRepairLink basePath={basePath} /> first, in place of the word defer.
            </p>
          )}
          <MembershipNews membership={membership} basePath={basePath} />
        </div>
        {membership?.enabled !== false && (
          <MembershipButton
            membership={membership}
            intent={{ type: isInvited ? "accept" : "leave" }}
            disabled={!isSettled || isBlocked}
            variant={isInvited ? "default" : "outline"}
            doneText={isInvited ? "Acceptance published" : "Moderator exit published"}
            question={
              isGivenAway && lead !== undefined
                ? {
                    title: `Give your own ${repo.identifier} away?`,
                    text: (
                      <>
                        <p>
                          You lead a repository of this name yourself. Once you accept, whoever opens yours
                          comes to the one of
                        </p>
                        <p className="flex flex-wrap items-center gap-x-1.5">
                          <UserName pubkey={lead} className="font-semibold text-ink" noHoverCard />
                          <AddressOrKey pubkey={lead} />
                        </p>
                        <p>
                          They decide who may change it. If you leave, you can lead your own again, as it is
                          now.
                        </p>
                      </>
                    ),
                    yes: "Give it away",
                  }
                : undefined
            }
          >
            {isInvited ? "Accept invitation" : "Leave moderator role"}
          </MembershipButton>
        )}
      </div>
    </section>
  );
}
