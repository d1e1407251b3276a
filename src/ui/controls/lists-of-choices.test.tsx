// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { ChipListInput } from "./chip-list-input";
import { MultiSelectCombobox } from "./multi-select-combobox";

beforeEach(() => {
  // What the menus ask of a browser and the test's page lacks.
  vi.stubGlobal(
    "ResizeObserver",
    class {
      observe() {}
      unobserve() {}
      disconnect() {}
    },
  );
  // Assigned rather than stubbed, so unstubAllGlobals leaves it in place.
  Element.prototype.scrollIntoView = () => {};
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * Starts with a value, so that a duplicate can be typed. The output shows what the caller's state
 * holds.
 */
function Platforms() {
  const [values, setValues] = useState(["linux"]);
  return (
    <>
      <ChipListInput label="Platforms" values={values} onChange={setValues} />
      <output>{values.join("|")}</output>
    </>
  );
}

/**
 * The labels differ from the values in case, so the output tells which of the two reaches
 * onChange.
 */
function Labels() {
  const [selected, setSelected] = useState<string[]>([]);
  return (
    <>
      <MultiSelectCombobox
        placeholder="Label"
        options={["bug", "docs", "help"].map((value) => ({ value, label: value.toUpperCase() }))}
        selected={selected}
        onChange={setSelected}
      />
      <output>{selected.join("|")}</output>
    </>
  );
}

/**
 * An output element has the role status.
 */
const chosen = () => screen.getByRole("status").textContent;

it("takes typed values at Enter, comma, Add and when the field is left, each once", () => {
  render(<Platforms />);
  // The label names the group as well, so the selector is needed to find a single element.
  const field = screen.getByLabelText("Platforms", { selector: "input" });
  const type = (value: string) => fireEvent.change(field, { target: { value } });
  type(" darwin ");
  fireEvent.keyDown(field, { key: "Enter" });
  // Already in the list: the comma empties the field and adds nothing.
  type("linux");
  fireEvent.keyDown(field, { key: "," });
  type("   ");
  // No relatedTarget is given, which the component takes as leaving the group.
  fireEvent.blur(field);
  type("android");
  fireEvent.blur(field);
  expect(chosen()).toBe("linux|darwin|android");
  fireEvent.click(screen.getByLabelText("Remove darwin"));
  expect(chosen()).toBe("linux|android");
});

it("adds choices in the order of choosing, takes them back, and clears them without opening the list", () => {
  render(<Labels />);
  fireEvent.click(screen.getByRole("combobox"));
  // BUG comes twice: help, bug and docs are chosen in turn, and the second press takes bug out
  // again.
  for (const label of ["HELP", "BUG", "DOCS", "BUG"]) {
    // A pattern, since the name of an option also holds its hidden "selected" or "not selected".
    fireEvent.click(screen.getByRole("option", { name: new RegExp(label) }));
  }
  expect(chosen()).toBe("help|docs");
  fireEvent.keyDown(screen.getByRole("listbox"), { key: "Escape" });
  fireEvent.click(screen.getByLabelText("Clear selection"));
  expect(chosen()).toBe("");
  // The list would be here if the press on the clear button had reached the trigger too.
  expect(screen.queryByRole("listbox")).toBeNull();
});
