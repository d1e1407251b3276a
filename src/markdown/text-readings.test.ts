import { expect, test } from "vitest";
import type { MarkdownText } from "./markdown-tree";
import { playWorker } from "./test-worker";
import { knownReading, readText } from "./text-readings";

test("a text that was begun ahead of its page is read once", async () => {
  const handed: MarkdownText[] = [];
  playWorker((text) => {
    handed.push(text);
    return { parts: [] };
  });
  const file: MarkdownText = { text: "# Garden", source: "file" };
  const comment: MarkdownText = { text: "# Garden", source: "comment" };
  const ahead = readText(file);
  expect(await readText(file)).toBe(await ahead);
  expect(await readText(file)).toBe(knownReading(file));
  expect(knownReading(comment)).toBeUndefined();
  await readText(comment);
  expect(handed).toEqual([file, comment]);
});
