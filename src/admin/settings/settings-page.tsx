/*
 * Shows a repository's settings to a person who may edit them, and otherwise a loading message, a
 * redirect or a refusal. The outer component narrows the resolved repository to the active
 * person's view and their own announcement, and mounts the form only when it has both. In the
 * form, the editing state feeds the hook that tells what is unsaved, and both feed the one that
 * saves. The sections receive values from these hooks and hand changes back through callbacks.
 */
import { CircleAlert } from "lucide-react";
import { useMemo, useRef, useState } from "react";
import { Link, Navigate } from "react-router";
import { RefusalText } from "@/admin/membership/refusal-text";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveCopyOf } from "@/events/authority/resolve-repository";
import { rightsIn } from "@/events/authority/rights";
import { withCurrentTexts } from "@/events/repository/announcement-builder";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useAuthModal } from "@/identity/sign-in/auth-modal-context";
import type { RepoSubPageRoute } from "@/links/repository-sub-page";
import type { ResolvedRepository } from "@/repo/finding/repository-resolution";
import { KeptRefsText } from "@/repo/kept-refs-text";
import { useRepoContext, useResolvedRepo } from "@/repo/repo-context";
import { useRefsToKeep } from "@/repo/use-refs-to-keep";
import { BackLink } from "@/ui/back-link";
import { Button } from "@/ui/controls/button";
import { RetryButton } from "@/ui/feedback/retry-controls";
import { LoadingMessage } from "@/ui/loading-message";
import { PageHead } from "@/ui/page-head";
import { StatusPage } from "@/ui/status-page";
import { AdvancedRepairPage } from "../advanced-repair/advanced-repair-page";
import { CustomTagsSection } from "./custom-tags-section";
import { DangerZone } from "./danger-zone";
import { DefaultBranchSection } from "./default-branch-section";
import { DetailsSection } from "./details-section";
import { InfrastructureSection } from "./infrastructure-section";
import { MaintainersSection } from "./maintainers-section";
import { NewerVersionNotice } from "./newer-version-notice";
import { useSavingSettings } from "./use-saving-settings";
import { useSettingsEditing } from "./use-settings-editing";
import { type OwnRepository, useUnsavedSettings } from "./use-unsaved-settings";

export function RepositorySettingsPage({ route }: { route: RepoSubPageRoute<"settings"> }) {
  // Two separate components, so the hooks for ordinary settings don't run while the repair page is
  // shown.
  return route.isAdvancedRepair ? <AdvancedRepairPage /> : <MaintainersSettings />;
}

/** The settings of a repository, for those who maintain it. */
function MaintainersSettings() {
  const { basePath } = useRepoContext();
  const resolved = useResolvedRepo();
  const user = useActivePubkey();
  const { openAuthModal } = useAuthModal();
  // Keeps the same view object between renders until the repository or the account changes, which
  // in turn keeps the announcement below from being rebuilt.
  const repo = useMemo(() => viewOf(resolved, user), [resolved, user]);
  const announcement = useMemo(() => {
    // The view can hold announcements by several maintainers. Only the one signed with the active
    // key may be edited, as a person can replace only their own.
    const own = repo?.confirmedAnnouncements.find(({ pubkey }) => pubkey === user);
    return repo && own && withCurrentTexts(own, repo);
  }, [repo, user]);
  const [hasBegun, setHasBegun] = useState(false);
  // Setting state while rendering makes React render again at once; the check on hasBegun keeps
  // that from repeating. The flag is never reset, so it still tells that the settings were open
  // after the person has lost the right to them.
  if (repo && !hasBegun) setHasBegun(true);
  // Has to come before the refusal, because the view is also undefined while the repository is
  // still loading. All hooks stand above this first return, since React needs them in the same
  // order on each render.
  if (!resolved) return <LoadingMessage message="Loading…" />;
  // Whoever has just left here isn't told that they may not be here.
  if (!repo && hasBegun && user && resolved.repo.departedMaintainers.includes(user))
    return <Navigate to={`${basePath}/about`} replace />;
  // Reached also by people who aren't logged in; only they are offered the button to do so.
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
  // The key ties the form to the author. Switching to another maintainer's account mounts a fresh
  // form, so edits held in it don't pass to the other announcement, while a newer version by the
  // same author leaves the form mounted.
  return (
    <SettingsForm key={announcement.pubkey} resolved={resolved} repo={repo} announcement={announcement} />
  );
}

/** The repository as the person's own copy shows it, if they maintain it. */
function viewOf(
  resolved: ResolvedRepository | undefined,
  user: string | undefined,
): RepositoryView | undefined {
  // The right is checked on the repository as it was resolved, and only then is the person's own
  // copy worked out. Callers get undefined alike for loading, no account and no right.
  if (!resolved || user === undefined || !rightsIn(resolved.repo, user).settings) return undefined;
  return resolveCopyOf(resolved.repo, user);
}

/** Takes the person to the first field marked with `data-adds` whose text has not been added to anything, and gives that text. */
function goToLeftText(form: HTMLElement | null): string | undefined {
  // Before the sections are mounted there is no element to search, and the empty list makes the
  // function return undefined.
  const fields = form?.querySelectorAll<HTMLInputElement>("input[data-adds]") ?? [];
  const left = [...fields].find(({ value }) => value.trim() !== "");
  left?.scrollIntoView({ block: "center" });
  // Focusing would normally scroll as well and could undo the centred position set just before.
  left?.focus({ preventScroll: true });
  // Undefined means that no text was left over; spaces alone don't count as text.
  return left?.value.trim();
}

function SettingsForm(own: OwnRepository) {
  const { repo, announcement } = own;
  const { basePath } = useRepoContext();
  // Marks where to look for left-over text: the sections only, not the bar with the buttons.
  const sections = useRef<HTMLDivElement>(null);
  // The order of these hooks follows their data: the editing state goes into useUnsavedSettings,
  // and the results of both go into useSavingSettings.
  const editing = useSettingsEditing(announcement);
  const { form, upstream, conflicts, change, settle } = editing;
  const unsaved = useUnsavedSettings(own, editing);
  const { saved, membership, staged } = unsaved;
  const refsToKeep = useRefsToKeep();
  // The search is passed as a function, so it reads the ref when it is called, after the sections
  // have been mounted, and finds what the inputs hold at that time.
  const { maySave, isSaving, problem, save } = useSavingSettings(own, editing, unsaved, () =>
    goToLeftText(sections.current),
  );

  // While saving, the sections are inert and can't be changed, but the bar below lies outside
  // them, so its messages and Cancel stay within reach. A problem's wayOn decides what is offered:
  // "retry" gives one button, "overrule" adds "Save anyway", which alone calls save with true, and
  // "wait" gives none and a milder colour. Without membership, the maintainers section is left
  // out. The note on kept refs appears only when the settings are ready and the branches aren't
  // being restored.
  return (
    <>
      <div
        ref={sections}
        inert={isSaving}
        className="inert:opacity-60 mx-auto flex max-w-3xl flex-col gap-4 px-4 py-6"
      >
        <PageHead title={`Settings · ${repo.name}`} />
        <div className="space-y-2">
          <BackLink to={`${basePath}/about`} label="Back to About" />
          <h1 className="text-xl font-semibold">Repository settings</h1>
        </div>
        <NewerVersionNotice conflicts={conflicts} newer={saved} onSettle={settle} />
        <DetailsSection
          form={form}
          onChange={change}
          upstream={upstream}
          isOwnUpstream={unsaved.isOwnUpstream}
        />
        <DefaultBranchSection
          branches={unsaved.branches}
          current={unsaved.headBranch}
          chosen={unsaved.branch}
          onChoose={editing.chooseBranch}
        />
        {membership && (
          <MaintainersSection
            repo={repo}
            basePath={basePath}
            staged={unsaved.staged}
            onStage={editing.stage}
            membership={membership}
          />
        )}
        <InfrastructureSection repo={repo} announcement={announcement} form={form} onChange={change} />
        <CustomTagsSection tags={form.customTags} onChange={(customTags) => change({ customTags })} />
        <DangerZone
          repo={repo}
          announcement={announcement}
          basePath={basePath}
          isBusy={isSaving || membership?.pendingIntent !== undefined}
        />
      </div>
      <div className="sticky bottom-0 z-30 border-t bg-surface/95 pb-[env(safe-area-inset-bottom)] backdrop-blur">
        <div className="mx-auto max-w-3xl space-y-2 px-4 py-2.5">
          {problem && (
            <div
              role="alert"
              className={`flex flex-wrap items-center gap-3 rounded-md px-3 py-2 text-sm ${problem.wayOn === "wait" ? "bg-warning-soft" : "bg-closed-soft text-danger"}`}
            >
              <span className="min-w-0 flex-1 basis-64 wrap-anywhere">
                <RefusalText text={problem.reason} basePath={basePath} />
              </span>
              {maySave && (problem.wayOn === "retry" || problem.wayOn === "overrule") && (
                <RetryButton onRetry={() => save(false)} />
              )}
              {maySave && problem.wayOn === "overrule" && (
                <Button size="sm" variant="outline" onClick={() => save(true)}>
                  Save anyway
                </Button>
              )}
            </div>
          )}
          {unsaved.isReady && !staged.restoresBranches && refsToKeep.length > 0 && (
            <div role="status" className="text-sm">
              <KeptRefsText refs={refsToKeep} act="Saving" />
            </div>
          )}
          <div className="flex flex-wrap items-center justify-end gap-2">
            {unsaved.changedParts.length > 0 && (
              <p className="w-full text-sm text-muted sm:w-auto sm:flex-1">
                Unsaved: {unsaved.changedParts.join(", ")}
              </p>
            )}
            <Button variant="ghost" asChild>
              <Link to={`${basePath}/about`} onClick={editing.forget}>
                Cancel
              </Link>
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
