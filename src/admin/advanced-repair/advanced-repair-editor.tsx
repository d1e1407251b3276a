import { Plus } from "lucide-react";
import type { NostrEvent } from "nostr-tools/pure";
import { type ReactNode, type Ref, useDeferredValue, useId, useMemo, useRef, useState } from "react";
import { RepositoryMembershipMutationRefusal } from "@/events/authority/membership-refusal";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveOwnCopy } from "@/events/authority/resolve-repository";
import {
  isRole,
  type RoleRecordDraft,
  roleRecordTagStatus,
  roleTagFromDraft,
} from "@/events/authority/role-record";
import { MEMBERSHIP_TAG_NAMES } from "@/events/repository/announcement-builder";
import { openGitServers } from "@/git/access/open-git-servers";
import { useSignerAccount } from "@/identity/accounts/use-signer-account";
import { messageOf } from "@/lib/error-message";
import { unixNow } from "@/lib/newest-first";
import type { ResolvedRepository } from "@/repo/finding/repository-resolution";
import { useRepoContext } from "@/repo/repo-context";
import { UnreadRelaysError } from "@/repo/write-preflight/repository-preflight";
import { useRepositoryReplaceablePreflight } from "@/repo/write-preflight/use-repository-preflight";
import { Button } from "@/ui/controls/button";
import { RetryButton } from "@/ui/feedback/retry-controls";
import { recordsUnderLead } from "../membership/records-under-lead";
import { LeadChoice } from "./lead-choice";
import { publishRepair } from "./publish-repair";
import { PublishRepairDialog } from "./publish-repair-dialog";
import { type AdvancedRepairReplacement, buildAdvancedRepairAnnouncement } from "./repair-announcement";
import { type RepairedBranches, readRepairedBranches } from "./repaired-branches";
import { changesOf, ReplacementPreview, TagLines } from "./replacement-preview";
import { RoleRecordRow } from "./role-record-row";

interface AdvancedRepairEditorProps {
  resolved: ResolvedRepository;
  announcement: NostrEvent;
  onPublished: (eventId: string) => void;
}

function draftsOf({ tags }: Pick<NostrEvent, "tags">): RoleRecordDraft[] {
  return tags.flatMap(([role, subject = "", ...boundaries], key) =>
    isRole(role) ? { key, role, subject, boundaries: boundaries.join(" ") } : [],
  );
}

type Preview = AdvancedRepairReplacement | { readonly refusal: string };

function previewOf(announcement: NostrEvent, tags: readonly string[][], repo: RepositoryView): Preview {
  try {
    return buildAdvancedRepairAnnouncement(announcement, tags, repo);
  } catch (error) {
    const isRefusal = error instanceof RepositoryMembershipMutationRefusal;
    return { refusal: isRefusal ? error.message : "The replacement could not be constructed." };
  }
}

export function AdvancedRepairEditor({ resolved, announcement, onPublished }: AdvancedRepairEditorProps) {
  const { repo } = resolved;
  const { execute } = useRepositoryReplaceablePreflight(resolved);
  const account = useSignerAccount();
  const { git } = useRepoContext();
  const [drafts, setDrafts] = useState(() => draftsOf(announcement));
  const [now] = useState(unixNow);
  const nextKey = useRef(announcement.tags.length);
  /** How much has to be read before what the person is being asked to confirm. */
  const [askedNeeds, setAskedNeeds] = useState<"most" | "nothing">();
  const [isPublishing, setIsPublishing] = useState(false);
  const [problem, setProblem] = useState<{ reason: string; isUnread: boolean }>();

  const shownDrafts = useDeferredValue(drafts); // each letter resolves the whole repository again
  const preview = useMemo(
    () => previewOf(announcement, shownDrafts.map(roleTagFromDraft), repo),
    [announcement, shownDrafts, repo],
  );
  const changes = useMemo(
    () => ("refusal" in preview ? undefined : changesOf(announcement, preview)),
    [announcement, preview],
  );
  const mayPublish = changes !== undefined && !isPublishing && shownDrafts === drafts;

  const publish = async (branches: RepairedBranches) => {
    setAskedNeeds(undefined);
    setIsPublishing(true);
    setProblem(undefined);
    try {
      const roleTags = drafts.map(roleTagFromDraft);
      await publishRepair({
        repo,
        announcement,
        roleTags,
        branches,
        servedHeadRef: git.pool?.getState().headRef,
        needs: askedNeeds,
        execute,
        onPublished,
      });
    } catch (failure) {
      setProblem({
        reason: `The replacement was not published: ${messageOf(failure, "please try again.")}`,
        isUnread: failure instanceof UnreadRelaysError,
      });
    } finally {
      setIsPublishing(false);
    }
  };
  const readBranches = async () => {
    if ("refusal" in preview || !account) throw new Error("There is nothing to publish.");
    return readRepairedBranches(repo, announcement, preview.simulated, (cloneUrls, signal) =>
      openGitServers(cloneUrls, repo.isPrivate, account, signal),
    );
  };
  const change = (key: number, changed: Partial<RoleRecordDraft>) =>
    setDrafts(drafts.map((draft) => (draft.key === key ? { ...draft, ...changed } : draft)));
  const copy = useMemo(() => resolveOwnCopy(repo, announcement), [repo, announcement]);
  const [hasChosenLead, setHasChosenLead] = useState(false);
  const previewHeading = useRef<HTMLHeadingElement>(null);
  const showPreview = () => {
    previewHeading.current?.scrollIntoView({ block: "start" });
    previewHeading.current?.focus({ preventScroll: true });
  };
  const chooseLead = (lead: string) => {
    setHasChosenLead(true);
    const tags = recordsUnderLead(announcement, lead, repo, unixNow());
    setDrafts(draftsOf({ tags }).map((draft) => ({ ...draft, key: nextKey.current++ })));
  };
  const { tags } = "refusal" in preview ? announcement : preview.template;
  const kept = tags.filter(([name = ""]) => !MEMBERSHIP_TAG_NAMES.has(name));
  return (
    <div className="space-y-6">
      {copy && (
        <Part title="Who leads the repository">
          <LeadChoice
            copy={copy}
            open={repo}
            hasChosen={hasChosenLead}
            onChoose={chooseLead}
            onShowPreview={showPreview}
          />
        </Part>
      )}
      <Part title="Carried over unchanged">
        <p className="text-sm text-muted">
          Every tag other than M, m, o, and the regenerated maintainers projection is copied byte-for-byte
          from your current announcement. The repository keeps the name, description, websites and topics that
          it has now, whichever maintainer announced them. One of your own that you lead again has its former
          ones.
        </p>
        <TagLines tags={kept} empty="(no other tags)" />
      </Part>
      <Part title="Role records">
        <p className="text-sm text-muted">
          Each record is role pubkey followed by alternating interval start/end timestamps (unix seconds). No
          boundaries means active for the whole history; an odd number of boundaries means currently active. A
          trailing <code>defer</code> is only meaningful on records for other people.
        </p>
        <p className="text-sm text-muted">
          To end a role now, add <code>{now}</code> to its boundaries, or <code>0 {now}</code> where it has
          none.
        </p>
        <ol className="space-y-3">
          {drafts.map((draft, position) => (
            <RoleRecordRow
              key={draft.key}
              draft={draft}
              number={position + 1}
              status={roleRecordTagStatus(announcement.pubkey, roleTagFromDraft(draft))}
              onChange={(changed) => change(draft.key, changed)}
              onRemove={() => setDrafts(drafts.filter(({ key }) => key !== draft.key))}
            />
          ))}
        </ol>
        <Button
          variant="outline"
          onClick={() =>
            setDrafts([...drafts, { key: nextKey.current++, role: "m", subject: "", boundaries: "" }])
          }
        >
          <Plus aria-hidden />
          Add role record
        </Button>
      </Part>
      <Part title="Preview of the replacement" headingRef={previewHeading}>
        {"refusal" in preview ? (
          <p role="alert" className="text-sm text-danger">
            {preview.refusal}
          </p>
        ) : (
          <ReplacementPreview repo={repo} preview={preview} changes={changes} />
        )}
      </Part>
      {problem && (
        <div role="alert" className="flex flex-wrap items-center gap-3 text-sm text-danger">
          <span className="min-w-0 flex-1 basis-64 wrap-anywhere">{problem.reason}</span>
          <RetryButton onRetry={() => setAskedNeeds("most")} busy={!mayPublish} />
          {problem.isUnread && (
            <Button
              size="sm"
              variant="outline"
              disabled={!mayPublish}
              onClick={() => setAskedNeeds("nothing")}
            >
              Publish anyway
            </Button>
          )}
        </div>
      )}
      <div className="space-y-3">
        <Button
          variant="destructive"
          busy={isPublishing}
          disabled={!mayPublish}
          onClick={() => setAskedNeeds("most")}
        >
          Publish replacement…
        </Button>
        <p className="text-sm text-muted">
          <strong className="font-semibold text-ink">Reviewed by you, resolved by everyone.</strong> The
          replacement is signed by your key and published to this repository's relays and the Git index.
          Whether any role in it carries authority is still decided by the reciprocal maintainer resolution
          every client runs.
        </p>
      </div>
      <PublishRepairDialog
        identifier={repo.identifier}
        isOpen={askedNeeds !== undefined}
        readBranches={readBranches}
        onCancel={() => setAskedNeeds(undefined)}
        onConfirm={publish}
      />
    </div>
  );
}

function Part({
  title,
  headingRef,
  children,
}: {
  title: string;
  /** For a heading that a press leads to. */
  headingRef?: Ref<HTMLHeadingElement>;
  children: ReactNode;
}) {
  const id = useId();
  return (
    <section aria-labelledby={id} className="space-y-3">
      <h2 ref={headingRef} id={id} tabIndex={-1} className="scroll-mt-20 text-lg font-semibold">
        {title}
      </h2>
      {children}
    </section>
  );
}
