import { expect, test, vi } from "vitest";
import { readApart } from "./markdown-reader";
import { playWorker } from "./test-worker";

const parts = { parts: [] };
playWorker(({ text }) => {
  if (text.includes("hostile")) return undefined;
  return text === "held up" ? holdUpPage() : parts;
});

/** For longer than a short text may take. What waited for its time comes before the answer then. */
async function holdUpPage() {
  const end = performance.now() + 2100;
  while (performance.now() < end);
  await new Promise((resolve) => setImmediate(resolve));
  return parts;
}

test("a text that takes for ever stays plain, and holds up no shorter one", async () => {
  vi.useFakeTimers();
  const order: string[] = [];
  const read = async (text: string) => {
    const reading = await readApart({ text, source: "comment" });
    order.push("parts" in reading ? text : "plain");
  };
  const all = Promise.all(["first", "a long and hostile text", "a long text", "short"].map(read));
  await vi.advanceTimersByTimeAsync(1000);
  expect(order).toEqual(["first", "short", "a long text"]);
  await vi.advanceTimersByTimeAsync(20_000);
  await all;
  await read("next");
  expect(order.slice(3)).toEqual(["plain", "next"]);
  vi.useRealTimers();
});

test("a text doesn't stay plain because the page was held up while it was read", async () => {
  expect(await readApart({ text: "held up", source: "comment" })).toEqual(parts);
});
