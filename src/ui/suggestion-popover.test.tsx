// @vitest-environment jsdom
import { fireEvent, render } from "@testing-library/react";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { SuggestionPopover } from "./suggestion-popover";

beforeEach(() => {
  // What the list asks of a browser and the test's page lacks.
  vi.stubGlobal(
    "ResizeObserver",
    class {
      observe() {}
      unobserve() {}
      disconnect() {}
    },
  );
  Element.prototype.scrollIntoView = () => {};
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

it("takes at Enter only what somebody can have read, and what they chose wherever it moves", () => {
  // The clock stands still at 10,000 ms, so the time between a new first row and a key press is
  // exactly what the test sets.
  const now = vi.spyOn(performance, "now").mockReturnValue(10_000);
  const field = { current: document.body.appendChild(document.createElement("input")) };
  const taken: string[] = [];
  const offer = (...keys: string[]) => (
    <SuggestionPopover
      query="gr"
      place={{ top: 0, left: 0, height: 0 }}
      field={field}
      listId="list"
      onClose={() => {}}
      onActiveChange={() => {}}
      label="People"
      groups={[{ suggestions: keys.map((key) => ({ key, shown: key, choose: () => taken.push(key) })) }]}
      className=""
    />
  );
  const press = (key: string) => fireEvent.keyDown(field.current, { key });
  const { rerender } = render(offer("impostor"));
  // "grace" pushes "impostor" from first place under the same query, which stamps the replacement
  // at 10,000. Enter then comes 0 ms later, under the 300 ms limit, and takes nothing.
  rerender(offer("grace", "impostor"));
  press("Enter");
  expect(taken).toEqual([]);
  now.mockReturnValue(10_400);
  press("Enter");
  press("ArrowDown");
  // ArrowDown chose "impostor" by its key, so it stays active as it moves from index 1 to 2. A
  // chosen row also skips the wait, though the first row changed just now.
  rerender(offer("grete", "grace", "impostor"));
  press("Enter");
  expect(taken).toEqual(["grace", "impostor"]);
});
