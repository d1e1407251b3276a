// @vitest-environment jsdom
import { act, renderHook } from "@testing-library/react";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { GitServerPool } from "@/git/pool/git-server-pool";
import type { BranchRange } from "./fetch-branch-objects";
import { useMergePrefetch } from "./use-merge-prefetch";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const RANGE: BranchRange = { tip: "a", mergeBase: "b", targetHead: "c", cloneUrls: [] };

/**
 * Opens the hook on a pool without servers. The stubbed withFallback answers with an empty list,
 * which counts as a successful read, and its calls show how often objects were asked for.
 */
function startPage(isBusy: boolean) {
  const pool = new GitServerPool({ cloneUrls: [] });
  const read = vi.spyOn(pool, "withFallback").mockImplementation(async () => []);
  const page = renderHook(
    (props: { range?: BranchRange; isBusy: boolean }) => useMergePrefetch(pool, props.range, props.isBusy),
    { initialProps: { range: RANGE, isBusy } },
  );
  // Moves the fake clock inside act, so that timers, promises and React's updates have settled
  // before the next expectation.
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
  return { page, read, pass };
}

it("reads ahead once the page has been idle for a while, and hands that over to the merge it was read for", async () => {
  const { page, read, pass } = startPage(true);
  await pass(10_000);
  expect(read).not.toHaveBeenCalled();
  page.rerender({ range: RANGE, isBusy: false });
  await pass(2000);
  expect(read).toHaveBeenCalledTimes(1);
  // A copy with equal values still gets the prefetched objects, so ranges are compared by content
  // and not by identity.
  await page.result.current({ ...RANGE });
  expect(read).toHaveBeenCalledTimes(1);
  // Nothing was read ahead for this tip, so the merge has to read for itself.
  await page.result.current({ ...RANGE, tip: "newer" });
  expect(read).toHaveBeenCalledTimes(2);
});

it("doesn't wait for a page that never comes to rest, and reads nothing for one that was left", async () => {
  const { page, read, pass } = startPage(true);
  // The page is busy throughout, yet after a minute the read has begun anyway.
  await pass(61_000);
  expect(read).toHaveBeenCalledTimes(1);
  // The new range would be due for a read of its own, but leaving the page calls that off.
  page.rerender({ range: { ...RANGE, tip: "newer" }, isBusy: false });
  page.unmount();
  await pass(61_000);
  expect(read).toHaveBeenCalledTimes(1);
});

it("reads again at the click what failed before", async () => {
  const { page, read, pass } = startPage(false);
  // Undefined stands for objects that no server gave. The read ahead fails on it without
  // disturbing the page, and the click then reads once more and succeeds with the empty list.
  read.mockResolvedValueOnce(undefined);
  await pass(2000);
  await page.result.current(RANGE);
  expect(read).toHaveBeenCalledTimes(2);
  // This time the read at the click itself fails, and whoever started the merge must get the
  // error.
  read.mockResolvedValueOnce(undefined);
  await expect(page.result.current({ ...RANGE, tip: "newer" })).rejects.toThrow(
    "Could not fetch the PR branch objects needed for the push.",
  );
});
