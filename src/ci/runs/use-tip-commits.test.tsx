// @vitest-environment jsdom
import "fake-indexeddb/auto";
import { renderHook } from "@testing-library/react";
import type { ReactNode } from "react";
import { expect, test } from "vitest";
import { announcement, B, A as maintainer, repositoryOf } from "@/events/authority/test-announcements";
import { PR_KIND, PR_UPDATE_KIND } from "@/events/event-kinds";
import { sampleEvent } from "@/events/sample-event";
import { sampleId, samplePool } from "@/git/pool/sample-pool";
import { eventStore } from "@/nostr/event-store";
import { RepoContext, type RepoContextValue } from "@/repo/repo-context";
import { useTipCommits } from "./use-tip-commits";

// Three pull requests start on the same commit and then get different pushes, so that each takes
// another path through the hook: no doubt, a doubt that git settles, and a doubt that it can't
// settle.
test("lists go by what was pushed last, whatever clocks say, and by nothing where that can't be told", async () => {
  eventStore.verifyEvent = () => true;
  const author = B;
  const push = (pubkey: string, tip: string, created_at: number, pr?: string) => {
    // An update names its pull request in an uppercase E tag, which is the tag that the hook's
    // filter for updates looks at.
    const tags = [["c", sampleId(tip)], ...(pr ? [["E", pr]] : [])];
    const event = sampleEvent({ kind: pr ? PR_UPDATE_KIND : PR_KIND, pubkey, created_at, tags });
    eventStore.add(event);
    return event.id;
  };
  // The author's clock is slow: what stands on the maintainer's commit is dated before it was made.
  const [clear, doubtful, unreadable] = ["first", "first", "first"].map((tip, i) => push(author, tip, i));
  push(author, "next", 1, clear);
  push(author, "next", 1, doubtful);
  // By date this push is the newest, 9 against 1. In the pool, though, "next" is built on
  // "mended", so the author's push must have come later.
  push(maintainer, "mended", 9, doubtful);
  // The pool holds no commit "lost", so nothing tells whether it came before or after "mended".
  push(author, "lost", 1, unreadable);
  push(maintainer, "mended", 9, unreadable);

  const repo = repositoryOf(maintainer, announcement(maintainer, "M A"));
  const pool = samplePool("start", "first: start", "mended: first", "next: mended");
  const context = { repo, git: { pool, pendingState: {} } } as unknown as RepoContextValue;
  const wrapper = ({ children }: { children: ReactNode }) => (
    <RepoContext value={context}>{children}</RepoContext>
  );
  const ids = [clear, doubtful, unreadable].map(String);
  const { result } = renderHook(() => useTipCommits(ids), { wrapper });
  const shown = () => ids.map((id) => result.current.get(id));
  // The first render has no answer from git yet: the pull request without a doubt has its commit
  // at once, the other two have none.
  expect(shown()).toEqual([sampleId("next"), undefined, undefined]);
  await expect.poll(shown).toEqual([sampleId("next"), sampleId("next"), undefined]);
});
