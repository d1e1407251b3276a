import type { InfoRefs } from "./ref-advertisement";

/** What a server tells that has these commits, by full ref name. For tests. */
export function sampleInfoRefs(commits: Readonly<Record<string, string>>): InfoRefs {
  const refs = new Map(Object.entries(commits).map(([name, commitId]) => [name, { commitId }]));
  return { refs, capabilities: [], symrefs: new Map() };
}
