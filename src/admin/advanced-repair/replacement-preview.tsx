/*
 * Shows what an edited announcement would change before it is published. changesOf compares the
 * role records and the maintainers tag of the current announcement with those of the replacement,
 * and its result fits the `changes` prop of ReplacementPreview. That component adds what follows
 * from the edit: warnings, the person's own standing, and who is confirmed before and after. It
 * works from a finished replacement and resolves nothing itself, so `repo`, `preview` and
 * `changes` have to belong to the same edit.
 */
import type { NostrEvent } from "nostr-tools/pure";
import { analyzeAnnouncementRoles } from "@/events/authority/announcement-roles";
import type { RepositoryView } from "@/events/authority/repository-view";
import { isRole } from "@/events/authority/role-record";
import { UserName } from "@/identity/people/user-link";
import { countedText } from "@/lib/number-text";
import { without } from "@/lib/sets";
import { type AdvancedRepairReplacement, diffTagMultisets } from "./repair-announcement";

/**
 * One line per tag, its values joined by spaces, so a value that contains a space looks like two.
 * `empty` is shown when there are no tags at all.
 */
export function TagLines({ tags, empty }: { tags: readonly (readonly string[])[]; empty: string }) {
  return (
    <pre className="rounded-md border bg-raised p-3 font-mono text-xs wrap-anywhere whitespace-pre-wrap">
      {tags.length === 0 ? empty : tags.map((tag) => tag.join(" ")).join("\n")}
    </pre>
  );
}

/**
 * An edited record has no entry of its own: its old form is among the removed and its new form
 * among the added.
 */
interface RepairChanges {
  readonly added: readonly (readonly string[])[];
  readonly removed: readonly (readonly string[])[];
  /**
   * Counts role records alone; a maintainers tag that stays the same isn't included.
   */
  readonly unchangedRecords: number;
}

/** Nothing when the replacement would say the same. */
export function changesOf(
  announcement: NostrEvent,
  { template }: AdvancedRepairReplacement,
): RepairChanges | undefined {
  // A tag without a name is tested as "", so the predicates get a string in any case.
  const ofKind = (tags: readonly string[][], isWanted: (name: string) => boolean) =>
    tags.filter(([name = ""]) => isWanted(name));
  // Both kinds are compared separately, because the count of unchanged ones is needed for the
  // records alone. Tags of other kinds are left out of the comparison.
  const [records, projections] = [isRole, (name: string) => name === "maintainers"].map((isWanted) =>
    diffTagMultisets(ofKind(announcement.tags, isWanted), ofKind(template.tags, isWanted)),
  );
  const added = [...(records?.added ?? []), ...(projections?.added ?? [])];
  const removed = [...(records?.removed ?? []), ...(projections?.removed ?? [])];
  // Undefined rather than two empty lists, so that the preview can tell by this alone whether to
  // say that there are no changes.
  if (added.length + removed.length === 0) return undefined;
  // With three records of which one is edited, this gives one removed, one added and two
  // unchanged.
  return { added, removed, unchangedRecords: records?.unchanged.length ?? 0 };
}

interface ReplacementPreviewProps {
  repo: RepositoryView;
  preview: AdvancedRepairReplacement;
  /**
   * Undefined means that there is nothing to change, not that the comparison is still to come.
   */
  changes: RepairChanges | undefined;
}

/**
 * `template` has the tags to be written, `simulated` is the announcement as it would read, and
 * `resolvedRepository` is the team that results. The last may be missing, and then one explanation
 * takes the place of both lists of people.
 */
export function ReplacementPreview({ repo, preview, changes }: ReplacementPreviewProps) {
  const { template, simulated, resolvedRepository } = preview;
  const analysis = analyzeAnnouncementRoles(simulated);
  // Flags that don't apply leave `false` in the list, which the filter drops. Several may apply at
  // once and are joined by commas; with none, the join gives an empty string and the fallback text
  // is shown.
  const standing = [
    analysis.authorCannotMaintain && "your maintainer role would carry no current authority",
    analysis.authorCannotModerate && "your moderator role would carry no current authority",
    analysis.authorDeclinesMaintainership && "you would be declining maintainership",
    analysis.authorDeclinesModeratorship && "you would be declining moderatorship",
  ].filter((text) => text !== false);
  // Taken from the replacement, not from the current announcement. Without such a tag the box
  // below stays empty.
  const projection = template.tags.filter(([name]) => name === "maintainers");
  return (
    <dl className="space-y-4 text-sm [&_dt]:mb-1 [&_dt]:font-semibold">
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
              {changes.unchangedRecords > 0 && countedText(changes.unchangedRecords, "unchanged record")}
            </pre>
          ) : (
            "No changes yet — the replacement would be identical to your current announcement."
          )}
        </dd>
      </div>
    </dl>
  );
}

/**
 * Both lists are pubkeys: `before` as the page has them now, `after` as resolved with the edit.
 */
interface PubkeyChangeListProps {
  label: string;
  before: readonly string[];
  after: readonly string[];
}

/**
 * Compares the lists as sets, so a mere change of order reads as unchanged. From A, B to B, C it
 * shows C as added and A as removed, and leaves B out.
 */
function PubkeyChangeList({ label, before, after }: PubkeyChangeListProps) {
  const added = without(after, before);
  const removed = without(before, after);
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
