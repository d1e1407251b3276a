/*
 * Shows one version of a patch series as timeline rows, one for each group that
 * groupPatchesByAuthor makes of its patches. The first row tells what happened to the version as a
 * whole, and the rows after it tell of commits that were added. Under each row, PatchCommits draws
 * the group's commits as a small graph, standing on the group's base commit.
 */
import { FileDiff, GitCommitHorizontal } from "lucide-react";
import { displayCommitsFromSubjects } from "@/code/history/commit-graph-layout";
import { CompactCommitGraphList } from "@/code/history/compact-commit-graph-list";
import { EventTime, TimelineRow } from "@/conversation/timeline/timeline-row";
import { briefCommitId } from "@/git/objects/commit-ids";
import { UserLink } from "@/identity/people/user-link";
import { toNevent } from "@/links/event-reference";
import type { PatchSetRevision } from "@/patches/model/pull-request-model";
import { useRepoRelays } from "@/repo/repo-context";
import { OutdatedBadge } from "../item-page/outdated-badge";
import { groupPatchesByAuthor, type PatchAuthorGroup, patchCommitHash } from "./patch-author-groups";

interface PatchRevisionEntryProps {
  revision: PatchSetRevision;
  /** Which version it is, counted from 1. */
  revisionNumber: number;
  /** The version before it still counts, or may. */
  isAddition: boolean;
  prBasePath: string;
}

/** A version of a patch series in the timeline: who sent which commits, and when. */
export function PatchRevisionEntry({
  revision,
  revisionNumber,
  isAddition,
  prBasePath,
}: PatchRevisionEntryProps) {
  const { patches, rootPatchEvent, superseded } = revision;
  const isLaterVersion = revisionNumber > 1;
  const groups = groupPatchesByAuthor(patches);
  const firstVerb = isLaterVersion ? "force pushed" : "opened this patch";
  // Goes into one row only, so that the version isn't announced again for each group. An addition
  // gets no revision number, since it replaces nothing for certain.
  const aboutVersion = (
    <>
      {isLaterVersion && !isAddition && `(revision ${revisionNumber})`}
      {superseded && <OutdatedBadge commitsHref={`${prBasePath}/commits`} />}
    </>
  );
  // Cover letters are left out of the groups, so a version that holds nothing else has none. It
  // still gets a row, with sender and time taken from its root patch.
  if (groups.length === 0) {
    return (
      <TimelineRow icon={<FileDiff aria-hidden />}>
        <UserLink pubkey={rootPatchEvent.pubkey} /> {firstVerb} {aboutVersion}
        <EventTime event={rootPatchEvent} />
      </TimelineRow>
    );
  }
  return groups.map((group, index) => {
    // A group holds at least one patch, so the first can be taken without a check; it gives the
    // row its key and time.
    const [{ id, event }, ...others] = group.patches;
    // In an addition even the first group reads as added commits. For example, version 2 with two
    // groups says "force pushed" and then "added a commit", but as an addition it says "added"
    // both times.
    const isFirst = index === 0 && !isAddition;
    const laterVerb = others.length === 0 ? "added a commit" : "added commits";
    return (
      <TimelineRow
        key={id}
        icon={index === 0 ? <FileDiff aria-hidden /> : <GitCommitHorizontal aria-hidden />}
        details={
          <PatchCommits
            group={group}
            superseded={superseded}
            prBasePath={prBasePath}
            continuesAbove={index < groups.length - 1}
          />
        }
      >
        <UserLink pubkey={group.pubkey} /> {isFirst ? firstVerb : laterVerb} {index === 0 && aboutVersion}
        <EventTime event={event} />
      </TimelineRow>
    );
  });
}

function PatchCommits({
  group: { patches, baseCommitId },
  superseded,
  prBasePath,
  continuesAbove,
}: {
  group: PatchAuthorGroup;
  superseded: boolean;
  prBasePath: string;
  continuesAbove: boolean;
}) {
  const relays = useRepoRelays();
  // The hash may be an event id where the patch names no commit, while key and link use the event
  // id throughout. An empty subject gets a substitute too, so that the row has text.
  const rows = patches.map((patch) => {
    const hash = patchCommitHash(patch);
    const href = `${prBasePath}/commit/${toNevent(patch.id, relays)}`;
    const subject = patch.subject || "(no subject)";
    return { key: patch.id, hash, shortHash: briefCommitId(hash), subject, superseded, href };
  });
  return (
    <CompactCommitGraphList
      rows={rows}
      graphCommits={displayCommitsFromSubjects(rows, baseCommitId)}
      continuesAbove={continuesAbove}
      continuesBelow
    />
  );
}
