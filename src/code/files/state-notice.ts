import type { CloneUrlState } from "@/git/pool/clone-url-tracker";
import type { StateWarning } from "@/git/pool/pool-state";
import { formatRelativeTime } from "@/lib/time-text";
import { urlHostname } from "@/lib/url-text";
import { shortRefName } from "../refs/ref-list";
import { isUnannounced } from "../servers/server-status";

export interface StateNotice {
  /** "warning" when servers and signed state disagree about a ref that both know. */
  tone: "muted" | "warning";
  title: string;
  text: string;
}

export interface StateNoticeInput {
  warning: StateWarning | undefined;
  /** The servers' refs are still being read. */
  pulling: boolean;
  /** The full name of the shown ref; nothing for a commit. */
  currentRef: string | undefined;
  urls: ReadonlyMap<string, CloneUrlState>;
  /** What the maintainers signed, once all relays have told it; nothing when there is no state. */
  stateRefs: readonly { name: string }[] | undefined;
  displayedCommit: string | undefined;
  /** In Unix seconds. */
  displayedTime: number | undefined;
  /** "nostr" or the clone URL whose data is shown. */
  effectiveSource: string;
}

const shorten = (commitId: string) => commitId.slice(0, 8);

/** What to tell about the shown ref when it is not what the maintainers signed. */
export function chooseStateNotice(input: StateNoticeInput): StateNotice | undefined {
  const { warning, pulling, currentRef, urls, stateRefs, displayedCommit, displayedTime, effectiveSource } =
    input;
  if (pulling || !stateRefs) return undefined;
  if (currentRef && !stateRefs.some(({ name }) => name === currentRef)) {
    return {
      tone: "muted",
      title: "This ref isn't tracked on Nostr",
      text: `The maintainer's last Nostr announcement does not include ${shortRefName(currentRef)}. Showing the git server's version of this ref.`,
    };
  }
  switch (warning?.kind) {
    case "state-behind-git": {
      // Another branch may be the one that is ahead.
      if (currentRef && urls.get(effectiveSource)?.refStatus.get(currentRef) !== "behind") return undefined;
      // So may another server, while the chosen one lags behind.
      if (currentRef && !isUnannounced(warning, displayedCommit, displayedTime)) return undefined;
      const time = (seconds: number) => {
        const relative = formatRelativeTime(seconds, { addSuffix: true });
        return relative ? ` (${relative})` : "";
      };
      const latest = (id: string, since = warning.gitCommitterDate) =>
        `latest commit ${shorten(id)}${time(since)}`;
      const announced = `the last Nostr-announced commit ${shorten(warning.stateCommitId)}${time(warning.stateCreatedAt)}`;
      return {
        tone: "warning",
        title: `${urlHostname(currentRef ? effectiveSource : warning.gitServerUrl)} has commits not yet announced on Nostr`,
        text: currentRef
          ? `Showing the git server's ${latest(displayedCommit ?? warning.gitCommitId, displayedTime)} — ahead of ${announced}.`
          : `Its ${latest(warning.gitCommitId)} is ahead of ${announced}.`,
      };
    }
    case "state-commit-unavailable":
      // What another branch or tag stands for is there.
      if (
        displayedCommit !== undefined &&
        displayedCommit !== warning.stateCommitId &&
        displayedCommit !== warning.substituteCommitId
      ) {
        return undefined;
      }
      return {
        tone: "warning",
        title: "Nostr-announced commit not found on git server",
        text: `The maintainer announced commit ${shorten(warning.stateCommitId)} as HEAD on Nostr, but it couldn't be found on any git server.${warning.substituteCommitId ? " Showing the latest available commit instead." : ""}`,
      };
    default:
      return undefined;
  }
}
