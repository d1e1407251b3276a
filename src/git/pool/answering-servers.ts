import { type InfoRefs, PEELED } from "../wire/ref-advertisement";
import type { CloneUrlState } from "./clone-url-tracker";

/** What a server has under a name, or says it has. */
export interface ServerRef {
  /** For an annotated tag the commit that it tags. */
  commitId: string;
  /** The annotated tag itself. */
  tagId?: string;
}

/** A server that has told its refs. */
export interface AnsweringServer {
  url: string;
  infoRefs: InfoRefs;
  refs: ReadonlyMap<string, ServerRef>;
}

/** Those that have told their refs, parted by whether they still answer. */
export function serversWithRefs(
  urls: Iterable<CloneUrlState>,
): Record<"servers" | "lostServers", readonly AnsweringServer[]> {
  const servers: AnsweringServer[] = [];
  const lostServers: AnsweringServer[] = [];
  for (const { url, status, infoRefs } of urls)
    if (infoRefs)
      (status === "ok" ? servers : lostServers).push({ url, infoRefs, refs: serverRefs(infoRefs) });
  return { servers, lostServers };
}

const tables = new WeakMap<InfoRefs, ReadonlyMap<string, ServerRef>>();

/** Made once: old repositories have thousands of tags, and whatever changes has all of them looked at. */
export function serverRefs(infoRefs: InfoRefs): ReadonlyMap<string, ServerRef> {
  const known = tables.get(infoRefs);
  if (known) return known;
  const table = new Map<string, ServerRef>();
  for (const [name, id] of infoRefs.refs) {
    if (name.endsWith(PEELED)) continue;
    const commitId = name.startsWith("refs/tags/") ? infoRefs.refs.get(name + PEELED) : undefined;
    table.set(name, commitId === undefined ? { commitId: id } : { commitId, tagId: id });
  }
  tables.set(infoRefs, table);
  return table;
}
