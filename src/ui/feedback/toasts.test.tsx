// @vitest-environment jsdom
import { act, cleanup, configure, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { StrictMode, useState } from "react";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { Dialog, DialogContent, DialogTitle } from "../controls/dialog";
import { toast, useToast } from "./toast-store";
import { Toaster } from "./toaster";
import { useAction } from "./use-action";
import { useCopyWithRecovery } from "./use-copy-with-recovery";
import { RecoveryScopeProvider, useRecoveryToast } from "./use-recovery-toast";

// waitFor polls for up to ten seconds here, where the library's own default is one.
configure({ asyncUtilTimeout: 10_000 });

// jsdom has no scrollIntoView, so a call to it would throw. Setting it before each test also
// undoes the recording version that one test puts in its place.
beforeEach(() => {
  Element.prototype.scrollIntoView = () => {};
});
// Toasts are raised in a store outside React, so one left open would show up in the next test. It
// is closed while the page is still mounted, and cleanup follows.
afterEach(() => {
  act(() => close());
  cleanup();
});

/**
 * Each render of Page points this at the toast it shows; until then, or with no toast, closing
 * does nothing.
 */
let close = () => {};

function Page({ account = "alice", children }: { account?: string; children?: React.ReactNode }) {
  const shown = useToast();
  close = () => shown?.onOpenChange(false);
  return (
    <StrictMode>
      <RecoveryScopeProvider value={account}>
        <Toaster />
        {children}
      </RecoveryScopeProvider>
    </StrictMode>
  );
}

function Save({ save }: { save: () => unknown }) {
  const { toast } = useRecoveryToast();
  return (
    <button
      type="button"
      onClick={() => toast({ title: "Could not save", recovery: { action: save, label: "Save again" } })}
    >
      Fail
    </button>
  );
}

/**
 * Save stands beside DialogContent, not in it: closing the dialog leaves it mounted, and with it
 * the right to retry from its toast.
 */
function Editor({ save }: { save: () => unknown }) {
  const [open, setOpen] = useState(true);
  return (
    <Dialog open={open} onOpenChange={setOpen}>
      <DialogContent aria-describedby={undefined}>
        <DialogTitle>Edit</DialogTitle>
        <button type="button" onClick={() => setOpen(false)}>
          Close editor
        </button>
      </DialogContent>
      <Save save={save} />
    </Dialog>
  );
}

function CopyText({ done }: { done: () => void }) {
  const copy = useCopyWithRecovery();
  return (
    <button type="button" onClick={() => copy("text", done)}>
      Copy
    </button>
  );
}

/**
 * No recovery is passed to useAction, so the button on a failure would read the default "Retry
 * now".
 */
function Post({ post }: { post: () => Promise<void> }) {
  const { run } = useAction(post);
  return (
    <button type="button" onClick={() => run("Could not post")}>
      Post
    </button>
  );
}

/**
 * The async act lets promises started by the click settle before the test goes on. getByText also
 * finds buttons that are hidden from the accessibility tree, which getByRole would skip.
 */
const press = (name: string) =>
  act(async () => void fireEvent.click(screen.getByText(name, { selector: "button" })));

it("shows one toast at a time and closes only the one it is told to", async () => {
  render(<Page />);
  const [first, second] = await act(
    async () => [toast({ title: "First" }), toast({ title: "Second" })] as const,
  );
  expect(screen.queryByText("First")).toBeNull();
  // The handle of the replaced toast is out of date by now, and must not close its successor.
  act(() => first.dismiss());
  expect(screen.getByText("Second")).toBeTruthy();
  act(() => second.update({ title: "Changed" }));
  expect(screen.getByText("Changed")).toBeTruthy();
  act(() => second.dismiss());
  await waitFor(() => expect(screen.queryByText("Changed")).toBeNull());
});

it("closes also when the mouse moves a little during the press", async () => {
  render(<Page />);
  await act(async () => void toast({ title: "Saved" }));
  const button = screen.getByRole("button", { name: "Close" });
  button.setPointerCapture = () => {};
  button.hasPointerCapture = () => false;
  fireEvent.pointerDown(button, { button: 0, clientX: 10 });
  // Three pixels, from 10 to 13, must still count as a press. fireEvent derives no click from down
  // and up, so the click is sent separately.
  fireEvent.pointerMove(button, { clientX: 13 });
  fireEvent.pointerUp(button, { clientX: 13 });
  fireEvent.click(button);
  await waitFor(() => expect(screen.queryByText("Saved")).toBeNull());
});

it("keeps a recovery toast until its retry works, and says why it did not", async () => {
  // The first retry fails with a message, the second with an empty one, which brings up the
  // general text, and the third returns undefined and so succeeds.
  const save = vi.fn().mockRejectedValueOnce(new Error("Still offline.")).mockRejectedValueOnce(new Error());
  render(
    <Page>
      <Save save={save} />
    </Page>,
  );
  await press("Fail");
  await press("Save again");
  expect(screen.getByRole("alert").textContent).toBe("Still offline.");
  await press("Save again");
  expect(screen.getByRole("alert").textContent).toBe("Retry failed. Please try again.");
  await press("Save again");
  expect(save).toHaveBeenCalledTimes(3);
  await waitFor(() => expect(screen.queryByText("Could not save")).toBeNull());
});

it("scrolls a dialog to its toast once the toast is there", async () => {
  const scrolledTo: (string | null)[] = [];
  // A plain function, since `this` must be the scrolled element. Its text is taken at the moment
  // of the call, so scrolling before the toast is drawn would record a text without the title.
  Element.prototype.scrollIntoView = function () {
    scrolledTo.push(this.textContent);
  };
  render(
    <Page>
      <Editor save={() => {}} />
    </Page>,
  );
  await press("Fail");
  expect(scrolledTo.at(-1)).toContain("Could not save");
});

it("retries nothing for another account or on another page", async () => {
  const save = vi.fn();
  const page = (account: string) => (
    <Page account={account}>
      <Save save={save} />
    </Page>
  );
  const { rerender } = render(page("alice"));
  await press("Fail");
  // Only the account changes, so Save stays mounted and its toast stays up; the retry then finds
  // "bob" where "alice" was the owner.
  rerender(page("bob"));
  await press("Save again");
  expect(screen.getByRole("alert").textContent).toContain("previous page or account");
  // With alice back the owner matches again, so the second refusal can only come from the changed
  // address.
  rerender(page("alice"));
  window.history.pushState(null, "", "/elsewhere");
  await press("Save again");
  expect(screen.getByRole("alert").textContent).toContain("previous page or account");
  expect(save).not.toHaveBeenCalled();

  // Without children Save unmounts, and the cleanup of its recovery hook dismisses the toast it
  // raised last.
  rerender(<Page />);
  await waitFor(() => expect(screen.queryByText("Could not save")).toBeNull());
});

it("offers no retry to whoever was chosen while the first account's signer was asked", async () => {
  let refuse = () => {};
  // The promise stays pending until `refuse` is called, which leaves time to change the account
  // between press and failure.
  const signed = new Promise<void>((_, reject) => {
    refuse = () => reject(new Error("User rejected"));
  });
  const page = (account: string) => (
    <Page account={account}>
      <Post post={() => signed} />
    </Page>
  );
  const { rerender } = render(page("alice"));
  await press("Post");
  rerender(page("bob"));
  // useAction noted "alice" as owner before it waited. The failure arrives under "bob", so the
  // toast is raised with its title but without a retry.
  await act(async () => refuse());
  expect(screen.getByText("Could not post")).toBeTruthy();
  expect(screen.queryByText("Retry now")).toBeNull();
});

it("stands inside the open dialog, and moves to the corner when that closes", async () => {
  const save = vi.fn();
  render(
    <Page>
      <Editor save={save} />
    </Page>,
  );
  await press("Fail");
  const dialog = screen.getByRole("dialog");
  expect(dialog.contains(screen.getByText("Could not save"))).toBe(true);
  // A press on the toast must not be taken for one outside the dialog, which would close it.
  fireEvent.pointerDown(screen.getByText("Could not save"));
  expect(dialog.isConnected).toBe(true);
  await press("Close editor");
  expect(screen.queryByRole("dialog")).toBeNull();
  // The toast outlives the dialog it was raised in, and its retry still reaches Save.
  await press("Save again");
  expect(save).toHaveBeenCalledOnce();
});

it("offers to copy again when the clipboard refuses", async () => {
  // Refuses once, then accepts every later call.
  const writeText = vi.fn().mockRejectedValueOnce(new Error("denied")).mockResolvedValue(undefined);
  vi.stubGlobal("navigator", { clipboard: { writeText } });
  const done = vi.fn();
  render(
    <Page>
      <CopyText done={done} />
    </Page>,
  );
  await press("Copy");
  expect(screen.getByText("Could not copy to clipboard")).toBeTruthy();
  // `onDone` runs only after the write has succeeded, so a refusal must not report a copy.
  expect(done).not.toHaveBeenCalled();
  await press("Retry now");
  expect(writeText.mock.calls).toEqual([["text"], ["text"]]);
  expect(done).toHaveBeenCalledOnce();
  vi.unstubAllGlobals();
});
