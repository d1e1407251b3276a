// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type SwipeArchiveAction, SwipeableRow } from "./swipeable-row";

const opened = vi.fn();
const toggled = vi.fn();
const archived = vi.fn();

function showRow(windowWidth: number, archiveAction?: SwipeArchiveAction) {
  const query = { matches: windowWidth < 768, addEventListener: () => {}, removeEventListener: () => {} };
  // The row counts as on a phone only below 768, so 390 turns dragging on and 800 turns it off.
  vi.stubGlobal("matchMedia", () => query);
  render(
    <SwipeableRow unread onToggleRead={toggled} archiveAction={archiveAction}>
      <button type="button" onClick={opened}>
        Fix the relay
      </button>
    </SwipeableRow>,
  );
  return screen.getByText("Fix the relay");
}

function drag(row: HTMLElement, dx: number, dy = 0, pointerType = "touch") {
  const at = (x: number, y: number) => ({ pointerId: 1, pointerType, button: 0, clientX: x, clientY: y });
  fireEvent.pointerDown(row, at(200, 50));
  fireEvent.pointerMove(row, at(200 + dx, 50 + dy));
  // Read before the finger lifts: pointer up resets the offset, and the transform goes with it.
  // The parent of the button is the element that moves.
  const shown = row.parentElement?.style.transform;
  fireEvent.pointerUp(row, at(200 + dx, 50 + dy));
  return shown;
}

beforeEach(() => {
  vi.clearAllMocks();
  // jsdom lays nothing out and would report a width of 0, which caps each allowed drag at 0. With
  // 300 a drag stops at 0.45 * 300 = 135 px and triggers from min(88, 0.25 * 300) = 75 px, so -70
  // moves the row but toggles nothing.
  vi.spyOn(HTMLElement.prototype, "offsetWidth", "get").mockReturnValue(300);
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

it.each([
  [-100, "translateX(-100px)", 1, 0],
  [-300, "translateX(-135px)", 1, 0],
  [-70, "translateX(-70px)", 0, 0],
  [100, "translateX(100px)", 0, 1],
])("dragged by %i px on a phone", (dx, shown, toggles, archives) => {
  const row = showRow(390, { mode: "archive", onTrigger: archived });
  expect(drag(row, dx)).toBe(shown);
  expect(toggled).toHaveBeenCalledTimes(toggles);
  expect(archived).toHaveBeenCalledTimes(archives);
});

// Without an archive action a drag to the right gives 0.15 * 200 = 30 px, capped at 24.
it("only gives way where there is nothing to uncover", () => {
  const row = showRow(390);
  expect(drag(row, 200)).toBe("translateX(24px)");
  expect(toggled).not.toHaveBeenCalled();
});

// 30 px is too short to trigger but still locks the axis, so the next click within 400 ms is
// dropped. Dropping it clears the deadline, and the second click gets through.
it("swallows the one click that a drag ends with", () => {
  const row = showRow(390);
  drag(row, -30);
  fireEvent.click(row);
  expect(opened).not.toHaveBeenCalled();
  fireEvent.click(row);
  expect(opened).toHaveBeenCalledOnce();
});

// In turn: more vertical than horizontal, under the 8 px lock, and two refused at pointer down.
// None becomes a drag, so the click afterwards must still open the row.
it.each([
  ["a finger that scrolls", 390, 4, 10, "touch"],
  ["a finger that hardly moves", 390, 6, 0, "touch"],
  ["a mouse", 390, -150, 0, "mouse"],
  ["a finger on a wide window", 800, -150, 0, "touch"],
])("leaves %s alone", (_, width, dx, dy, pointerType) => {
  const row = showRow(width);
  expect(drag(row, dx, dy, pointerType)).toBe("");
  fireEvent.click(row);
  expect(opened).toHaveBeenCalledOnce();
  expect(toggled).not.toHaveBeenCalled();
});
