import { CircleAlert } from "lucide-react";
import type { NostrEvent } from "nostr-tools/pure";
import { useMemo, useRef, useState } from "react";
import { Link, Navigate, useNavigate } from "react-router";
import { invitedOrPresent } from "@/admin/membership/own-list";
import { RefusalText } from "@/admin/membership/refusal-text";
import { useRepositoryMembershipMutation } from "@/admin/membership/use-membership-mutation";
import { RepositoryMembershipMutationRefusal } from "@/events/authority/membership-refusal";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveCopyOf } from "@/events/authority/resolve-repository";
import { rightsIn } from "@/events/authority/rights";
import { marksAsPrivate } from "@/events/repository/announcement";
import { withCurrentTexts } from "@/events/repository/announcement-builder";
import { upstreamMatchesRepo } from "@/events/repository/upstreams";
import { openGitServers } from "@/git/access/open-git-servers";
import type { OpenServers } from "@/git/push/read-refs-to-keep";
import { useActivePubkey, useSignerAccount } from "@/identity/accounts/use-signer-account";
import { useAuthModal } from "@/identity/sign-in/auth-modal-context";
import { messageOf } from "@/lib/error-message";
import { branchName } from "@/lib/ref-name";
import { without } from "@/lib/sets";
import type { RepoSubPageRoute } from "@/links/repository-sub-page";
import type { ResolvedRepository } from "@/repo/finding/repository-resolution";
import { useRepoContext, useRepoState, useResolvedRepo } from "@/repo/repo-context";
import { UnreadRelaysError } from "@/repo/write-preflight/repository-preflight";
import { useRepositoryReplaceablePreflight } from "@/repo/write-preflight/use-repository-preflight";
import { BackLink } from "@/ui/back-link";
import { Button } from "@/ui/controls/button";
import { RetryButton } from "@/ui/feedback/retry-controls";
import { toast } from "@/ui/feedback/toast-store";
import { LoadingMessage } from "@/ui/loading-message";
import { PageHead } from "@/ui/page-head";
import { StatusPage } from "@/ui/status-page";
import { rememberPage } from "@/ui/still-here";
import { AdvancedRepairPage } from "../advanced-repair/advanced-repair-page";
import { CustomTagsSection } from "./custom-tags-section";
import { DangerZone } from "./danger-zone";
import { DefaultBranchSection } from "./default-branch-section";
import { DetailsSection } from "./details-section";
import { saveAndFollow } from "./follow-save";
import { InfrastructureSection } from "./infrastructure-section";
import { MaintainersSection, mayEditRoster, type StagedRoster } from "./maintainers-section";
import { NewerVersionNotice } from "./newer-version-notice";
import { saveRepositorySettings } from "./save-settings";
import { announcementFields, changedFields, isInfrastructureComplete, settingsFormOf } from "./settings-form";
import { useSettingsEditing } from "./use-settings-editing";

export function RepositorySettingsPage({ route }: { route: RepoSubPageRoute<"settings"> }) {
  return route.isAdvancedRepair ? <AdvancedRepairPage /> : <MaintainersSettings />;
}

/** The settings of a repository, for those who maintain it. */
function MaintainersSettings() {
  const { basePath } = useRepoContext();
  const resolved = useResolvedRepo();
  const user = useActivePubkey();
  const { openAuthModal } = useAuthModal();
  const repo = useMemo(() => viewOf(resolved, user), [resolved, user]);
  const announcement = useMemo(() => {
    const own = repo?.confirmedAnnouncements.find(({ pubkey }) => pubkey === user);
    return repo && own && withCurrentTexts(own, repo);
  }, [repo, user]);
  const [hasBegun, setHasBegun] = useState(false);
  if (repo && !hasBegun) setHasBegun(true);
  if (!resolved) return <LoadingMessage message="Loading…" />;
  // Whoever has just left here isn't told that they may not be here.
  if (!repo && hasBegun && user && resolved.repo.departedMaintainers.includes(user))
    return <Navigate to={`${basePath}/about`} replace />;
  if (!repo || !announcement)
    return (
      <StatusPage
        icon={CircleAlert}
        title="Not authorised"
        actions={
          <>
            {user === undefined && <Button onClick={() => openAuthModal("sign-in")}>Log in</Button>}
            <Button variant="outline" asChild>
              <Link to={`${basePath}/about`}>Back to About</Link>
            </Button>
          </>
        }
      >
        <p>Only a confirmed maintainer in this repository's reciprocal component can edit settings.</p>
      </StatusPage>
    );
  return (
    <SettingsForm key={announcement.pubkey} resolved={resolved} repo={repo} announcement={announcement} />
  );
}

/** The repository as the person's own copy shows it, if they maintain it. */
function viewOf(
  resolved: ResolvedRepository | undefined,
  user: string | undefined,
): RepositoryView | undefined {
  if (!resolved || user === undefined || !rightsIn(resolved.repo, user).settings) return undefined;
  return resolveCopyOf(resolved.repo, user);
}

interface SettingsFormProps {
  resolved: ResolvedRepository;
  repo: RepositoryView;
  /** The person's own, with the texts that count now. */
  announcement: NostrEvent;
}

/** The first field marked with `data-adds` whose text has not been added to anything. */
function findLeftEntry(form: HTMLElement | null): HTMLInputElement | undefined {
  const fields = form?.querySelectorAll<HTMLInputElement>("input[data-adds]") ?? [];
  return [...fields].find(({ value }) => value.trim() !== "");
}

/** Why nothing was saved, and what can be done: change something first, try again, or save over what relays may hold. */
interface SaveProblem {
  readonly reason: string;
  readonly wayOn: "change" | "retry" | "overrule";
}

function wayOnAfter(failure: unknown): SaveProblem["wayOn"] {
  if (failure instanceof UnreadRelaysError) return "overrule";
  return failure instanceof RepositoryMembershipMutationRefusal && !failure.mayPass ? "change" : "retry";
}

const NOBODY: StagedRoster = { invited: [], removed: [] };

/** Without what an earlier save, whose end nobody saw, or another device has done since. */
function stillToDo(chosen: StagedRoster, repo: RepositoryView): StagedRoster {
  const { invited, removed } = chosen;
  const { selectedMaintainer, maintainerEdges } = repo;
  const present = invitedOrPresent(repo, selectedMaintainer);
  const isListed = (pubkey: string) =>
    maintainerEdges.some(({ from, to }) => from === selectedMaintainer && to === pubkey);
  return {
    ...chosen,
    invited: without(invited, present),
    removed: removed.filter(isListed),
  };
}

function SettingsForm({ resolved, repo, announcement }: SettingsFormProps) {
  const { basePath } = useRepoContext();
  const { repoState, stateReading } = useRepoState();
  const navigate = useNavigate();
  const membership = useRepositoryMembershipMutation({ resolved, repoState });
  const { execute } = useRepositoryReplaceablePreflight(resolved);
  const account = useSignerAccount();

  const { form, upstream, conflicts, change, settle } = useSettingsEditing(announcement);
  const [chosenRoster, setStaged] = useState(NOBODY);
  const staged = useMemo(() => stillToDo(chosenRoster, repo), [chosenRoster, repo]);
  const [chosenBranch, setChosenBranch] = useState<string>();
  const sections = useRef<HTMLDivElement>(null);
  const [isSaving, setIsSaving] = useState(false);
  const [problem, setProblem] = useState<SaveProblem>();

  const saved = settingsFormOf(announcement);
  const isOwnUpstream = upstreamMatchesRepo(form.upstream, announcement.pubkey, repo.identifier, [
    ...repo.cloneUrls,
    ...form.otherGitServers,
  ]);
  const written = isOwnUpstream ? { ...form, upstream: saved.upstream } : form;
  const hasNewFields = changedFields(saved, written).length > 0;
  const hasNewRoster = staged.invited.length + staged.removed.length > 0;

  const branches = repoState?.refs.flatMap(({ name }) => branchName(name) ?? []).sort();
  const headBranch = repoState?.headBranch;
  const branch = chosenBranch ?? headBranch ?? branches?.[0] ?? "";
  const hasNewBranch = chosenBranch !== undefined && chosenBranch !== headBranch;

  const isMembershipBusy = membership?.pendingIntent !== undefined;
  const mayPublishFields = form.name.trim() !== "" && isInfrastructureComplete(form);
  const mayPublishRoster =
    (mayEditRoster(repo) || staged.invited.length === 0) &&
    membership?.enabled === true &&
    !isMembershipBusy &&
    stateReading !== "loading";
  const maySave =
    (hasNewFields || hasNewRoster || hasNewBranch) &&
    (!hasNewFields || mayPublishFields) &&
    (!hasNewRoster || mayPublishRoster) &&
    !upstream.isUnreadable &&
    !isOwnUpstream &&
    upstream.status !== "loading" &&
    conflicts.length === 0 &&
    !isSaving;

  const save = async (acceptsUnreadRelays: boolean) => {
    if (!membership || !account) return;
    const left = findLeftEntry(sections.current);
    if (left) {
      left.scrollIntoView({ block: "center" });
      left.focus({ preventScroll: true });
      const reason = `“${left.value.trim()}” is not added yet. Add it, or clear the field.`;
      return setProblem({ reason, wayOn: "change" });
    }
    if (form.customTags.some(marksAsPrivate)) {
      const reason =
        "A tag can’t make this repository private: it is public already. Remove the tag “private”, and create a new repository that is private from the start.";
      return setProblem({ reason, wayOn: "change" });
    }
    const isStillHere = rememberPage();
    setIsSaving(true);
    setProblem(undefined);
    const { pubkey } = announcement;
    const openServers: OpenServers = (cloneUrls, signal) =>
      openGitServers(cloneUrls, repo.isPrivate, account, signal);
    try {
      const changes = {
        acceptsUnreadRelays,
        fields: hasNewFields ? announcementFields(announcement, form, repo.cloneUrls) : undefined,
        announcementId: announcement.id,
        roster: hasNewRoster ? { addPubkeys: staged.invited, removePubkeys: staged.removed } : undefined,
        restoresBranches: staged.restoresBranches === true,
        branch: hasNewBranch ? branch : undefined,
        stateId: repoState?.event.id,
      };
      await saveAndFollow(
        () => saveRepositorySettings({ repo, pubkey, membership, openServers, execute }, changes),
        {
          ...{ repo, pubkey, before: saved, saved: form },
          branch: changes.branch,
        },
      );
      if (isStillHere()) navigate(`${basePath}/about`);
    } catch (failure) {
      const reason = messageOf(failure, "Failed to save changes");
      setProblem({ reason, wayOn: wayOnAfter(failure) });
      if (!isStillHere())
        toast({
          variant: "destructive",
          title: `The settings of ${repo.name} were not saved`,
          description: reason,
        });
    } finally {
      setIsSaving(false);
    }
  };

  return (
    <>
      <div ref={sections} className="mx-auto flex max-w-3xl flex-col gap-4 px-4 py-6">
        <PageHead title={`Settings · ${repo.name}`} />
        <div className="space-y-2">
          <BackLink to={`${basePath}/about`} label="Back to About" />
          <h1 className="text-xl font-semibold">Repository settings</h1>
        </div>
        <NewerVersionNotice conflicts={conflicts} newer={saved} onSettle={settle} />
        <DetailsSection form={form} onChange={change} upstream={upstream} isOwnUpstream={isOwnUpstream} />
        <DefaultBranchSection
          branches={branches}
          current={headBranch}
          chosen={branch}
          onChoose={setChosenBranch}
        />
        {membership && (
          <MaintainersSection
            repo={repo}
            basePath={basePath}
            staged={staged}
            onStage={setStaged}
            membership={membership}
          />
        )}
        <InfrastructureSection repo={repo} announcement={announcement} form={form} onChange={change} />
        <CustomTagsSection tags={form.customTags} onChange={(customTags) => change({ customTags })} />
        <DangerZone
          repo={repo}
          announcement={announcement}
          basePath={basePath}
          isBusy={isSaving || isMembershipBusy}
        />
      </div>
      <div className="sticky bottom-0 z-30 border-t bg-surface/95 pb-[env(safe-area-inset-bottom)] backdrop-blur">
        <div className="mx-auto max-w-3xl space-y-2 px-4 py-2.5">
          {problem && (
            <div
              role="alert"
              className="flex flex-wrap items-center gap-3 rounded-md bg-closed-soft px-3 py-2 text-sm text-danger"
            >
              <span className="min-w-0 flex-1 wrap-anywhere">
                <RefusalText text={problem.reason} basePath={basePath} />
              </span>
              {maySave && problem.wayOn !== "change" && <RetryButton onRetry={() => save(false)} />}
              {maySave && problem.wayOn === "overrule" && (
                <Button size="sm" variant="outline" onClick={() => save(true)}>
                  Save anyway
                </Button>
              )}
            </div>
          )}
          <div className="flex flex-wrap justify-end gap-2">
            <Button variant="ghost" asChild>
              <Link to={`${basePath}/about`}>Cancel</Link>
            </Button>
            <Button busy={isSaving} disabled={!maySave} onClick={() => save(false)}>
              {isSaving ? "Saving…" : "Save changes"}
            </Button>
          </div>
        </div>
      </div>
    </>
  );
}
