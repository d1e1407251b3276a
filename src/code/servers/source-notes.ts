import type { NostrEvent } from "nostr-tools/pure";
import { type CloneUrlState, commitOn, type ServerRefStatus } from "@/git/pool/clone-url-tracker";
import { matchPreviousState } from "../refs/ref-verification";

/** Whether all that a server has "behind" the signed state is what the state before it named. */
export function servesPreviousState(
  server: Pick<CloneUrlState, "refStatus" | "infoRefs">,
  previous: NostrEvent | undefined,
): boolean {
  const behind = [...server.refStatus].filter(([, status]) => status === "behind");
  return (
    behind.length > 0 &&
    behind.every(([name]) => matchPreviousState(name, commitOn(server, name) ?? "", previous) !== undefined)
  );
}

/** What a server's row is told from. Undefined where a thing is not known, or there is no ref to ask about. */
export interface SourceFacts {
  status: ServerRefStatus;
  hasState: boolean;
  /** A server has commits of the default branch that are not announced yet. */
  gitIsAhead: boolean;
  servesOlderState: boolean;
  /** The page shows another ref than the default branch. */
  showsOtherRef: boolean;
  hasCurrentRef: boolean | undefined;
  currentRefIsSigned: boolean | undefined;
  /** Of the current ref on this server. */
  currentRefStatus: ServerRefStatus | undefined;
  /** In which way the server differs from the signed state. */
  difference: "plain" | "older" | "diverged";
}

export interface SourceNote {
  text: string;
  /** Which time follows the text, where it is known. */
  time?: "unannounced-commits" | "current-ref" | "older-state";
}

const NOT_ANNOUNCED: SourceNote = { text: "commits not yet announced on Nostr", time: "unannounced-commits" };
const REF_NOT_ANNOUNCED: SourceNote = { text: "this ref not yet announced on Nostr", time: "current-ref" };
const SERVING_STATE = "serving Nostr state · another server has unannounced commits";
const SERVING_OLDER_STATE: SourceNote = { text: "serving older Nostr state ·", time: "older-state" };
export const LACKS_REF = "doesn't have this ref — will show default branch";

const DIFFERENCES = {
  plain: "differs from nostr state",
  older: "commit older than nostr state",
  diverged: "commit diverged from nostr state",
} as const;

/** The lines under a server's address. */
export function sourceNotes(facts: SourceFacts): SourceNote[] {
  const { status, hasCurrentRef, showsOtherRef, currentRefIsSigned } = facts;
  const isUnannounced =
    showsOtherRef &&
    ((facts.currentRefStatus === "behind" && facts.gitIsAhead) ||
      (hasCurrentRef === true && currentRefIsSigned === false));

  if (hasCurrentRef === false) return showsOtherRef ? [{ text: LACKS_REF }] : [];
  if (facts.gitIsAhead && facts.hasState) {
    if (status === "behind") return [isUnannounced ? REF_NOT_ANNOUNCED : NOT_ANNOUNCED];
    if (status === "match") return [{ text: isUnannounced ? REF_NOT_ANNOUNCED.text : SERVING_STATE }];
  }
  const notes: SourceNote[] = hasCurrentRef && currentRefIsSigned === false ? [REF_NOT_ANNOUNCED] : [];
  if (status === "behind" && !facts.gitIsAhead) {
    notes.push(facts.servesOlderState ? SERVING_OLDER_STATE : { text: DIFFERENCES[facts.difference] });
  }
  return notes;
}
