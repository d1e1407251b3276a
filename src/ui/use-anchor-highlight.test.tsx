// @vitest-environment jsdom
import { act, cleanup, render, screen } from "@testing-library/react";
import { MemoryRouter } from "react-router";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { useAnchorHighlight } from "./use-anchor-highlight";

/** Reports what the test says is in view. */
const observers = new Map<Element, Set<(ratio: number) => void>>();
/**
 * Stands in for the browser's observer and passes on only `intersectionRatio`, the one field that
 * the hook reads.
 */
class ScriptedObserver {
  private watched: [Element, (ratio: number) => void][] = [];
  constructor(private report: (reports: { intersectionRatio: number }[]) => void) {}
  observe(element: Element) {
    const tell = (intersectionRatio: number) => this.report([{ intersectionRatio }]);
    observers.set(element, (observers.get(element) ?? new Set()).add(tell));
    this.watched.push([element, tell]);
  }
  disconnect() {
    // Takes away only this observer's own callbacks, so `see` no longer reaches a hook that has
    // disconnected.
    for (const [element, tell] of this.watched) observers.get(element)?.delete(tell);
  }
}

const scrolledTo: string[] = [];
const see = (id: string, ratio: number) =>
  act(() => {
    for (const tell of observers.get(screen.getByTestId(id)) ?? []) tell(ratio);
  });
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const mark = (id: string) => screen.getByTestId(id).textContent;

function Entry({ id }: { id: string }) {
  const { ref, highlight } = useAnchorHighlight(id);
  return (
    <div ref={ref} data-testid={id}>
      {highlight}
    </div>
  );
}

function open(address: string) {
  render(
    <MemoryRouter initialEntries={[address]}>
      {["a", "b", "c"].map((id) => (
        <Entry key={id} id={id} />
      ))}
    </MemoryRouter>,
  );
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("IntersectionObserver", ScriptedObserver);
  scrolledTo.length = 0;
  // A plain function, not an arrow, because `this` must be the element that is scrolled.
  Element.prototype.scrollIntoView = function () {
    scrolledTo.push(this.getAttribute("data-testid") ?? "");
  };
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

// The empty item in "a,,b" is dropped. As first unread entry "a" is followed like a linked one and
// fades in two steps to none; "b" only loses its strong mark and stays subtle.
it("scrolls to the first unread entry and fades the marks of what was seen", async () => {
  open("/x?unread=a,,b");
  expect([mark("a"), mark("b"), mark("c")]).toEqual(["strong", "strong", "none"]);
  await pass(20);
  expect(scrolledTo).toEqual(["a"]);

  see("a", 1);
  see("b", 1);
  await pass(2900);
  // Leaving view after 2900 ms cancels the 3000 ms timer of "b", which starts anew at the next
  // sighting. A ratio of 0.6 is enough for that, as half counts as visible.
  see("b", 0);
  await pass(100);
  expect([mark("a"), mark("b")]).toEqual(["subtle", "strong"]);
  see("b", 0.6);
  await pass(3000);
  expect([mark("a"), mark("b")]).toEqual(["none", "subtle"]);
});

it("brings the linked entry back when the page grows above it, unless the reader has moved", async () => {
  open("/x#c");
  await pass(20);
  see("c", 1);
  await pass(1000);
  // Lost from view while its fade timer runs and without input from the reader, the entry counts
  // as pushed away and is scrolled to again.
  see("c", 0);
  expect(scrolledTo).toEqual(["c", "c"]);
  see("c", 1);
  window.dispatchEvent(new Event("wheel"));
  // After the wheel event the same loss ends the watching instead. The fade timer is cleared too,
  // so the mark is still strong ten seconds later.
  see("c", 0);
  expect(scrolledTo).toEqual(["c", "c"]);
  await pass(10_000);
  expect(mark("c")).toBe("strong");
});
