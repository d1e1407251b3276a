import { expect, test, vi } from "vitest";
import { readApart } from "./markdown-reader";
import { playWorker } from "./test-worker";

test("a text that takes for ever stays plain, and holds up no shorter one", async () => {
  vi.useFakeTimers();
  playWorker(({ text }) => (text.includes("hostile") ? undefined : { parts: [] }));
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
