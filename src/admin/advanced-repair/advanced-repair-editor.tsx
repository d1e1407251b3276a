import { Plus, X } from "lucide-react";
import type { NostrEvent } from "nostr-tools/pure";
import { type ReactNode, useDeferredValue, useId, useMemo, useRef, useState } from "react";
import { analyzeAnnouncementRoles } from "@/events/authority/announcement-roles";
import { RepositoryMembershipMutationRefusal } from "@/events/authority/membership-refusal";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveCopyOf } from "@/events/authority/resolve-repository";
import {
  isRole,
  type Role,
  type RoleRecordDraft,
  type RoleRecordTagStatus,
  roleRecordTagStatus,
  roleTagFromDraft,
} from "@/events/authority/role-record";
import { sameTexts } from "@/events/authority/speaking-announcement";
import { mayBecomeLead, otherLeads } from "@/events/authority/succession";
import { repoCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { MEMBERSHIP_TAG_NAMES } from "@/events/repository/announcement-builder";
import { actionRunner } from "@/identity/accounts/action-runner";
import { UserName } from "@/identity/people/user-link";
import { messageOf } from "@/lib/error-message";
import { LOWER_HEX64_PATTERN } from "@/lib/identifier-patterns";
import { unixNow } from "@/lib/newest-first";
import { unique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { currentRepositoryTexts } from "@/nostr/loaders/current-replaceable";
import { publicationGroups } from "@/nostr/outbox/publish-groups";
import type { ResolvedRepository } from "@/repo/finding/repository-resolution";
import { UnreadRelaysError } from "@/repo/write-preflight/repository-preflight";
import { useRepositoryReplaceablePreflight } from "@/repo/write-preflight/use-repository-preflight";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { Input } from "@/ui/controls/input";
import { Label } from "@/ui/controls/label";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "@/ui/controls/select";
import { RetryButton } from "@/ui/feedback/retry-controls";
import { PublishRepairDialog } from "./publish-repair-dialog";
import { recordsUnderLead } from "./records-under-lead";
import {
  type AdvancedRepairReplacement,
  buildAdvancedRepairAnnouncement,
  diffTagMultisets,
} from "./repair-announcement";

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
  const [drafts, setDrafts] = useState(() => draftsOf(announcement));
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
  const changes = useMemo(() => changesOf(announcement, preview), [announcement, preview]);
  const mayPublish = changes !== undefined && !isPublishing && shownDrafts === drafts;

  const publish = async () => {
    setAskedNeeds(undefined);
    setIsPublishing(true);
    setProblem(undefined);
    const request = {
      kind: REPO_ANNOUNCEMENT_KIND,
      actorPubkey: announcement.pubkey,
      expectedEventId: announcement.id,
      needs: askedNeeds,
    };
    try {
      await execute(request, ({ actorEvent }) => {
        if (!actorEvent) throw new Error("Your repository announcement is no longer available.");
        // Another maintainer may have changed them while relays were asked.
        const findTexts = () => currentRepositoryTexts(repo.identifier, repo.confirmedMaintainers);
        const current = { ...repo, ...findTexts() };
        const roleTags = drafts.map(roleTagFromDraft);
        const { template } = buildAdvancedRepairAnnouncement(actorEvent, roleTags, current);
        return actionRunner.run(() => async ({ sign, publish: send }) => {
          const signed = await sign(template);
          const texts = findTexts();
          if (
            eventStore.versionToReplace(signed)?.id !== actorEvent.id ||
            (texts && !sameTexts(texts, current))
          )
            throw new Error("The repository's announcement changed while this waited for your signature.");
          const coordinate = repoCoordinate(repo.selectedMaintainer, repo.identifier);
          await send(signed, publicationGroups(signed, [coordinate]));
          onPublished(signed.id);
        });
      });
    } catch (failure) {
      setProblem({
        reason: messageOf(failure, "Failed to publish the replacement"),
        isUnread: failure instanceof UnreadRelaysError,
      });
    } finally {
      setIsPublishing(false);
    }
  };
  const change = (key: number, changed: Partial<RoleRecordDraft>) =>
    setDrafts(drafts.map((draft) => (draft.key === key ? { ...draft, ...changed } : draft)));
  const copy = useMemo(() => resolveCopyOf(repo, announcement.pubkey), [repo, announcement.pubkey]);
  const chooseLead = (lead: string) => {
    const tags = recordsUnderLead(announcement, lead, copy ?? repo, unixNow());
    setDrafts(draftsOf({ tags }).map((draft) => ({ ...draft, key: nextKey.current++ })));
  };
  const { tags } = "refusal" in preview ? announcement : preview.template;
  const kept = tags.filter(([name = ""]) => !MEMBERSHIP_TAG_NAMES.has(name));
  return (
    <div className="space-y-6">
      {copy && <LeadChoice copy={copy} openLead={repo.leadResolution.leadMaintainer} onChoose={chooseLead} />}
      <Part title="Carried over unchanged">
        <p className="text-sm text-muted">
          Every tag other than M, m, o, and the regenerated maintainers projection is copied byte-for-byte
          from your current announcement. The repository keeps the name, description, websites and topics that
          it has now, whichever maintainer announced them.
        </p>
        <TagLines tags={kept} empty="(no other tags)" />
      </Part>
      <Part title="Role records">
        <p className="text-sm text-muted">
          Each record is role pubkey followed by alternating interval start/end timestamps (unix seconds). No
          boundaries means active for the whole history; an odd number of boundaries means currently active. A
          trailing <code>defer</code> is only meaningful on records for other people.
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
      <Part title="Preview of the replacement">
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
          <strong className="font-medium text-ink">Reviewed by you, resolved by everyone.</strong> The
          replacement is signed by your key and published to this repository's relays and the Git index.
          Whether any role in it carries authority is still decided by the reciprocal maintainer resolution
          every client runs.
        </p>
      </div>
      <PublishRepairDialog
        identifier={repo.identifier}
        isOpen={askedNeeds !== undefined}
        onCancel={() => setAskedNeeds(undefined)}
        onConfirm={publish}
      />
    </div>
  );
}

/** For whoever hands over the lead or takes it, and for repositories whose lead is gone or that never had one. */
function LeadChoice({
  copy,
  openLead,
  onChoose,
}: {
  copy: RepositoryView;
  /** Of the repository that is open, which may be another one that the person wants to join. */
  openLead: string | undefined;
  onChoose: (lead: string) => void;
}) {
  const { selectedMaintainer: self, leadResolution } = copy;
  const { leadMaintainer: lead } = leadResolution;
  const others = unique([...otherLeads(copy, self), ...(openLead ? [openLead] : [])]).filter(
    (pubkey) => pubkey !== lead && pubkey !== self,
  );
  const mayLead = mayBecomeLead(copy, self);
  return (
    <Part title="Who leads the repository">
      <p className="text-sm text-muted">
        {lead === undefined && "Your copy has no lead now. "}
        To hand over the lead, the new lead goes first: they choose to lead here, and publish. Then you choose
        them here. The other way round, nobody maintains the repository until they have answered.
      </p>
      {(others.length > 0 || mayLead) && (
        <>
          <div className="flex flex-wrap gap-2">
            {others.map((pubkey) => (
              <Button key={pubkey} onClick={() => onChoose(pubkey)}>
                <UserName pubkey={pubkey} noHoverCard /> leads
              </Button>
            ))}
            {mayLead && (
              <Button variant={lead === undefined ? "default" : "outline"} onClick={() => onChoose(self)}>
                You lead
              </Button>
            )}
          </div>
          <p className="text-sm text-muted">
            This fills in the role records below. Nothing is published before you have looked through them.
          </p>
        </>
      )}
    </Part>
  );
}

function Part({ title, children }: { title: string; children: ReactNode }) {
  const id = useId();
  return (
    <section aria-labelledby={id} className="space-y-3">
      <h2 id={id} className="text-lg font-semibold">
        {title}
      </h2>
      {children}
    </section>
  );
}

function TagLines({ tags, empty }: { tags: readonly (readonly string[])[]; empty: string }) {
  return (
    <pre className="rounded-md border bg-raised p-3 font-mono text-xs wrap-anywhere whitespace-pre-wrap">
      {tags.length === 0 ? empty : tags.map((tag) => tag.join(" ")).join("\n")}
    </pre>
  );
}

const STATUS: Record<RoleRecordTagStatus, { text: string; className: string }> = {
  active: { text: "valid, active", className: "bg-open-soft text-open" },
  inactive: { text: "valid, ended", className: "bg-raised text-muted" },
  "invalid-self-defer": { text: "invalid self-defer", className: "bg-warning-soft text-warning" },
  malformed: { text: "malformed", className: "bg-closed-soft text-danger" },
};

const ROLE_NAMES: Record<Role, string> = {
  M: "M — lead maintainer",
  m: "m — maintainer",
  o: "o — moderator",
};

interface RoleRecordRowProps {
  draft: RoleRecordDraft;
  number: number;
  status: RoleRecordTagStatus;
  onChange: (changes: Partial<RoleRecordDraft>) => void;
  onRemove: () => void;
}

function RoleRecordRow({ draft, number, status, onChange, onRemove }: RoleRecordRowProps) {
  const id = useId();
  const subject = draft.subject.trim();
  return (
    <li className="space-y-3 rounded-lg border p-3">
      <div className="flex flex-wrap items-center gap-2">
        <Select value={draft.role} onValueChange={(role) => isRole(role) && onChange({ role })}>
          <SelectTrigger aria-label={`Role of record ${number}`} className="w-52">
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            {Object.entries(ROLE_NAMES).map(([role, name]) => (
              <SelectItem key={role} value={role}>
                {name}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
        <Badge className={`max-sm:order-last ${STATUS[status].className}`}>{STATUS[status].text}</Badge>
        <Button
          variant="ghost"
          size="icon"
          aria-label={`Remove record ${number}`}
          className="ml-auto"
          onClick={onRemove}
        >
          <X aria-hidden />
        </Button>
      </div>
      <div className="space-y-1.5">
        <Label htmlFor={`${id}-subject`}>
          Subject pubkey
          {LOWER_HEX64_PATTERN.test(subject) && (
            <>
              {" — "}
              <UserName pubkey={subject} />
            </>
          )}
        </Label>
        <Input
          id={`${id}-subject`}
          className="font-mono"
          spellCheck={false}
          placeholder="64-character lowercase hex pubkey"
          value={draft.subject}
          onChange={(event) => onChange({ subject: event.target.value })}
        />
      </div>
      <div className="space-y-1.5">
        <Label htmlFor={`${id}-boundaries`}>Interval boundaries (optional)</Label>
        <Input
          id={`${id}-boundaries`}
          className="font-mono"
          spellCheck={false}
          placeholder='e.g. "1700000000 1710000000" — empty means always active'
          value={draft.boundaries}
          onChange={(event) => onChange({ boundaries: event.target.value })}
        />
      </div>
    </li>
  );
}

interface RepairChanges {
  readonly added: readonly (readonly string[])[];
  readonly removed: readonly (readonly string[])[];
  readonly unchangedRecords: number;
}

/** Nothing when the replacement would say the same. */
function changesOf(announcement: NostrEvent, preview: Preview): RepairChanges | undefined {
  if ("refusal" in preview) return undefined;
  const ofKind = (tags: readonly string[][], isWanted: (name: string) => boolean) =>
    tags.filter(([name = ""]) => isWanted(name));
  const [records, projections] = [isRole, (name: string) => name === "maintainers"].map((isWanted) =>
    diffTagMultisets(ofKind(announcement.tags, isWanted), ofKind(preview.template.tags, isWanted)),
  );
  const added = [...(records?.added ?? []), ...(projections?.added ?? [])];
  const removed = [...(records?.removed ?? []), ...(projections?.removed ?? [])];
  if (added.length + removed.length === 0) return undefined;
  return { added, removed, unchangedRecords: records?.unchanged.length ?? 0 };
}

interface ReplacementPreviewProps {
  repo: RepositoryView;
  preview: AdvancedRepairReplacement;
  changes: RepairChanges | undefined;
}

function ReplacementPreview({ repo, preview, changes }: ReplacementPreviewProps) {
  const { template, simulated, resolvedRepository } = preview;
  const analysis = analyzeAnnouncementRoles(simulated);
  const standing = [
    analysis.authorCannotMaintain && "your maintainer role would carry no current authority",
    analysis.authorCannotModerate && "your moderator role would carry no current authority",
    analysis.authorDeclinesMaintainership && "you would be declining maintainership",
    analysis.authorDeclinesModeratorship && "you would be declining moderatorship",
  ].filter((text) => text !== false);
  const projection = template.tags.filter(([name]) => name === "maintainers");
  return (
    <dl className="space-y-4 text-sm [&_dt]:mb-1 [&_dt]:font-medium">
      <div>
        <dt>Regenerated maintainers projection</dt>
        <dd>
          <TagLines tags={projection} empty="" />
        </dd>
      </div>
      <div>
        <dt>Announcement health after the edit</dt>
        <dd>
          {analysis.health.length === 0 && "No announcement-level warnings."}
          <ul className="space-y-1">
            {analysis.health.map(({ code, message }, position) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: two records may have the same fault
              <li key={position}>
                <code className="font-mono text-xs">{code}</code> {message}
              </li>
            ))}
          </ul>
        </dd>
      </div>
      <div>
        <dt>Your resulting standing</dt>
        <dd>{standing.join(", ") || "No declining or authority-blocking self-role flags."}</dd>
      </div>
      {resolvedRepository ? (
        <>
          <PubkeyChangeList
            label="Confirmed maintainers after re-resolution"
            before={repo.confirmedMaintainers}
            after={resolvedRepository.confirmedMaintainers}
          />
          <PubkeyChangeList
            label="Confirmed members after re-resolution"
            before={repo.confirmedMembers}
            after={resolvedRepository.confirmedMembers}
          />
          <div>
            <dt>How this was worked out</dt>
            <dd className="text-muted">
              Re-resolved by substituting the edited announcement for your current one against the
              announcements already loaded on this page. Signed deletions are not re-applied in this preview,
              and other relays may hold announcements this page has not seen.
            </dd>
          </div>
        </>
      ) : (
        <div>
          <dt>Confirmed maintainers after re-resolution</dt>
          <dd className="text-muted">
            The edited announcement no longer resolves to a repository component from this route's coordinate,
            so no confirmed maintainer preview is available.
          </dd>
        </div>
      )}
      <div>
        <dt>Tag changes vs your current announcement</dt>
        <dd>
          {changes ? (
            <pre className="rounded-md border p-3 font-mono text-xs wrap-anywhere whitespace-pre-wrap">
              {changes.removed.map((tag) => `− ${tag.join(" ")}\n`)}
              {changes.added.map((tag) => `+ ${tag.join(" ")}\n`)}
              {changes.unchangedRecords > 0 &&
                `${changes.unchangedRecords} unchanged record${changes.unchangedRecords === 1 ? "" : "s"}`}
            </pre>
          ) : (
            "No changes yet — the replacement would be identical to your current announcement."
          )}
        </dd>
      </div>
    </dl>
  );
}

interface PubkeyChangeListProps {
  label: string;
  before: readonly string[];
  after: readonly string[];
}

function PubkeyChangeList({ label, before, after }: PubkeyChangeListProps) {
  const added = after.filter((pubkey) => !before.includes(pubkey));
  const removed = before.filter((pubkey) => !after.includes(pubkey));
  return (
    <div>
      <dt>{label}</dt>
      <dd>
        {added.length + removed.length === 0 && "Unchanged."}
        <ul>
          {added.map((pubkey) => (
            <li key={pubkey} className="text-open">
              + <UserName pubkey={pubkey} />
            </li>
          ))}
          {removed.map((pubkey) => (
            <li key={pubkey} className="text-danger">
              − <UserName pubkey={pubkey} />
            </li>
          ))}
        </ul>
      </dd>
    </div>
  );
}
