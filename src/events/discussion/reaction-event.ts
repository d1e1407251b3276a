/*
 * Builds unsigned reactions that name their target by id, author and kind, and by address too
 * where the target has one.
 */
import type { EventFactory } from "applesauce-core/factories";
import { isAddressableKind, type NostrEvent } from "applesauce-core/helpers/event";
import { REACTION_KIND } from "@/events/event-kinds";
import { newTemplate } from "@/events/event-template";
import { tagValue } from "@/events/tag-values";

export const ReactionFactory = {
  /** "+" likes the target, or stars it when it is a repository; any emoji will do. */
  create(target: NostrEvent, reaction = "+"): EventFactory<typeof REACTION_KIND> {
    const identifier = isAddressableKind(target.kind) ? tagValue(target, "d") : undefined;
    // For a target that isn't addressable or has no "d" value the spread adds nothing, leaving
    // "e", "p" and "k".
    const address = identifier === undefined ? [] : [["a", `${target.kind}:${target.pubkey}:${identifier}`]];
    const tags = [["e", target.id], ["p", target.pubkey], ...address, ["k", String(target.kind)]];
    return newTemplate(REACTION_KIND, tags, reaction);
  },
};
