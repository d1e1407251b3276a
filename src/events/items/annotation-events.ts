import type { EventFactory } from "applesauce-core/factories";
import type { NostrEvent } from "applesauce-core/helpers/event";
import type { EventPointer } from "applesauce-core/helpers/pointers";
import { COVER_NOTE_KIND, LABEL_KIND } from "@/events/event-kinds";
import { newTemplate } from "@/events/event-template";
import { getEventRelayHint } from "@/events/relay-hints";
import { readableName } from "@/lib/readable-name";

// Labels, new titles and cover notes: what people add to an issue, patch or pull request after it was written.

const HASHTAG_LABEL_NAMESPACE = "#t";
/** A label in this namespace is a new title of the item. */
const SUBJECT_LABEL_NAMESPACE = "#subject";

export function getHashtagLabels(label: NostrEvent): string[] {
  const labels: string[] = [];
  for (const [name, value, namespace] of label.tags)
    if (name === "l" && value?.trim() && namespace === HASHTAG_LABEL_NAMESPACE) labels.push(value);
  return labels;
}

/** The title this event gives to the item, if it gives one. */
export function getNewSubject(label: NostrEvent): string | undefined {
  for (const [name, value = "", namespace] of label.tags) {
    const subject = readableName(value);
    if (name === "l" && subject && namespace === SUBJECT_LABEL_NAMESPACE) return subject;
  }
  return undefined;
}

function labelTemplate(target: EventPointer, namespace: string, labels: readonly string[]) {
  const relay = target.relays?.[0] ?? getEventRelayHint(target.id);
  return newTemplate(LABEL_KIND, [
    relay ? ["e", target.id, relay] : ["e", target.id],
    ["L", namespace],
    ...labels.map((label) => ["l", label, namespace]),
  ]);
}

export const HashtagLabelFactory = {
  create(target: string | EventPointer, labels: readonly string[]): EventFactory<typeof LABEL_KIND> {
    const pointer = typeof target === "string" ? { id: target } : target;
    return labelTemplate(pointer, HASHTAG_LABEL_NAMESPACE, labels);
  },
};

export const SubjectRenameFactory = {
  create(item: { id: string }, newSubject: string): EventFactory<typeof LABEL_KIND> {
    return labelTemplate({ id: item.id }, SUBJECT_LABEL_NAMESPACE, [newSubject]);
  },
};

export const CoverNoteFactory = {
  create(
    item: NostrEvent,
    content: string,
    { extraTags = [] }: { extraTags?: string[][] } = {},
  ): EventFactory<typeof COVER_NOTE_KIND> {
    const tags = [
      // Nothing else in a note leads its reader to the item.
      ["e", item.id, getEventRelayHint(item.id) ?? "", "root"],
      ["p", item.pubkey],
      ["k", String(item.kind)],
      ["alt", "Cover note for a git issue or PR"],
      ...extraTags,
    ];
    return newTemplate(COVER_NOTE_KIND, tags, content);
  },
};
