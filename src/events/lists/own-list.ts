import type { EventTemplate, NostrEvent } from "applesauce-core/helpers/event";
import { replacementTime } from "@/lib/newest-first";

export type TagsEdit = (tags: readonly string[][]) => string[][];

/**
 * The next version of a list that people keep about themselves. What the edit leaves alone is carried over, the
 * content too, which may hold entries that only its owner can read.
 */
export function nextListVersion(
  kind: number,
  current: NostrEvent | undefined,
  edit: TagsEdit,
): EventTemplate {
  if (current !== undefined && current.kind !== kind) {
    throw new Error(`Expected a list of kind ${kind}, got kind ${current.kind}`);
  }
  return {
    kind,
    created_at: replacementTime(current),
    tags: edit(current?.tags ?? []),
    content: current?.content ?? "",
  };
}

export function withoutPerson(pubkey: string): TagsEdit {
  return (tags) => tags.filter((tag) => tag[0] !== "p" || tag[1] !== pubkey);
}

/** Somebody who is on the list already moves to its end. */
export function withPerson(pubkey: string): TagsEdit {
  return (tags) => [...withoutPerson(pubkey)(tags), ["p", pubkey]];
}
