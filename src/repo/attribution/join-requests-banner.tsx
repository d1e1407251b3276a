/*
 * Shows a banner about open requests between maintainers who each have a copy of the repository.
 * The invitation groups are filtered for this visitor, then the maintainer edges narrow down who
 * is named as sender and receiver.
 */
import { TriangleAlert } from "lucide-react";
import { useMemo } from "react";
import { groupMaintainerInvitations } from "@/events/authority/maintainer-invitations";
import type { RepositoryView } from "@/events/authority/repository-view";
import { UserLinkList } from "@/identity/people/people-list";
import { unique } from "@/lib/sets";
import { MaintainerGroupLinks } from "./maintainer-group-links";

interface JoinRequestsBannerProps {
  repo: RepositoryView;
  pageSuffix: string;
  visitor: string | undefined;
}

/**
 * Tells that people with a copy of their own were asked to maintain the repository together. Whoever is asked reads it
 * in their own invitation, with the button to accept.
 */
export function JoinRequestsBanner({ repo, pageSuffix, visitor = "" }: JoinRequestsBannerProps) {
  // A group stays only if it has an announcement and the visitor isn't among those asked.
  const groups = useMemo(
    () =>
      groupMaintainerInvitations(repo).filter(
        ({ hasAnnouncement, recipientMaintainers }) =>
          hasAnnouncement && !recipientMaintainers.includes(visitor),
      ),
    [repo, visitor],
  );
  if (groups.length === 0) return null;
  const requesting = unique(groups.flatMap(({ requestingMaintainers }) => requestingMaintainers));
  const recipients = unique(groups.flatMap(({ recipientMaintainers }) => recipientMaintainers));
  // Groups may list people between whom no request runs. If A and D are listed as requesting from
  // B, but the only edge is from A to B, just A is named as sender. Without any matching edge the
  // full lists are used.
  const requests = repo.maintainerEdges.filter(
    ({ from, to }) => requesting.includes(from) && recipients.includes(to),
  );
  const senders = requests.length > 0 ? unique(requests.map(({ from }) => from)) : requesting;
  const receivers = requests.length > 0 ? unique(requests.map(({ to }) => to)) : recipients;
  // The wording follows two separate counts: one receiver gives "a response", and one group gives
  // "both repositories", meaning this one and theirs.
  return (
    <div className="border-b bg-warning-soft text-sm">
      <div className="mx-auto flex max-w-[1280px] gap-3 px-4 py-3">
        <TriangleAlert className="mt-0.5 size-4 shrink-0 text-warning" aria-hidden />
        <div className="min-w-0 space-y-1">
          <p>
            <UserLinkList pubkeys={senders} /> sent <UserLinkList pubkeys={receivers} /> a request to join
            this repository with <MaintainerGroupLinks repo={repo} groups={groups} pageSuffix={pageSuffix} />.
          </p>
          <p className="text-muted">
            The request is awaiting {receivers.length === 1 ? "a response" : "responses"}. The latest state
            across {groups.length === 1 ? "both repositories" : "all repositories"} is shown.
          </p>
        </div>
      </div>
    </div>
  );
}
