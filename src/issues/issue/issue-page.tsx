/*
 * Draws the page of a single issue, from the id in the route to the finished layout. The id goes
 * through useIssue, and what comes back decides between three views: the full issue, only a banner
 * that leads elsewhere, or a notice with the search for an issue that isn't there. The full view
 * gathers rights, reading state and thread settings from useItemPage and hands them on to header,
 * timeline, composer and sidebar, so that these agree with each other.
 */
import { MessageSquare } from "lucide-react";
import { useMemo } from "react";
import { CommentComposer } from "@/conversation/composer/comment-composer";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useProfile } from "@/identity/people/use-profile";
import { countedText } from "@/lib/number-text";
import type { RepoSubPageRoute } from "@/links/repository-sub-page";
import { isPrivateElsewhere } from "@/repo/items/item-repository";
import { useItemMentions } from "@/repo/items/use-item-mentions";
import { useRepoContext } from "@/repo/repo-context";
import { Separator } from "@/ui/controls/separator";
import { PageHead } from "@/ui/page-head";
import { ForeignItemBanner } from "../item-page/foreign-item-banner";
import { ItemCoverNote } from "../item-page/item-cover-note";
import { ItemHeader } from "../item-page/item-header";
import { ItemRootCard } from "../item-page/item-root-card";
import { ItemSidebar } from "../item-page/item-sidebar";
import { ItemTimeline } from "../item-page/item-timeline";
import { MissingItem } from "../item-page/missing-item";
import type { StatusOption } from "../item-page/status-dropdown";
import { knownCommentCount } from "../item-page/use-discussion-reading";
import { useItemPage } from "../item-page/use-item-page";
import type { IssueDetail } from "./issue-model";
import { useIssue } from "./use-issue";

/**
 * What the status control offers in header and sidebar. "deleted" is a status that an issue can
 * have too, but nobody can choose it here.
 */
const STATUS_OPTIONS: readonly StatusOption[] = [
  { value: "open", label: "Open" },
  { value: "resolved", label: "Resolved" },
  { value: "closed", label: "Closed" },
];
/**
 * Counted in UTF-16 units, as slice does: of a text of 500 the page description gets the first
 * 160, and a shorter text is used whole.
 */
const DESCRIPTION_LENGTH = 160;

/** The page of one issue. Nothing that somebody is writing there follows them to another one. */
export function IssuePage({ route: { issueId = "" } }: { route: RepoSubPageRoute<"issue"> }) {
  // Another id is another key, so React throws the old component away with its state instead of
  // updating it. Without the key, state held below here could outlive the change of issue. A route
  // without an id arrives as an empty string.
  return <IssueById key={issueId} issueId={issueId} />;
}

/**
 * The order of the cases matters: an issue that is private elsewhere is present as well, so it has
 * to be tested before the plain case, or its whole discussion would be laid out here.
 */
function IssueById({ issueId }: { issueId: string }) {
  const { basePath, pubkey, repo } = useRepoContext();
  // An undefined issue may still be on its way or may not exist. Both end up at MissingItem, which
  // gets the state of the search to tell them apart.
  const { issue, search, searchMore } = useIssue(issueId);
  const picture = useProfile(pubkey)?.picture;
  return (
    <div className="mx-auto w-full max-w-[1280px] px-4 py-4">
      <PageHead
        title={issue?.currentSubject ?? "Issue"}
        description={issue ? issue.content.slice(0, DESCRIPTION_LENGTH) : "Loading issue..."}
        image={picture}
        imageText={repo.name}
      />
      {issue && isPrivateElsewhere(issue.event, repo) ? (
        <ForeignItemBanner item={issue} itemLabel="issue" />
      ) : issue ? (
        <ShownIssue issue={issue} />
      ) : (
        <MissingItem
          itemId={issueId}
          itemLabel="Issue"
          backPath={`${basePath}/issues`}
          backLabel="Back to issues"
          search={search}
          searchMore={searchMore}
        />
      )}
    </div>
  );
}

/**
 * Rendered only with an issue at hand, so the hooks here can rely on its id and event without
 * testing for undefined.
 */
function ShownIssue({ issue }: { issue: IssueDetail }) {
  const { id, event, status } = issue;
  const { repo, basePath } = useRepoContext();
  const isSignedIn = useActivePubkey() !== undefined;
  const mentions = useItemMentions(id);
  const { rights, isForeign, repoCoords, priorityPubkeys, reading, thread: itemThread } = useItemPage(issue);
  // Undefined when the number can't be told yet; the heading then says "Comments" without a
  // number, so that no wrong count is shown.
  const commentCount = knownCommentCount(issue, reading);
  // Memoised because a new object on each render would look like a change to whatever compares it.
  // isReadOnly comes after the spread, so it wins over a field of that name in itemThread.
  const thread = useMemo(() => ({ ...itemThread, isReadOnly: !isSignedIn }), [itemThread, isSignedIn]);
  // Header and sidebar both take this, so they can't differ in status options or rights. "as
  // const" keeps variant as the literal "issue" instead of widening it to string.
  const shared = {
    item: issue,
    reading,
    variant: "issue",
    statusOptions: STATUS_OPTIONS,
    rights,
    repoCoords,
  } as const;
  // The composer gets the status action only if both hold. For a "closed" or "resolved" issue it
  // gets undefined, even when the visitor is authorised, and then only offers to comment.
  const canSettle = rights.isAuthorised && status === "open";
  return (
    <div className="flex flex-col gap-4">
      <ItemHeader {...shared} itemWord="issue" />
      {isForeign && <ForeignItemBanner item={issue} itemLabel="issue" />}
      <div className="grid gap-6 lg:grid-cols-[minmax(0,1fr)_280px]">
        <div className="flex min-w-0 flex-col gap-4">
          <ItemCoverNote
            item={issue}
            canEdit={rights.canAnnotate}
            repoCoords={repoCoords}
            priorityPubkeys={priorityPubkeys}
          />
          <ItemRootCard
            event={event}
            content={issue.content}
            isDeleted={status === "deleted"}
            repoCoords={repoCoords}
          />
          <h2 className="flex items-center gap-2 font-semibold">
            <MessageSquare className="size-4 text-muted" aria-hidden />
            {commentCount === undefined ? "Comments" : countedText(commentCount, "comment")}
          </h2>
          <Separator />
          <ItemTimeline
            item={issue}
            mentions={mentions}
            variant="issue"
            repoCoords={repoCoords}
            thread={thread}
            reading={reading}
            emptyText="No comments yet. The conversation awaits its first voice."
          />
          {!repo.isBuzz && (
            <CommentComposer
              rootEvent={event}
              repoCoords={repoCoords}
              priorityPubkeys={priorityPubkeys}
              statusActions={canSettle ? "issue" : undefined}
            />
          )}
        </div>
        <ItemSidebar {...shared} backPath={`${basePath}/issues`} backLabel="Back to issues" />
      </div>
    </div>
  );
}
