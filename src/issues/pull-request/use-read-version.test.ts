// @vitest-environment jsdom
import { act, renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { useReadVersion } from "./use-read-version";

/**
 * The id is the tip, so two versions with the same tip count as one and only their counts or bases
 * can make the newer one bring more.
 */
const version = (tipCommitId: string, ownCount: number | undefined, base: string) => ({
  id: tipCommitId,
  range: { tipCommitId, bases: [base] as const, fallbackUrls: [] },
  ownCount,
  series: [],
});

// In the third row the count was unknown, so the bases decide: "late" became "main", which means
// more commits. In the fourth they stayed "main", so learning the count of 3 is no news.
test.each([
  ["a push", version("a", 1, "below"), version("b", 1, "below"), true],
  ["the end of the pull request that it stood on", version("a", 1, "below"), version("a", 3, "main"), true],
  ["commits that its author had left out", version("a", undefined, "late"), version("a", 3, "main"), true],
  [
    "the proof of where its author said that it begins",
    version("a", undefined, "main"),
    version("a", 3, "main"),
    false,
  ],
  ["a pull request that it stands on", version("a", 3, "main"), version("a", 1, "below"), false],
])("whoever reads is told of %s only when there is more to read", (_, read, newest, isOld) => {
  vi.useFakeTimers();
  const { result, rerender } = renderHook((shown) => useReadVersion(shown, false, true), {
    initialProps: read,
  });
  // Past the 5000 ms of ARRIVAL_MS, so the reader counts as reading before the newer version
  // arrives.
  act(() => vi.advanceTimersByTime(6000));
  rerender(newest);
  expect(result.current.isOld).toBe(isOld);
  expect(result.current.version).toBe(isOld ? read : newest);
  vi.useRealTimers();
});

test("nobody is told of more commits before the first ones could be read", () => {
  vi.useFakeTimers();
  const { result, rerender } = renderHook(
    ({ newest, showsCode }) => useReadVersion(newest, false, showsCode),
    { initialProps: { newest: version("a", undefined, "late"), showsCode: false } },
  );
  // Without code to show, no timer is started, so even a minute of waiting doesn't count as
  // reading.
  act(() => vi.advanceTimersByTime(60_000));
  rerender({ newest: version("a", 3, "main"), showsCode: true });
  expect(result.current.isOld).toBe(false);
  vi.useRealTimers();
});
