import { vi } from "vitest";
import type { MarkdownReading, MarkdownText } from "./markdown-tree";

type Answer = MarkdownReading | undefined;

/** Stands in for the worker that reads texts. Of what `read` has nothing for, nobody ever hears. */
export function playWorker(read: (text: MarkdownText) => Answer | Promise<Answer>): void {
  class PlayedWorker {
    onmessage = (_: { data: unknown }) => {};
    constructor() {
      queueMicrotask(() => this.onmessage({ data: "ready" }));
    }
    async postMessage(text: MarkdownText) {
      const data = await read(text);
      if (data) this.onmessage({ data });
    }
    terminate() {}
  }
  vi.stubGlobal("Worker", PlayedWorker);
}
