import type { GitCommit } from "../objects/commit-objects";
import { isWholeHistory, walkCommitHistory } from "../wire/commit-history-walk";

/** A full commit id for a short name. */
export function sampleId(name: string): string {
  return Array.from(name, (char) => char.charCodeAt(0).toString(16))
    .join("")
    .padEnd(40, "0");
}

/** Reads histories as the servers of a pool would, for unit tests: "b: a" is a commit b with the parent a. */
export function samplePool(...lines: readonly string[]) {
  const commits = new Map<string, GitCommit>();
  lines.forEach((line, time) => {
    const [name = "", ...parents] = line.split(/[: ]+/).filter(Boolean);
    const who = { name: "", email: "", timestamp: time, timezone: "" };
    const [hash, ...parentIds] = [name, ...parents].map(sampleId);
    if (hash)
      commits.set(hash, { hash, tree: "", parents: parentIds, author: who, committer: who, message: name });
  });
  const isMissing = (id: string) => !commits.has(id);
  return {
    getSingleCommit: async (id: string) => commits.get(id),
    findTips: async (tips: readonly string[]) => new Set(tips.filter((id) => commits.has(id))),
    isWholeHistory: (history: readonly GitCommit[], maximum: number) =>
      isWholeHistory(history, maximum, isMissing),
    getCommitHistory: async (tip: string, maximum: number) => {
      const source = { peek: (id: string) => commits.get(id), isMissing, markMissing: () => {} };
      const found = await walkCommitHistory({ ...source, fetch: async () => [] }, tip, maximum);
      return found.length > 0 ? found : undefined;
    },
  };
}
