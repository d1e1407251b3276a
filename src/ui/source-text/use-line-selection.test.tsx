// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useRef } from "react";
import { MemoryRouter } from "react-router";
import { afterEach, beforeEach, expect, it } from "vitest";
import { codeLineAnchorId } from "./line-anchors";
import { useLineSelection } from "./use-line-selection";

const PATH = "src/main.rs";
const scrolledTo: string[] = [];

/**
 * The smallest block the hook can work with: rows need `data-line` and the anchor id, number cells
 * `data-line-number`. The `output` element has the role `status`, by which `selected` finds it.
 */
function Lines() {
  const block = useRef<HTMLDivElement>(null);
  const { range, handlers } = useLineSelection(block, PATH);
  return (
    <>
      <div ref={block} {...handlers}>
        {[1, 2, 3, 4, 5, 6, 7].map((line) => (
          <div key={line} id={codeLineAnchorId(PATH, line)} data-line={line}>
            <b data-line-number>{line}</b> <i data-testid={`text ${line}`}>code</i>
          </div>
        ))}
      </div>
      <output>{range ? `${range.first}-${range.last}` : "none"}</output>
    </>
  );
}

function open(hash = "") {
  render(
    <MemoryRouter initialEntries={[`/tree${hash}`]}>
      <Lines />
    </MemoryRouter>,
  );
}
const selected = () => screen.getByRole("status").textContent;
const press = (line: number, more = {}) => fireEvent.mouseDown(screen.getByText(String(line)), more);
/**
 * The button is let go on the body because the end of a drag is listened for on the document;
 * without it, later mouse moves would still change the selection.
 */
const click = (line: number, more = {}) => {
  press(line, more);
  fireEvent.mouseUp(document.body);
};

beforeEach(() => {
  scrolledTo.length = 0;
  Element.prototype.scrollIntoView = function () {
    scrolledTo.push(this.id);
  };
});
afterEach(cleanup);

it("selects by clicks, with Shift up to another line, and by dragging over rows that stay where they are", async () => {
  open();
  click(7);
  // Shift moves only the end: the selection runs from 7 back to 3, and the range is given in
  // ascending order.
  click(3, { shiftKey: true });
  expect(selected()).toBe("3-7");
  click(2);
  expect(selected()).toBe("2-2");
  // A second click on the only selected line clears it.
  click(2);
  expect(selected()).toBe("none");

  press(5);
  fireEvent.mouseOver(screen.getByTestId("text 2"));
  expect(selected()).toBe("2-5");
  fireEvent.mouseUp(document.body);
  fireEvent.mouseOver(screen.getByTestId("text 7"));
  expect(selected()).toBe("2-5");
  // A press on the code is inside the block but not on a number, so it neither starts a selection
  // nor ends one.
  fireEvent.mouseDown(screen.getByTestId("text 7"));
  expect(selected()).toBe("2-5");
  // Scrolling waits for an animation frame, so a wrong scroll would show only after some time.
  await act(() => new Promise((resolve) => setTimeout(resolve, 50)));
  expect(scrolledTo).toEqual([]);
});

it.each([
  ["Escape", () => fireEvent.keyDown(document.body, { key: "Escape" })],
  ["a press elsewhere", () => fireEvent.mouseDown(document.body)],
])("gives the selection up at %s", (_, leave) => {
  open();
  click(4);
  leave();
  expect(selected()).toBe("none");
});

// The short forms name no file and are taken for the one shown; the `L` before the last line may
// be left out.
it.each(["#code-src_main_rs_L5-L3", "#L5-L3", "#L5-3"])(
  "arrives at the lines that %s names, at the first one",
  async (hash) => {
    open(hash);
    expect(selected()).toBe("3-5");
    await act(() => new Promise((resolve) => setTimeout(resolve, 50)));
    // The range is sorted to 3-5, yet the page goes to row 5, which the link names first.
    expect(scrolledTo).toEqual(["code-src_main_rs_L5"]);
  },
);

// In turn: a file without lines, a line of another file, and a hash that is no line anchor at all.
it.each(["#code-src_main_rs", "#code-src_lib_rs_L2", "#installation"])("selects nothing for %s", (hash) => {
  open(hash);
  expect(selected()).toBe("none");
});
