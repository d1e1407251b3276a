import { vi } from "vitest";
import type { MarkdownReading, MarkdownText } from "./markdown-tree";

/** Stands in for the worker that reads texts. Of what `read` has nothing for, nobody ever hears. */
export function playWorker(read: (text: MarkdownText) => MarkdownReading | undefined): void {
  class PlayedWorker {
    onmessage = (_: { data: unknown }) => {};
    constructor() {
      queueMicrotask(() => this.onmessage({ data: "ready" }));
    }
    postMessage(text: MarkdownText) {
      const data = read(text);
      if (data) queueMicrotask(() => this.onmessage({ data }));
    }
    terminate() {}
  }
  vi.stubGlobal("Worker", PlayedWorker);
}
