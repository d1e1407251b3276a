// @vitest-environment jsdom
import { cleanup, configure, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { useState } from "react";
import { afterEach, expect, test } from "vitest";
import { Dialog, DialogContent, DialogTitle } from "./dialog";
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from "./dropdown-menu";
import { Popover, PopoverContent, PopoverTrigger } from "./popover";

// The longest that findBy and waitFor wait, so that a slow machine doesn't fail them; they go on
// as soon as the condition holds.
configure({ asyncUtilTimeout: 10_000 });
afterEach(cleanup);

/**
 * Next closes the first dialog and opens the second in the same update. The button that had the
 * focus until then goes away with the first dialog, so the way back to Begin can't rest on that
 * button.
 */
function TwoSteps() {
  const [step, setStep] = useState(0);
  const next = (
    <button type="button" onClick={() => setStep(step + 1)}>
      Next
    </button>
  );
  return (
    <>
      {step === 0 && <p>Nothing is open</p>}
      <button type="button" onClick={() => setStep(1)}>
        Begin
      </button>
      {[1, 2].map((number) => (
        <Dialog key={number} open={step === number} onOpenChange={() => setStep(0)}>
          <DialogContent aria-describedby={undefined}>
            <DialogTitle>Step {number}</DialogTitle>
            {next}
          </DialogContent>
        </Dialog>
      ))}
    </>
  );
}

/**
 * The key changes on signing in, so React puts a new button in the place of the old one instead of
 * changing its text. The element that opened the dialog is then no longer in the page.
 */
function SignIn() {
  const [state, setState] = useState<"out" | "asking" | "in">("out");
  return (
    <>
      <div>
        <button key={state === "in" ? "menu" : "ask"} type="button" onClick={() => setState("asking")}>
          {state === "in" ? "Account menu" : "Log in"}
        </button>
      </div>
      <Dialog open={state === "asking"}>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>Who are you?</DialogTitle>
          <button type="button" onClick={() => setState("in")}>
            Ada
          </button>
        </DialogContent>
      </Dialog>
    </>
  );
}

test("the focus goes to what has taken the opener's place", async () => {
  render(<SignIn />);
  // fireEvent.click doesn't move the focus as a real press does, so the opener is focused by hand.
  screen.getByText("Log in").focus();
  fireEvent.click(screen.getByText("Log in"));
  fireEvent.click(await screen.findByText("Ada"));
  await waitFor(() => expect(document.activeElement).toBe(screen.getByText("Account menu")));
});

test("the focus comes back from a dialog that took the place of another", async () => {
  render(<TwoSteps />);
  const begin = screen.getByText("Begin");
  begin.focus();
  fireEvent.click(begin);
  // The second dialog has to open while the focus is inside the first.
  screen.getByText("Next").focus();
  fireEvent.click(screen.getByText("Next"));
  await screen.findByText("Step 2");
  // Escape closes by way of onOpenChange, which sets the step to 0, where neither dialog is open.
  fireEvent.keyDown(screen.getByText("Next"), { key: "Escape" });
  await screen.findByText("Nothing is open");
  await waitFor(() => expect(document.activeElement).toBe(begin));
});

/**
 * The open state comes from outside and there is no onOpenChange, so a new drawing is what opens
 * or closes the menu. It isn't modal, so that it doesn't block the rest of the page.
 */
const MENU = (isOpen: boolean) => (
  <DropdownMenu open={isOpen} modal={false}>
    <DropdownMenuTrigger>Opener</DropdownMenuTrigger>
    <DropdownMenuContent>
      <DropdownMenuItem>Inside</DropdownMenuItem>
    </DropdownMenuContent>
  </DropdownMenu>
);
const POPOVER = (isOpen: boolean) => (
  <Popover open={isOpen}>
    <PopoverTrigger>Opener</PopoverTrigger>
    <PopoverContent>
      <button type="button">Inside</button>
    </PopoverContent>
  </Popover>
);
const DIALOG = (isOpen: boolean) => (
  <>
    <button type="button">Opener</button>
    <Dialog open={isOpen}>
      <DialogContent aria-describedby={undefined}>
        <DialogTitle>Inside</DialogTitle>
      </DialogContent>
    </Dialog>
  </>
);

test.each([
  ["a menu", MENU],
  ["a popover", POPOVER],
  ["a dialog", DIALOG],
])("%s gives the focus back when it closes, but never takes it from a field", async (_, draw) => {
  // The textarea stands outside of what opens and is the field that must keep the focus.
  const page = (isOpen: boolean) => (
    <>
      {draw(isOpen)}
      <textarea />
    </>
  );
  const { rerender } = render(page(false));
  const opener = screen.getByText("Opener");
  const open = async () => {
    opener.focus();
    rerender(page(true));
    // Opening has to take the focus away first, or the check for its return would pass without
    // one.
    await waitFor(() => expect(document.activeElement).not.toBe(opener));
  };
  await open();
  rerender(page(false));
  await waitFor(() => expect(document.activeElement).toBe(opener));
  // In the second round the field gets the focus right after the closing, where the first round
  // left it to come back by itself.
  await open();
  rerender(page(false));
  const field = screen.getByRole("textbox");
  field.focus();
  // Gives a delayed return of the focus time to happen; checked at once, the field could still
  // have the focus and lose it later.
  await new Promise((resolve) => setTimeout(resolve, 10));
  expect(document.activeElement).toBe(field);
});
