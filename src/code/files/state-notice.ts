import { shortCommitId } from "@/git/objects/commit-ids";
import { type AuthoritativeRef, isBeyondSigned } from "@/git/pool/pool-state";
import { shortRefName } from "@/lib/ref-name";
import { formatRelativeTime } from "@/lib/time-text";
import { urlHostname } from "@/lib/url-text";

interface StateNotice {
  /** "warning" when servers and signed state disagree about a ref that both know. */
  tone: "muted" | "warning";
  title: string;
  text: string;
}

interface StateNoticeInput {
  /** What the default branch stands for, and when that commit was made. */
  head: AuthoritativeRef | undefined;
  headTime: number | undefined;
  /** The servers' refs are still being read. */
  pulling: boolean;
  /** The full name of the shown ref; nothing for a commit. */
  currentRef: string | undefined;
  /** What the maintainers signed, once all relays have told it; nothing when there is no state. */
  state: { refs: readonly { name: string }[]; createdAt: number } | undefined;
  /** What was signed for the shown ref. */
  signedCommit: string | undefined;
  /** No server has it: the displayed commit stands in its place. */
  isSubstitute?: boolean | undefined;
  /** The displayed commit is proven to follow it. */
  isAhead: boolean;
  displayedCommit: string | undefined;
  /** In Unix seconds. */
  displayedTime: number | undefined;
  /** "nostr" or the clone URL whose data is shown. */
  effectiveSource: string;
}

function commitWithTime(id: string, seconds: number | undefined): string {
  const relative = seconds !== undefined && formatRelativeTime(seconds, { addSuffix: true });
  return `commit ${shortCommitId(id)}${relative ? ` (${relative})` : ""}`;
}

/** In short, unless both a branch and a tag have that name. */
function nameOf(fullName: string, signed: readonly { name: string }[]): string {
  const short = shortRefName(fullName);
  const hasNamesake = signed.some(({ name }) => name !== fullName && shortRefName(name) === short);
  return hasNamesake ? fullName : short;
}

const notOnServers = (commitId: string, role: string, isReplaced: boolean) =>
  ({
    tone: "warning",
    title: "Nostr-announced commit not found on git server",
    text: `The maintainer announced commit ${shortCommitId(commitId)} as ${role} on Nostr, but it couldn't be found on any git server.${isReplaced ? " Showing the latest available commit instead." : ""}`,
  }) as const;

const notAnnounced = (serverUrl: string) =>
  ({
    tone: "warning",
    title: `${urlHostname(serverUrl)} has commits not yet announced on Nostr`,
  }) as const;

/** What to tell about the shown ref when it is not what the maintainers signed. */
export function chooseStateNotice(input: StateNoticeInput): StateNotice | undefined {
  const { head, headTime, pulling, currentRef, state, signedCommit, displayedCommit } = input;
  if (pulling || !state) return undefined;
  if (currentRef && !state.refs.some(({ name }) => name === currentRef)) {
    return {
      tone: "muted",
      title: "This ref isn't tracked on Nostr",
      text: `The maintainer's last Nostr announcement does not include ${nameOf(currentRef, state.refs)}. Showing the git server's version of this ref.`,
    };
  }
  if (input.isAhead && signedCommit && displayedCommit) {
    const latest = commitWithTime(displayedCommit, input.displayedTime);
    const announced = commitWithTime(signedCommit, state.createdAt);
    return {
      ...notAnnounced(input.effectiveSource),
      text: `Showing the git server's latest ${latest} — ahead of the last Nostr-announced ${announced}.`,
    };
  }
  const lostHead = head?.isLost ? head.signed?.commitId : undefined;
  if (input.isSubstitute && currentRef && signedCommit && signedCommit !== lostHead)
    return notOnServers(signedCommit, nameOf(currentRef, state.refs), true);
  if (lostHead !== undefined) {
    const isReplaced = displayedCommit !== undefined && displayedCommit !== lostHead;
    // What another branch or tag stands for is there.
    return isReplaced && signedCommit !== lostHead ? undefined : notOnServers(lostHead, "HEAD", isReplaced);
  }
  // Another branch is the one that is ahead, or another server.
  if (currentRef || !head?.signed || head.sourceUrl === undefined || !isBeyondSigned(head)) return undefined;
  const latest = commitWithTime(head.commitId, headTime);
  const announced = commitWithTime(head.signed.commitId, state.createdAt);
  return {
    ...notAnnounced(head.sourceUrl),
    text: `Its latest ${latest} is ahead of the last Nostr-announced ${announced}.`,
  };
}
