import type { NostrEvent } from "nostr-tools/pure";
import { tagValue } from "@/events/tag-values";
import { firstLineOf, withoutEmptyStart } from "@/lib/message-lines";
import { readableName } from "@/lib/readable-name";
import {
  extractPatchMessage,
  type PatchNumber,
  type PrefixedMessage,
  patchNumberIn,
  patchVersionIn,
  splitPatchPrefix,
} from "./patch-mail";

// A patch tells the message of its commit up to twice: in its "description" tag to the letter, but some programs put the
// subject alone there, and in its mail, which joins the lines of a long subject and may add who signs it off.

/** What an item without a title is called. */
export const UNTITLED = "(untitled)";

const described = (patch: NostrEvent): PrefixedMessage =>
  splitPatchPrefix(tagValue(patch, "description") ?? "", "PATCH");

const mailed = (patch: NostrEvent): PrefixedMessage =>
  extractPatchMessage(patch.content) ?? { prefix: "", message: "" };

export function getPatchTitle(patch: NostrEvent): string {
  const title = firstLineOf(described(patch).message) || firstLineOf(mailed(patch).message);
  return readableName(title) || UNTITLED;
}

export function getPatchDescription(patch: NostrEvent): string {
  return bodyOf(patch).trim();
}

const bodyOf = (patch: NostrEvent) =>
  afterFirstLine(described(patch).message) || afterFirstLine(mailed(patch).message);

/** The messages that the commit may have, the likeliest first. */
export function patchCommitMessages(patch: NostrEvent): readonly [string, string?] {
  const { message } = described(patch);
  if (afterFirstLine(message)) return [message];
  const [title, body] = [getPatchTitle(patch), bodyOf(patch)];
  return body ? [`${title}\n\n${body}`, title] : [title];
}

/** The patch's place in the series that its author sent, where its mail says it. */
export function getPatchNumber(patch: NostrEvent): PatchNumber | undefined {
  return patchNumberIn(described(patch).prefix) ?? patchNumberIn(mailed(patch).prefix);
}

/** The version that its mail says it belongs to, from 1. */
export function getPatchVersion(patch: NostrEvent): number {
  return Math.max(patchVersionIn(described(patch).prefix), patchVersionIn(mailed(patch).prefix));
}

const afterFirstLine = (text: string) => withoutEmptyStart(text.slice(firstLineOf(text).length)).trimEnd();
