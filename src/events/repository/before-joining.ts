import type { NostrEvent } from "nostr-tools/pure";
import { withTags } from "@/events/tag-values";
import { TEXT_TAG_NAMES } from "./announcement-builder";

// Whoever joins another repository of the same name with one of their own gives theirs away: its texts become those of the other
// one, and its branches are replaced with the next push. So their announcement tells what it was like, for the day on which
// they lead it again. Nobody else goes by that.

export const BEFORE_JOINING = "before-joining";
/** Relays refuse long events. With more, the branches stay where their owner signed them last. */
const MOST_REFS = 400;

const isText = ([name = ""]: readonly string[]) => name === "u" || TEXT_TAG_NAMES.has(name);

const toldIn = ({ tags }: NostrEvent) =>
  tags.flatMap(([name, ...tag]) => (name === BEFORE_JOINING ? [tag] : []));

export function tellBeforeJoining(own: NostrEvent, state: NostrEvent | undefined): string[][] {
  const refs = (state?.tags ?? []).filter(([name]) => name !== "d");
  return [...own.tags.filter(isText), ...(refs.length > MOST_REFS ? [] : refs)].map((tag) => [
    BEFORE_JOINING,
    ...tag,
  ]);
}

/** The branches, tags and default branch, as the tags of a state name them. */
export function refsBeforeJoining(own: NostrEvent): string[][] {
  return toldIn(own).filter((tag) => !isText(tag));
}

/** The announcement with its own texts again. */
export function withTextsBeforeJoining(own: NostrEvent): NostrEvent {
  const texts = toldIn(own).filter(isText);
  const others = own.tags.filter((tag) => tag[0] !== BEFORE_JOINING && !(texts.length > 0 && isText(tag)));
  return withTags(own, [...others, ...texts]);
}
