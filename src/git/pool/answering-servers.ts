import { type InfoRefs, peeledRefs } from "../wire/ref-advertisement";
import type { CloneUrlState } from "./clone-url-tracker";

/** A server that answers, with the refs that it says it has. */
export interface AnsweringServer {
  url: string;
  infoRefs: InfoRefs;
  /** What its refs stand for, by name. */
  commits: ReadonlyMap<string, string>;
}

export function answeringServers(urls: Iterable<CloneUrlState>): AnsweringServer[] {
  const servers: AnsweringServer[] = [];
  for (const { url, status, infoRefs } of urls)
    if (status === "ok" && infoRefs) servers.push({ url, infoRefs, commits: peeledRefs(infoRefs) });
  return servers;
}

/** The annotated tag that a server has under a name, if it says that there is one. */
export function tagIdOn(
  { infoRefs, commits }: Omit<AnsweringServer, "url">,
  ref: string,
): string | undefined {
  const value = infoRefs.refs.get(ref);
  return value === commits.get(ref) ? undefined : value;
}
