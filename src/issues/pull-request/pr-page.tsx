/*
 * Leads from an address to the page of a pull request or patch series, in three steps. PrPage
 * sends the address of a later patch on to its series, PrById looks the item up and covers the
 * cases where it can't be shown here, and ShownPr lays out the page. There the code, the thread
 * and the version being read are worked out once and handed to whichever tab is open, so header,
 * notices, tabs and sidebar agree on them.
 */
import { Navigate, useLocation } from "react-router";
import { useProfile } from "@/identity/people/use-profile";
import type { RepoSubPageRoute } from "@/links/repository-sub-page";
import { useEventById } from "@/nostr/use-event";
import { useMergeRun } from "@/patches/merge-panel/use-merge-run";
import type { PrItem } from "@/patches/model/pull-request-model";
import { usePullRequest } from "@/patches/model/use-pull-request";
import { isPrivateElsewhere } from "@/repo/items/item-repository";
import { useRepoContext, useRepoRelays } from "@/repo/repo-context";
import { PageHead } from "@/ui/page-head";
import { ForeignItemBanner } from "../item-page/foreign-item-banner";
import { MissingItem } from "../item-page/missing-item";
import { useItemPage } from "../item-page/use-item-page";
import { PrStackBanner } from "../stacks/stack-banner";
import { useInferredStacks } from "../stacks/use-inferred-stacks";
import { ClaimedStartNotice } from "./claimed-start-notice";
import { CommitSubPage } from "./commit-sub-page";
import { CommitsTab } from "./commits-tab";
import { ConversationTab } from "./conversation-tab";
import { EncodedMailNotice } from "./encoded-mail-notice";
import { FilesTab } from "./files-tab";
import { MissingPatchesNotice } from "./missing-patches-notice";
import { NewVersionNotice } from "./new-version-notice";
import { OwnCommitLinks } from "./own-commit-links";
import { PrHeader } from "./pr-header";
import { laterPatchPath, prTabFromPath } from "./pr-location";
import { PrSidebar } from "./pr-sidebar";
import { prStatusOptions } from "./pr-status-options";
import { PrTabs } from "./pr-tabs";
import { TargetBranchNotice } from "./target-branch-notice";
import { UnmergedCommitsNotice } from "./unmerged-commits-notice";
import { usePrCode } from "./use-pr-code";
import { usePrThread } from "./use-pr-thread";
import { useReadVersion } from "./use-read-version";

const DESCRIPTION_LENGTH = 160;

/** The page of a pull request or a patch series. Nothing that somebody is writing there follows them to another one. */
export function PrPage({ route }: { route: RepoSubPageRoute<"pr" | "pr-commit"> }) {
  const { prId = "" } = route;
  const commit = route.subPage === "pr-commit" ? route.prCommitId : undefined;
  const { basePath } = useRepoContext();
  const relayHints = useRepoRelays();
  const event = useEventById(prId);
  // Until the event has arrived this is undefined and PrById is shown for the id as given; the
  // redirect follows once the event turns out to be a later patch. The first patch of a series
  // yields no path, so the redirect ends there.
  const seriesPath = event && laterPatchPath(event, { basePath, commit, relayHints });
  // Replacing the history entry keeps the Back button from landing on the address that redirects.
  if (seriesPath) return <Navigate replace to={seriesPath} />;
  // The key makes React drop all state below when prId changes, drafts included. commitId is left
  // out of it, so going from commit to commit within one pull request keeps that state.
  return <PrById key={prId} prId={prId} commitId={commit} />;
}

function PrById({ prId, commitId }: { prId: string; commitId: string | undefined }) {
  const { basePath, pubkey, repo } = useRepoContext();
  const { pr, search, searchMore } = usePullRequest(prId);
  const picture = useProfile(pubkey)?.picture;
  // ShownPr is mounted only with an item in hand, so its hooks never have to deal with a missing
  // one. An item that is private to another repository gets the banner alone in its place, and
  // MissingItem stands in for as long as none is found.
  return (
    <div className="mx-auto w-full max-w-[1280px] px-4 py-4">
      <PageHead
        title={pr?.currentSubject ?? "PR"}
        description={pr?.content.slice(0, DESCRIPTION_LENGTH) || "Loading PR..."}
        image={picture}
        imageText={repo.name}
      />
      {pr && isPrivateElsewhere(pr.event, repo) ? (
        <ForeignItemBanner item={pr} itemLabel="pull request" />
      ) : pr ? (
        <ShownPr pr={pr} commitId={commitId} />
      ) : (
        <MissingItem
          itemId={prId}
          itemLabel="PR"
          backPath={`${basePath}/prs`}
          backLabel="Back to PRs"
          search={search}
          searchMore={searchMore}
        />
      )}
    </div>
  );
}

function ShownPr({ pr, commitId }: { pr: PrItem; commitId: string | undefined }) {
  const { id, itemType, targetBranch, revisions } = pr;
  // The path from the context wins; the default is built from the item's id, which is why id has
  // to be taken from pr first.
  const { basePath, prBasePath = `${basePath}/prs/${id}` } = useRepoContext();
  const { pathname } = useLocation();
  const stacks = useInferredStacks();
  // Has to come before usePrCode, which takes the merge attempt into account. The same run goes on
  // to the conversation tab, so both work from one attempt.
  const mergeRun = useMergeRun(pr.status);
  const code = usePrCode(pr, mergeRun.attempt);
  const page = useItemPage(pr);
  const tab = prTabFromPath(pathname);
  const showsCode = code.commitCount !== undefined || tab === "files"; // which may come before the commits
  // Keeps track of the version that is on screen. While isOld is true, the files tab goes on
  // showing reading.version, and the notice at the bottom offers the newest.
  const reading = useReadVersion(code.newest, tab === "files", showsCode);

  const { ownCount, openStackParent, includedPrs, isClaimed, start } = code.mergeBase;
  // Holds only once everything is known: an ownCount that is still undefined, or a parent that is
  // anything but null, keeps it false. With an ownCount of 2, a null parent and no included pull
  // requests it is true.
  const standsAlone = ownCount !== undefined && openStackParent === null && includedPrs.length === 0;

  const isPatch = itemType === "patch";
  const thread = usePrThread(pr, code, page.thread, prBasePath);
  const shared = { pr, code, prBasePath };
  // Header and sidebar get the same controls, so status options and rights can't differ between
  // them.
  const controls = {
    item: pr,
    reading: page.reading,
    variant: "pr",
    statusOptions: prStatusOptions(page.rights.canSayMerged),
    rights: page.rights,
    repoCoords: page.repoCoords,
  } as const;
  // The page of one commit and the files take the full width, while the commit list and the
  // conversation share a grid with the sidebar. A commit id counts only on the commits tab. In the
  // notice at the end, a shown version with the newest one's id means that it merely gained
  // commits, so nobody is named as having pushed. Dismissing it moves on to the newest version
  // just as showing it does, and isn't offered on the files tab, where the older one is still in
  // view.
  return (
    <div className="flex flex-col gap-4">
      <PrHeader {...controls} />
      <PrTabs {...shared} reading={page.reading} tab={tab} />
      {targetBranch && <TargetBranchNotice branch={targetBranch} target={code.target} status={pr.status} />}
      <UnmergedCommitsNotice pr={pr} code={code} />
      <MissingPatchesNotice pr={pr} code={code} />
      <EncodedMailNotice series={code.newest.series} />
      {isClaimed && (showsCode || start.status === "failed") && (
        <ClaimedStartNotice mergeBase={code.mergeBase} />
      )}
      {stacks && <PrStackBanner stacks={stacks} prId={id} standsAlone={standsAlone} />}
      {page.isForeign && <ForeignItemBanner item={pr} itemLabel={isPatch ? "patch" : "pull request"} />}
      <OwnCommitLinks code={code} prBasePath={prBasePath}>
        {tab === "commits" && commitId !== undefined ? (
          <CommitSubPage {...shared} thread={thread} commitId={commitId} />
        ) : tab === "files" ? (
          <FilesTab {...shared} thread={thread} version={reading.version} />
        ) : (
          <div className="grid gap-6 lg:grid-cols-[minmax(0,1fr)_280px]">
            {tab === "commits" ? (
              <div className="min-w-0">
                <CommitsTab {...shared} />
              </div>
            ) : (
              <ConversationTab
                {...shared}
                mergeRun={mergeRun}
                isNewVersion={reading.isOld}
                page={page}
                thread={thread}
              />
            )}
            <PrSidebar {...controls} code={code} />
          </div>
        )}
      </OwnCommitLinks>
      {reading.isOld && (
        <NewVersionNotice
          pushedBy={
            reading.version.id === code.newest.id ? undefined : (revisions.at(-1)?.pubkey ?? pr.pubkey)
          }
          filesPath={`${prBasePath}/files`}
          onShow={reading.showNewest}
          onDismiss={tab === "files" ? undefined : reading.showNewest}
        />
      )}
    </div>
  );
}
