import type { EventFactory } from "applesauce-core/factories";
import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RepoCoordinate } from "@/events/coordinates";
import { ISSUE_KIND, STATUS_RESOLVED_KIND } from "@/events/event-kinds";
import { tagValue } from "@/events/tag-values";
import { StatusEventFactory } from "./status-event";

// The status of an issue that a commit message closed, such as "Fixes #1a2b3c4d". It names the commit in tags for
// programs and in its last line for people.

/** Tells these statuses from those that people set by hand. */
export const ISSUE_RESOLUTION_ALT = "issue resolved from commit message";

const ISSUE_RESOLUTION_COMMIT_PATTERN =
  /(?:^|\n\n)resolved by commit ([0-9a-f]{40})(?:, when merged in commit ([0-9a-f]{40}))?\s*$/i;

interface ResolutionCommits {
  /** The commit whose message names the issue. */
  triggeringCommit?: string;
  /** The commit that brought it to the default branch. */
  mergeCommit?: string;
}

export function parseIssueResolutionCommits(status: NostrEvent): ResolutionCommits {
  const [, triggeringCommit, mergeCommit] = ISSUE_RESOLUTION_COMMIT_PATTERN.exec(status.content) ?? [];
  return {
    triggeringCommit: tagValue(status, "c") ?? triggeringCommit,
    mergeCommit: tagValue(status, "merge-commit") ?? mergeCommit,
  };
}

/** The line of the message that closes the issue, then what came of it. */
function buildResolutionContent(phrase: string, sourceCommit: string, mergeCommit?: string): string {
  const merged = mergeCommit ? `, when merged in commit ${mergeCommit}` : "";
  return `${phrase}\n\nresolved by commit ${sourceCommit}${merged}`;
}

interface NewIssueResolution {
  issue: { id: string; pubkey: string };
  phrase: string;
  sourceCommit: string;
  mergeCommit?: string;
  /** The pull request or patch that was merged. */
  relatedEvent?: { id: string; pubkey: string; relay?: string };
}

export const IssueResolutionFactory = {
  create(
    { issue, phrase, sourceCommit, mergeCommit, relatedEvent }: NewIssueResolution,
    repoCoords: readonly RepoCoordinate[],
    signerPubkey: string,
  ): EventFactory {
    const extraTags = [
      ["c", sourceCommit],
      ["r", sourceCommit],
    ];
    if (mergeCommit) extraTags.push(["merge-commit", mergeCommit], ["r", mergeCommit]);
    if (relatedEvent) extraTags.push(["q", relatedEvent.id, relatedEvent.relay ?? "", relatedEvent.pubkey]);
    return StatusEventFactory.create(
      STATUS_RESOLVED_KIND,
      { ...issue, kind: ISSUE_KIND },
      repoCoords,
      signerPubkey,
      {
        alt: ISSUE_RESOLUTION_ALT,
        content: buildResolutionContent(phrase, sourceCommit, mergeCommit),
        extraTags,
      },
    );
  },
};
