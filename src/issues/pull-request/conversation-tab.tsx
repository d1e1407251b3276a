/*
 * Lays out the conversation of a pull request or patch series, from the checks and the first post
 * through the timeline to merging and the composer. The timeline gets a function that turns a
 * revision into a patch set entry, an update entry or nothing. Two helpers at the end work out
 * which event a new comment answers and which commit an update followed. The tip's commit id is
 * shared by the check cards above and below the timeline.
 */
import type { NostrEvent } from "nostr-tools/pure";
import { PullRequestChecksCard, PullRequestPreviewCard } from "@/ci/runs/ci-cards";
import { CiMarksProvider } from "@/ci/runs/ci-marks";
import type { CommentThreadContextValue } from "@/conversation/comments/comment-thread-context";
import { CommentComposer } from "@/conversation/composer/comment-composer";
import { replyDraftScope } from "@/conversation/drafts/draft-scopes";
import { useDraftScopes } from "@/conversation/drafts/use-draft";
import { tagValue } from "@/events/tag-values";
import { CheckedCommitNotice } from "@/patches/commits/checked-commit-notice";
import type { useMergeRun } from "@/patches/merge-panel/use-merge-run";
import type { PrItem, PrRevision } from "@/patches/model/pull-request-model";
import { useItemMentions } from "@/repo/items/use-item-mentions";
import { useRepoContext } from "@/repo/repo-context";
import { Separator } from "@/ui/controls/separator";
import { ItemCoverNote } from "../item-page/item-cover-note";
import { ItemRootCard } from "../item-page/item-root-card";
import { ItemTimeline } from "../item-page/item-timeline";
import type { useItemPage } from "../item-page/use-item-page";
import { FirstCommits } from "./first-commits";
import { MergeSection } from "./merge-section";
import { PatchRevisionEntry } from "./patch-revision-entry";
import { PrUpdateEntry } from "./pr-update-entry";
import { useLatestCommitIds } from "./use-latest-commit-ids";
import type { PrCode } from "./use-pr-code";

interface ConversationTabProps {
  pr: PrItem;
  code: PrCode;
  mergeRun: ReturnType<typeof useMergeRun>;
  /** It has come while the page was read. */
  isNewVersion: boolean;
  page: ReturnType<typeof useItemPage>;
  thread: CommentThreadContextValue;
  prBasePath: string;
}

/** What was said about a pull request, what happened to it, and the way to merge it. */
export function ConversationTab(props: ConversationTabProps) {
  const { pr, code, page, thread, prBasePath } = props;
  const { id, event, status, revisions } = pr;
  const { rights, repoCoords, priorityPubkeys } = page;
  const { isBuzz } = useRepoContext().repo;
  const mentions = useItemMentions(id);
  const latestCommitIds = useLatestCommitIds(pr, code);

  const answered = useAnsweredVersion(pr);
  // Both the right and the status are needed. In any other case the composer is still drawn, but
  // without the status actions.
  const canClose = rights.isAuthorised && (status === "open" || status === "draft");
  const ci = { rootId: id, tipCommitId: pr.tip.commitId };
  return (
    <div className="flex min-w-0 flex-col gap-4">
      <PullRequestPreviewCard {...ci} />
      <ItemCoverNote
        item={pr}
        canEdit={rights.canAnnotate}
        repoCoords={repoCoords}
        priorityPubkeys={priorityPubkeys}
      />
      <CiMarksProvider of="sites of a pull request" ids={[id]}>
        <ItemRootCard
          event={event}
          content={pr.content}
          repoCoords={repoCoords}
          hasCoverLetter={pr.hasCoverLetter}
          isDeleted={status === "deleted"}
        >
          <FirstCommits pr={pr} code={code} latestCommitIds={latestCommitIds} prBasePath={prBasePath} />
        </ItemRootCard>
        <Separator />
        <ItemTimeline
          item={pr}
          mentions={mentions}
          variant="pr"
          repoCoords={repoCoords}
          thread={thread}
          reading={page.reading}
          emptyText="No activity yet. The conversation awaits its first voice."
          renderRevision={(revision: PrRevision) => {
            // Found by identity, so the revision has to be the very object in pr.revisions. A copy
            // would give -1 and be shown as number 0.
            const index = revisions.indexOf(revision);
            const shared = { revisionNumber: index + 1, prBasePath };
            if (revision.type === "patch-set") {
              // The first patch set gets no entry of its own when pr.initialPatchCommits is set:
              // the function then returns false, which React draws as nothing.
              const isInFirstPost = index === 0 && pr.initialPatchCommits !== undefined;
              // True only if there is a revision before this one and it is not superseded. For the
              // first, the lookup at -1 gives undefined, which is not false; a second one that
              // follows a superseded first is no addition either.
              const isAddition = revisions[index - 1]?.superseded === false;
              return !isInFirstPost && <PatchRevisionEntry {...shared} {...{ revision, isAddition }} />;
            }
            return (
              <PrUpdateEntry
                {...shared}
                update={revision}
                code={code}
                previousTipCommitId={tipBefore(pr, index)}
                latestCommitIds={latestCommitIds}
                repoCoords={repoCoords}
              />
            );
          }}
        />
      </CiMarksProvider>
      <PullRequestChecksCard {...ci} notice={<CheckedCommit revision={revisions.at(-1)} />} />
      <MergeSection {...props} />
      {!isBuzz && (
        <CommentComposer
          rootEvent={event}
          repoCoords={repoCoords}
          parentEvent={answered}
          priorityPubkeys={priorityPubkeys}
          statusActions={canClose ? "pr" : undefined}
        />
      )}
    </div>
  );
}

/**
 * Speaks only if the given revision is a patch set, whose last patch is taken as the tip. A set
 * without patches has no tip and draws nothing.
 */
function CheckedCommit({ revision }: { revision: PrRevision | undefined }) {
  if (revision?.type !== "patch-set") return null;
  const { patches, cloneUrls } = revision;
  const tip = patches.at(-1);
  return tip && <CheckedCommitNotice patch={tip} series={patches} fallbackUrls={cloneUrls} />;
}

/**
 * Comments on a series are about its newest version. Whoever began to write about an earlier one finishes that first:
 * nothing typed goes away when another version arrives.
 */
function useAnsweredVersion({ event, revisions }: PrItem): NostrEvent {
  const begun = useDraftScopes(replyDraftScope(""));
  // Revisions of another type give an empty list, which flatMap drops. A pull request without
  // patch sets thus has no versions, and its own event is answered.
  const versions = revisions.flatMap((revision) =>
    revision.type === "patch-set" ? revision.rootPatchEvent : [],
  );
  // With versions A, B and C and replies begun to A and B, B is answered. Once neither draft is
  // left, it is C, the last.
  return versions.findLast(({ id }) => begun.includes(replyDraftScope(id))) ?? versions.at(-1) ?? event;
}

/** The newest commit that a pull request had until the update. */
function tipBefore({ event, revisions }: PrItem, index: number): string | undefined {
  // The slice leaves out the update itself, and revisions without a tip are passed over. For index
  // 2, with a tip on revision 0 but none on 1, the result is that of 0. If no earlier one has a
  // tip, as for index 0, the c tag of the first event counts.
  const earlier = revisions.slice(0, index).findLast(({ tipCommitId }) => tipCommitId);
  return earlier?.tipCommitId ?? tagValue(event, "c");
}
