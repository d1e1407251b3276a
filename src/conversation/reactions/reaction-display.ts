import type { NostrEvent } from "applesauce-core/helpers/event";
import { groupBy } from "@/lib/group-by";
import { unique } from "@/lib/sets";

export function reactionDisplay(reaction: string): string {
  return reaction === "+" ? "👍" : reaction === "-" ? "👎" : reaction;
}

/** Signs that may be drawn in the colour of the text, without the invisible one that asks for a picture. */
const UNCOLOURED =
  /(?!\p{Emoji_Presentation})\p{Extended_Pictographic}(?!\p{Emoji_Modifier}|\ufe0e|\ufe0f)/gu;

/** How a picked emoji is sent: the same for all that look the same. */
export function reactionOfEmoji(emoji: string): string {
  return emoji === "👍" ? "+" : emoji === "👎" ? "-" : emoji.replace(UNCOLOURED, "$&\ufe0f");
}

export interface ReactionGroup {
  /** As sent, which may be any text. */
  reaction: string;
  /** Each person once. */
  pubkeys: readonly string[];
  events: readonly NostrEvent[];
}

const MOST_GROUPS = 20;

/**
 * Those to show. Anybody may react with any text, as often as they like: where there are too many to read, only what most
 * people say counts, and what the reader said.
 */
export function shownReactions(
  groups: readonly ReactionGroup[],
  reader: string | undefined,
): readonly ReactionGroup[] {
  if (groups.length <= MOST_GROUPS) return groups;
  const isOwn = ({ pubkeys }: ReactionGroup) => Number(reader !== undefined && pubkeys.includes(reader));
  const heaviest = groups.toSorted((a, b) => isOwn(b) - isOwn(a) || b.pubkeys.length - a.pubkeys.length);
  const shown = new Set(heaviest.slice(0, MOST_GROUPS));
  return groups.filter((group) => shown.has(group));
}

/** The reactions by what they say, in the order in which each was first said. */
export function groupReactions(oldestFirst: readonly NostrEvent[]): ReactionGroup[] {
  // Saying nothing is a like, and some clients send the emoji that stands for one.
  const groups = groupBy(oldestFirst, ({ content }) => reactionOfEmoji(content.trim() || "+"));
  return Array.from(groups, ([reaction, events]) => ({
    reaction,
    events,
    pubkeys: unique(events.map(({ pubkey }) => pubkey)),
  }));
}
