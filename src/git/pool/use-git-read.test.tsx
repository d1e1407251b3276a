// @vitest-environment jsdom
import { act, configure, renderHook, waitFor } from "@testing-library/react";
import { StrictMode } from "react";
import { expect, test } from "vitest";
import { GitServerPool } from "./git-server-pool";
import { useGitRead } from "./use-git-read";

// The wait below spans the pool's asynchronous retryReads, which must finish before the read
// starts again.
configure({ asyncUtilTimeout: 10_000 });

test("shows what is in memory at once, drops late answers, and reads again after a failure", async () => {
  const pool = new GitServerPool({ cloneUrls: [] });
  // Each read stays open until the test calls its end or fail, so answers can arrive in any order.
  const answers: { key: string; signal: AbortSignal; end: (text?: string) => void; fail: () => void }[] = [];
  const drawn: string[] = [];
  const { result, rerender } = renderHook(
    ({ key }: { key: string | undefined }) => {
      const read = useGitRead(pool, key, {
        peek: () => (key === "known" ? "from memory" : undefined),
        read: (_, signal) =>
          new Promise<string | undefined>((end, reject) => {
            answers.push({ key: key ?? "", signal, end, fail: () => reject(new Error("Not signed")) });
          }),
      });
      // Records each render, since result.current would hide a state that showed only briefly.
      drawn.push(`${key} ${read.state.status}`);
      return read;
    },
    { initialProps: { key: undefined as string | undefined }, wrapper: StrictMode },
  );
  // The hook aborts a read's signal once another request replaces it, so replaced reads drop out
  // here.
  const newest = () => answers.filter(({ signal }) => !signal.aborted);

  expect([result.current.state.status, answers.length]).toEqual(["reading", 0]);
  rerender({ key: "slow" });
  const [slow] = newest();
  rerender({ key: "quick" });
  expect(slow?.signal.aborted).toBe(true);
  const [quick] = newest();
  // The read for "slow" resolves after its abort, so "quick" must still be reading.
  await act(async () => slow?.end("of the one before"));
  expect(result.current.state).toEqual({ status: "reading" });
  // Resolving with undefined means that no server had it: failed, without a reason.
  await act(async () => quick?.end());
  expect(result.current.state).toEqual({ status: "failed", reason: undefined });

  act(() => result.current.recovery.retry());
  // Before the reload, the last entry is still the settled "quick" read, and failing that would
  // change nothing.
  await waitFor(() => expect(result.current.state.status).toBe("reading"));
  await act(async () => newest().at(-1)?.fail());
  expect(result.current.state).toEqual({ status: "failed", reason: "Not signed" });

  rerender({ key: "known" });
  expect(result.current.state).toEqual({ status: "read", value: "from memory" });
  expect(drawn).not.toContain("known reading");
  expect(answers.filter(({ key }) => key === "known")).toEqual([]);
});
