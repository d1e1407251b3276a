import { countedText } from "@/lib/number-text";
export interface StateStandingInput {
  /** The signed commits are shown. */
  showsNostr: boolean;
  /** One server was chosen by hand. */
  isManual: boolean;
  hasNoState: boolean;
  /** Every server has told its refs. */
  allAnswered: boolean;
  /** A server is proven to be ahead on some ref, whichever. */
  someAhead: boolean;
  stateBehindGit: boolean;
  mismatchCount: number;
}

interface StateStanding {
  text: string;
  explanation?: string;
  needsAttention?: true;
}

/** How the servers stand to the signed state, in a few words. The first answer that applies holds. */
export function stateStanding({
  showsNostr,
  isManual,
  hasNoState,
  allAnswered,
  someAhead,
  stateBehindGit,
  mismatchCount,
}: StateStandingInput): StateStanding | undefined {
  if (isManual) return { text: "manual" };
  if (stateBehindGit && showsNostr) {
    return {
      text: "git servers ahead of nostr",
      explanation: "Git servers have commits not yet announced on Nostr. You are viewing the Nostr state.",
      needsAttention: true,
    };
  }
  if (stateBehindGit) {
    return {
      text: "ahead of nostr",
      explanation:
        "The git server has commits not yet announced on Nostr. Showing the git server's latest data.",
      needsAttention: true,
    };
  }
  if (mismatchCount > 0) {
    const text = countedText(mismatchCount, "ref differs", "refs differ");
    return {
      text,
      explanation: `${text} from the Nostr state. This could mean a recent push hasn't been re-published to Nostr yet.`,
      needsAttention: true,
    };
  }
  if (hasNoState) {
    return {
      text: "no Nostr state",
      explanation:
        "The maintainer hasn't published a Nostr state for this repo yet. Showing git server data only.",
    };
  }
  return showsNostr && allAnswered && !someAhead ? { text: "all git servers in sync" } : undefined;
}
