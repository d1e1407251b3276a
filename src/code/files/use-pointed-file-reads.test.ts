/*
 * Checks when `startPointedFileReads` begins, keeps and gives up a read. Fake timers let the
 * pointer's rest pass at once, and a mocked `getBlob` records each read with its signal and leaves
 * it open until the test calls `end`.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { GitServerPool } from "@/git/pool/git-server-pool";
import type { FileEntry } from "./tree-listing";
import { startPointedFileReads } from "./use-pointed-file-reads";

const file = (name: string): FileEntry => ({ type: "file", name, path: `src/${name}`, hash: name });

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

function start({ isPrivate = false } = {}) {
  const pool = new GitServerPool({ cloneUrls: [] });
  vi.spyOn(pool, "requiresSigningForReads", "get").mockReturnValue(isPrivate);
  const reads: { id: string; signal: AbortSignal | undefined; end: () => void }[] = [];
  vi.spyOn(pool, "getBlob").mockImplementation(
    (id, signal) => new Promise((resolve) => reads.push({ id, signal, end: () => resolve(undefined) })),
  );
  return { ahead: startPointedFileReads(pool), reads };
}

test("reads a source file on which the pointer rests, and gives up when it leaves", async () => {
  const { ahead, reads } = start();
  // Each call aborts the one before, so the timers of `a.ts` and `b.ts` still fire but read
  // nothing. The video and the archive start no timer at all.
  for (const name of ["a.ts", "b.ts", "video.mp4", "archive.zip", "c.ts"]) ahead.point(file(name));
  await vi.runAllTimersAsync();
  expect(reads.map(({ id }) => id)).toEqual(["c.ts"]);
  ahead.point(undefined);
  expect(reads[0]?.signal?.aborted).toBe(true);
});

test("whoever presses waits for the file that is being read, and for nothing else", async () => {
  const { ahead, reads } = start();
  ahead.point(file("a.ts"));
  await vi.runAllTimersAsync();
  const opened = vi.fn();
  ahead.finish(file("a.ts")).then(opened);
  // Moving away normally aborts, but `finish` has already let go of the file, so the read that
  // somebody waits for goes on.
  ahead.point(undefined);
  await vi.runAllTimersAsync();
  expect([opened.mock.calls.length, reads[0]?.signal?.aborted]).toEqual([0, false]);
  reads[0]?.end();
  await vi.runAllTimersAsync();
  expect(opened).toHaveBeenCalled();

  ahead.point(file("b.ts"));
  // Pressed before the pointer had rested, so there is no read to wait for: `finish` cancels the
  // timer and returns. The one read counted below is still that of `a.ts`.
  await ahead.finish(file("b.ts"));
  await vi.runAllTimersAsync();
  expect(reads).toHaveLength(1);
});

test("asks the servers of a private repository for nothing", async () => {
  const { ahead, reads } = start({ isPrivate: true });
  ahead.point(file("a.ts"));
  await vi.runAllTimersAsync();
  expect(reads).toEqual([]);
});
