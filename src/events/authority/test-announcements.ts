import type { NostrEvent } from "nostr-tools/pure";
import { DELETION_KIND, REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";

export const A = "a".repeat(64);
export const B = "b".repeat(64);
export const C = "c".repeat(64);
export const D = "d".repeat(64);
const PEOPLE: Record<string, string> = { A, B, C, D };

let made = 0;

export function testEvent(kind: number, pubkey: string, created_at: number, tags: string[][]): NostrEvent {
  made++;
  return { id: made.toString(16).padStart(64, "0"), pubkey, kind, created_at, tags, content: "", sig: "" };
}

/** Tags as text, with the letters A to D for people: "M A | m B 100 200". */
export function roleTags(text: string): string[][] {
  return text
    .split("|")
    .map((tag) => tag.trim().split(/\s+/))
    .filter(([name]) => name)
    .map(([name = "", ...values]) => [name, ...values.map((value) => PEOPLE[value] ?? value)]);
}

export function announcement(
  author: string,
  tags: string,
  created_at = 1000,
  identifier = "docs",
): NostrEvent {
  return testEvent(REPO_ANNOUNCEMENT_KIND, author, created_at, [["d", identifier], ...roleTags(tags)]);
}

export function deletion(author: string, created_at: number, ...tags: string[][]): NostrEvent {
  return testEvent(DELETION_KIND, author, created_at, tags);
}
