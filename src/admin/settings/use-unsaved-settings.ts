import type { NostrEvent } from "nostr-tools/pure";
import { useMemo } from "react";
import { mayEditRoster } from "@/admin/membership/own-list";
import { useRepositoryMembershipMutation } from "@/admin/membership/use-membership-mutation";
import type { RepositoryView } from "@/events/authority/repository-view";
import { upstreamMatchesRepo } from "@/events/repository/upstreams";
import { branchName } from "@/lib/ref-name";
import type { ResolvedRepository } from "@/repo/finding/repository-resolution";
import { useRepoContext, useRepoState } from "@/repo/repo-context";
import { useDefaultBranch } from "@/repo/use-default-branch";
import {
  announcementFields,
  changedFields,
  FIELD_LABELS,
  isInfrastructureComplete,
  settingsFormOf,
} from "./settings-form";
import { stillToDo } from "./staged-roster";
import type { SettingsEditing } from "./use-settings-editing";

export interface OwnRepository {
  resolved: ResolvedRepository;
  repo: RepositoryView;
  /** The person's own, with the texts that count now. */
  announcement: NostrEvent;
}

/** What a maintainer has changed of the fields, the roster and the default branch, and whether it can be saved like this. */
export function useUnsavedSettings(
  { resolved, repo, announcement }: OwnRepository,
  { form, upstream, conflicts, roster, branch: chosenBranch }: SettingsEditing,
) {
  const { repoState, stateReading } = useRepoState();
  const membership = useRepositoryMembershipMutation(resolved, useRepoContext().git);

  const saved = settingsFormOf(announcement);
  const isOwnUpstream = upstreamMatchesRepo(form.upstream, announcement.pubkey, repo.identifier, [
    ...repo.cloneUrls,
    ...form.otherGitServers,
  ]);
  const written = isOwnUpstream ? { ...form, upstream: saved.upstream } : form;
  const newFields = changedFields(saved, written);
  const hasNewFields = newFields.length > 0;

  const staged = useMemo(() => stillToDo(roster, repo), [roster, repo]);
  const hasNewRoster = staged.invited.length + staged.removed.length > 0;

  const branches = repoState
    ? repoState.refs.flatMap(({ name }) => branchName(name) ?? []).sort()
    : repoState;
  const { defaultBranchName: headBranch } = useDefaultBranch();
  const branch = chosenBranch ?? headBranch ?? "";
  const hasNewBranch = chosenBranch !== undefined && chosenBranch !== headBranch;

  const mayPublishFields = form.name.trim() !== "" && isInfrastructureComplete(form);
  const mayPublishRoster =
    (mayEditRoster(repo) || staged.invited.length === 0) &&
    membership?.enabled === true &&
    membership.pendingIntent === undefined &&
    stateReading !== "loading";
  const isReady =
    (hasNewFields || hasNewRoster || hasNewBranch) &&
    (!hasNewFields || mayPublishFields) &&
    (!hasNewRoster || mayPublishRoster) &&
    !upstream.isUnreadable &&
    !isOwnUpstream &&
    upstream.status !== "loading" &&
    conflicts.length === 0;

  return {
    membership,
    saved,
    isOwnUpstream,
    staged,
    branches,
    headBranch,
    branch,
    isReady,
    /** What is going to be saved, for people to read: some of it may be from an earlier visit, and far down the page. */
    changedParts: [
      ...newFields.map((field) => FIELD_LABELS[field]),
      ...(hasNewBranch ? ["Default branch"] : []),
      ...(hasNewRoster ? ["Maintainers"] : []),
    ],
    changes: () => ({
      fields: hasNewFields ? announcementFields(announcement, form, repo.cloneUrls) : undefined,
      announcementId: announcement.id,
      roster: hasNewRoster ? { addPubkeys: staged.invited, removePubkeys: staged.removed } : undefined,
      restoresBranches: staged.restoresBranches === true,
      branch: hasNewBranch ? branch : undefined,
      stateId: repoState?.event.id,
    }),
  };
}
