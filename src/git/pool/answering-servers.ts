import type { InfoRefs } from "../wire/ref-advertisement";
import type { CloneUrlState } from "./clone-url-tracker";

/** A server that has told its refs. */
export interface AnsweringServer extends Pick<InfoRefs, "refs" | "symrefs"> {
  url: string;
}

/** Those that have told their refs, parted by whether they still answer. */
export function serversWithRefs(
  urls: Iterable<CloneUrlState>,
): Record<"servers" | "lostServers", readonly AnsweringServer[]> {
  const servers: AnsweringServer[] = [];
  const lostServers: AnsweringServer[] = [];
  for (const { url, status, infoRefs } of urls)
    if (infoRefs) (status === "ok" ? servers : lostServers).push({ url, ...infoRefs });
  return { servers, lostServers };
}
