import type { RefName } from "@/lib/ref-name";
import type { InfoRefs } from "./ref-advertisement";

/** What a server tells that has these commits. For tests. */
export function sampleInfoRefs(commits: Partial<Record<RefName, string>>): InfoRefs {
  const names = Object.keys(commits) as RefName[];
  const refs = new Map(names.map((name) => [name, { commitId: commits[name] ?? "" }]));
  return { refs, capabilities: [], symrefs: new Map() };
}
