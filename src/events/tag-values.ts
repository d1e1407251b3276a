import type { NostrEvent } from "nostr-tools/pure";

interface Tagged {
  tags: string[][];
}

/** The value of the first tag with this name; an empty one counts as a value. */
export function tagValue(event: Tagged, name: string): string | undefined {
  return event.tags.find((tag) => tag[0] === name)?.[1];
}

/** The non-empty values of all tags with this name, one a tag. */
export function tagValues(event: Tagged, name: string): string[] {
  const values: string[] = [];
  for (const tag of event.tags) if (tag[0] === name && tag[1]) values.push(tag[1]);
  return values;
}

/** The non-empty values of tags that may list several each. */
export function listedTagValues(event: Tagged, name: string): string[] {
  return event.tags.flatMap((tag) => (tag[0] === name ? tag.slice(1).filter(Boolean) : []));
}

/** The event with other tags, and without what was read from those that it had: that is kept on it. */
export function withTags(event: NostrEvent, tags: string[][]): NostrEvent {
  const { id, pubkey, sig, kind, created_at, content } = event;
  return { id, pubkey, sig, kind, created_at, content, tags };
}
