// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { keepHeight } from "./part-heights";
import { rem } from "./rem";

test("a part that is higher than when it was last drawn is soon seen whole, also if a picture in it never comes", () => {
  vi.useFakeTimers();
  class Measuring {
    constructor(private readonly report: (entries: unknown[]) => void) {}
    observe = () => this.report([{ borderBoxSize: [{ blockSize: 100 }] }]);
    disconnect() {}
  }
  vi.stubGlobal("ResizeObserver", Measuring);
  document.documentElement.style.fontSize = "16px";
  const part = document.createElement("div");
  const picture = part.appendChild(document.createElement("img"));
  Object.defineProperty(picture, "complete", { value: false });
  keepHeight(part, "a comment")();
  keepHeight(part, "a comment");
  expect(part.style.overflow).toBe("clip");
  vi.advanceTimersByTime(1000);
  expect(part.style.overflow).toBe("");
  expect(part.style.minHeight).toBe(rem(100)); // what comes after it stays where it is
  vi.useRealTimers();
});
