import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Judge } from "@/events/authority/who-may-change-items";
import { listedTagValues, tagValue } from "@/events/tag-values";
import { compareEventsByTime } from "@/lib/newest-first";
import { unique } from "@/lib/sets";

/**
 * A pull request and those of its updates that count, oldest first. The last push is given where it isn't the one that is
 * dated last.
 */
export function pullRequestVersions(
  root: NostrEvent,
  updates: readonly NostrEvent[],
  judge: Judge,
  lastPushId?: string,
): [NostrEvent, ...NostrEvent[]] {
  const byTime = updates.filter((update) => judge(update, root)).sort(compareEventsByTime);
  const last = byTime.filter(({ id }) => id === lastPushId);
  return [root, ...byTime.filter((update) => !last.includes(update)), ...last];
}

/** The code that a version proposes, as its author says: only history proves it. */
export interface ProposedCode {
  /** What it ends with. */
  readonly tipCommitId: string | undefined;
  /** Where it was branched off. */
  readonly mergeBase: string | undefined;
  /** Further servers that may have its commits. */
  readonly cloneUrls: readonly string[];
}

export function codeOfVersion(event: NostrEvent): ProposedCode {
  return {
    tipCommitId: tagValue(event, "c")?.toLowerCase() || undefined,
    mergeBase: tagValue(event, "merge-base")?.toLowerCase() || undefined,
    cloneUrls: unique(listedTagValues(event, "clone")),
  };
}

/** What the newest version proposes. An update may leave out what has stayed the same. */
export function newestCode(versions: readonly NostrEvent[]): ProposedCode {
  const codes = versions.map(codeOfVersion);
  const newest = codes.findLast(({ tipCommitId }) => tipCommitId);
  return {
    tipCommitId: newest?.tipCommitId,
    mergeBase: codes.findLast(({ mergeBase }) => mergeBase)?.mergeBase,
    cloneUrls: unique([codes[0], newest, codes.at(-1)].flatMap((code) => code?.cloneUrls ?? [])),
  };
}
