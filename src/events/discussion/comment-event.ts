import type { EventFactory } from "applesauce-core/factories";
import { isAddressableKind, type NostrEvent } from "applesauce-core/helpers/event";
import { eventPipe } from "applesauce-core/helpers/pipeline";
import { includeQuoteTags, setContent, tagPubkeyMentions } from "applesauce-core/operations/content";
import { COMMENT_KIND } from "@/events/event-kinds";
import { eventTemplate } from "@/events/event-template";
import { getEventRelayHint, relaysToName } from "@/events/relay-hints";
import { tagValue } from "@/events/tag-values";
import { unixNow } from "@/lib/newest-first";

/** Names an event, and a relay that has it: who is told of the comment finds the event there. */
export function eventTag(name: "E" | "e", event: NostrEvent): string[] {
  return withoutHintSlash([name, event.id, relaysToName(event)[0] ?? "", event.pubkey]);
}

/** Names what a comment is about: its root scope in capitals, its parent in small letters. */
function pointersTo(event: NostrEvent): string[][] {
  const pointers = [eventTag("e", event), ["k", String(event.kind)], ["p", event.pubkey]];
  if (!isAddressableKind(event.kind)) return pointers;
  const identifier = tagValue(event, "d");
  if (!identifier) throw new Error("Event missing identifier");
  return [["a", `${event.kind}:${event.pubkey}:${identifier}`], ...pointers];
}

/** A reply belongs to whatever the comment it answers belongs to; replies of earlier kinds don't tell that in this form. */
function rootScopeOf(parent: NostrEvent, root: NostrEvent): string[][] {
  if (parent.kind !== COMMENT_KIND)
    return pointersTo(root).map(([name = "", ...rest]) => [name.toUpperCase(), ...rest]);
  const scope = ["A", "E", "I", "K", "P"].flatMap((name) => {
    const tag = parent.tags.find((tag) => tag[0] === name && tag[1]);
    return tag ? [tag] : [];
  });
  const has = (...names: string[]) => scope.some(([name = ""]) => names.includes(name));
  if (!has("A", "E", "I") || !has("K")) throw new Error("Comment missing root pointer");
  return scope.map((tag) => withoutHintSlash(withHint(tag)));
}

/** Whoever wrote the parent may not have known where the item is. */
function withHint(tag: string[]): string[] {
  const [name = "", value = "", relay, ...rest] = tag;
  const known = name === "E" && !relay && getEventRelayHint(value);
  return known ? [name, value, known, ...rest] : tag;
}

/** One slash at the end of a relay hint comes from a library that put it there. */
function withoutHintSlash([name = "", value = "", relay, ...rest]: string[]): string[] {
  if (relay === undefined) return [name, value];
  return [name, value, name !== "P" && relay.endsWith("/") ? relay.slice(0, -1) : relay, ...rest];
}

/** The tags and content of a comment, before what makes it a special one. */
export async function commentTemplate(parent: NostrEvent, content: string, root = parent) {
  const scope = [...rootScopeOf(parent, root), ...pointersTo(parent)];
  // Who only reads comments needs no parser.
  const [{ hashtagTagsFromMarkdown, linkReferences }, { crossOutCode }] = await Promise.all([
    import("./content-tags"),
    import("@/lib/code-in-markdown"),
  ]);
  const linked = linkReferences(content);
  const { tags } = await eventPipe(
    setContent(crossOutCode(linked)),
    tagPubkeyMentions(),
    includeQuoteTags(),
  )({ kind: COMMENT_KIND, created_at: 0, tags: scope, content: "" });
  return {
    kind: COMMENT_KIND,
    created_at: unixNow(),
    content: linked,
    tags: [...tags, ...hashtagTagsFromMarkdown(content)],
  } as const;
}

export const CommentFactory = {
  /** An answer to an item, or to anything said about the item `root`; bare references in the text become links. */
  create(
    parent: NostrEvent,
    content: string,
    { root, extraTags = [] }: { root?: NostrEvent; extraTags?: string[][] | undefined } = {},
  ): EventFactory<typeof COMMENT_KIND> {
    return eventTemplate(
      commentTemplate(parent, content, root).then((comment) => ({
        ...comment,
        tags: [...comment.tags, ...extraTags],
      })),
    );
  },
};
