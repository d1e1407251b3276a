import type { NostrEvent } from "nostr-tools/pure";
import { DELETION_KIND, REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import { sampleEvent } from "@/events/sample-event";
import type { RepositoryView } from "./repository-view";
import { resolveRepositoryView } from "./resolve-repository";

export const A = "a".repeat(64);
export const B = "b".repeat(64);
export const C = "c".repeat(64);
export const D = "d".repeat(64);
export const E = "e".repeat(64);
export const F = "f".repeat(64);
const PEOPLE: Record<string, string> = { A, B, C, D, E, F };

/** Tags as text, with the letters A to F for people: "M A | m B 100 200". */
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
  return sampleEvent({
    kind: REPO_ANNOUNCEMENT_KIND,
    pubkey: author,
    created_at,
    tags: [["d", identifier], ...roleTags(tags)],
  });
}

/** A state in which somebody signs where `main` is. */
export function signedMain(author: string, commit: string, created_at?: number): NostrEvent {
  const tags = [
    ["d", "docs"],
    ["refs/heads/main", commit],
  ];
  return sampleEvent({
    kind: REPO_STATE_KIND,
    pubkey: author,
    ...(created_at !== undefined && { created_at }),
    tags,
  });
}

export function deletion(author: string, created_at: number, ...tags: string[][]): NostrEvent {
  return sampleEvent({ kind: DELETION_KIND, pubkey: author, created_at, tags });
}

/** The repository that somebody's copy belongs to. */
export function repositoryOf(pubkey: string, ...events: NostrEvent[]): RepositoryView {
  const view = resolveRepositoryView(events, pubkey, "docs");
  if (!view) throw new Error("no announcement of that person");
  return view;
}
