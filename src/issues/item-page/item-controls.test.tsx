/*
 * Drives the title, status, label and cover note controls through the rendered page and checks
 * which events they would publish. The action runner is replaced: the real actions run, but
 * signing yields sample events and publishing fills the published list or throws for refusedKind.
 * Those two variables are shared by the tests and reset before each one. The components are
 * wrapped in Page, which brings the signed-in account, a router and the toasts that carry messages
 * and retry buttons.
 */
import { repoCoordinate } from "@/events/coordinates";
// @vitest-environment jsdom
import "fake-indexeddb/auto";
import { act, cleanup, configure, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { PrivateKeyAccount } from "applesauce-accounts/accounts";
import { AccountsProvider } from "applesauce-react/providers";
import type { NostrEvent } from "nostr-tools/pure";
import type { ReactNode } from "react";
import { MemoryRouter } from "react-router";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { coverNoteDraftScope } from "@/conversation/drafts/draft-scopes";
import { draftKey, EMPTY_DRAFT, writeDraft } from "@/conversation/drafts/draft-store";
import { sampleEvent } from "@/events/sample-event";
import type { ItemStatus } from "@/events/threads/current-item-state";
import { accounts } from "@/identity/accounts/accounts";
import { actionRunner } from "@/identity/accounts/action-runner";
import { AuthModalProvider } from "@/identity/sign-in/auth-modal-context";
import { useToast } from "@/ui/feedback/toast-store";
import { Toaster } from "@/ui/feedback/toaster";
import { ItemCoverNote } from "./item-cover-note";
import type { LabelOrigin } from "./item-facts";
import { LabelEditor } from "./label-editor";
import { ItemStatusDropdown } from "./status-dropdown";
import { IssueTitleEditor } from "./title-editor";

// Replaces the default of one second for findBy queries and waitFor, which a slow machine can
// exceed.
configure({ asyncUtilTimeout: 10_000 });

/**
 * The active account for the whole file. Events with its pubkey are the visitor's own, which
 * decides what may be taken back.
 */
const visitor = PrivateKeyAccount.generateNew();
accounts.addAccount(visitor);
accounts.setActive(visitor);

/**
 * In the order of publishing. It is emptied in place, since the mock and the helpers all refer to
 * this one array.
 */
const published: NostrEvent[] = [];
/**
 * Publishing an event of this kind fails; undefined lets everything through.
 */
let refusedKind: number | undefined;

/**
 * Page puts the real function here on each render, because only a component can read the toast
 * through the hook.
 */
let closeToast = () => {};
beforeEach(() => {
  published.length = 0;
  refusedKind = undefined;
  // jsdom has no scrollIntoView, so a component that calls it would throw.
  Element.prototype.scrollIntoView = () => {};
  // An action is called with its arguments and gives back a function that takes the context. Only
  // that context is fake, so the events are put together by the code that the app uses.
  vi.spyOn(actionRunner, "run").mockImplementation((action, ...args) =>
    action(...args)({
      self: visitor.pubkey,
      sign: async (template) => sampleEvent({ ...template, pubkey: visitor.pubkey }),
      publish: async (event) => {
        // Thrown before the push, so a refused event never shows up in published.
        if (event.kind === refusedKind) throw new Error("The relay is away.");
        published.push(event);
      },
    }),
  );
});
afterEach(() => {
  // Has to come before cleanup, while Page is still mounted; a toast left open could be found by
  // the next test.
  act(() => closeToast());
  cleanup();
});

function Page({ children }: { children: ReactNode }) {
  const shown = useToast();
  closeToast = () => shown?.onOpenChange(false);
  return (
    <AccountsProvider manager={accounts}>
      <MemoryRouter>
        <Toaster />
        <AuthModalProvider>{children}</AuthModalProvider>
      </MemoryRouter>
    </AccountsProvider>
  );
}
const repoCoords = [repoCoordinate(visitor.pubkey, "garden")];
/**
 * The async act waits for updates that follow from the click in resolved promises, so the next
 * line sees their result. "void" drops the boolean that fireEvent returns.
 */
const press = (name: string) => act(async () => void fireEvent.click(screen.getByRole("button", { name })));
/**
 * Sets the whole value in one change; it replaces what the field said and doesn't add to it.
 */
const type = (name: string, value: string) =>
  act(async () => void fireEvent.change(screen.getByRole("textbox", { name }), { target: { value } }));
/**
 * One row for each event: its kind, then the values of the tags of that name. For "l", a label
 * event with two labels gives [1985, "garden", "gate"], and a deletion without such a tag gives
 * just [5].
 */
const saidWith = (name: string) =>
  published.map(({ kind, tags }) => [kind, ...tags.filter((tag) => tag[0] === name).map((tag) => tag[1])]);

it("publishes a title only when it says something new, and tries again with what the field says then", async () => {
  const item = { id: "1".repeat(64), pubkey: visitor.pubkey, currentSubject: "Gate squeaks" };
  const editor = (currentSubject: string) => (
    <IssueTitleEditor item={{ ...item, currentSubject }} canEdit repoCoords={repoCoords} />
  );
  const { rerender } = render(editor("Gate squeaks"), { wrapper: Page });
  await press("Edit issue title");
  // Without the spaces around it this is the present title, so saving closes the field, publishes
  // nothing and gives the focus back to the edit button.
  await type("Title", "  Gate squeaks ");
  await press("Save title");
  expect(screen.getByRole("heading").textContent).toBe("Gate squeaks");
  expect(document.activeElement).toBe(screen.getByRole("button", { name: "Edit issue title" }));
  expect(published).toEqual([]);

  await press("Edit issue title");
  await type("Title", "Gate si");
  // Key code 229 marks a key that the input method is still handling. If this Enter counted, the
  // half-written "Gate si" would be published.
  await act(async () => void fireEvent.keyDown(screen.getByRole("textbox"), { key: "Enter", keyCode: 229 }));
  expect(published).toEqual([]); // Safari ended a composed word
  refusedKind = 1985;
  await type("Title", "Gate sings");
  await press("Save title");
  expect(await screen.findByText("The relay is away.")).toBeTruthy();
  // The title changes while the failed attempt is still open. The field must stay and say so, not
  // take over the new title.
  rerender(editor("Door squeaks"));
  expect(screen.getByText(/^Changed meanwhile to “Door squeaks”/)).toBeTruthy();
  refusedKind = undefined;
  // The retry is offered by the toast of the failed attempt for "Gate sings", yet it must send
  // what the field says when it is pressed.
  await type("Title", "Gate hums");
  await press("Retry now");
  await waitFor(() => expect(saidWith("l")).toEqual([[1985, "Gate hums"]]));
  expect(screen.queryByRole("textbox")).toBeNull();
});

// The choices are the options without the present status. A deleted item gets its label but no
// button at all.
it.each<[ItemStatus, "issue" | "pr", string, string[]]>([
  ["open", "issue", "Open", ["Resolved", "Closed"]],
  ["resolved", "pr", "Merged", ["Open", "Closed"]],
  ["deleted", "issue", "Deleted", []],
])("offers what isn't so yet: %s, %s", async (status, variant, label, choices) => {
  const item = { event: sampleEvent({ kind: 1621, pubkey: visitor.pubkey }), status };
  const options = [
    { value: "open", label: "Open" },
    { value: "resolved", label: variant === "pr" ? "Merged" : "Resolved" },
    { value: "closed", label: "Closed" },
  ] as const;
  const control = (status: ItemStatus) => (
    <ItemStatusDropdown
      {...{ item: { ...item, status }, variant, options, repoCoords }}
      reading="read"
      canEdit
    />
  );
  const { rerender } = render(control(status), { wrapper: Page });
  expect(screen.getByText(label)).toBeTruthy();
  // The row of the deleted item ends here, as there is no menu to open.
  if (choices.length === 0) return expect(screen.queryByRole("button")).toBeNull();
  fireEvent.keyDown(screen.getByRole("button"), { key: "Enter" });
  expect((await screen.findAllByRole("menuitem")).map((choice) => choice.textContent)).toEqual(choices);
  fireEvent.click(screen.getByRole("menuitem", { name: "Closed" }));
  expect(await screen.findByText('Status changed to "closed".')).toBeTruthy();
  // 1632 is the kind that closes an item; one choice must lead to exactly one event.
  expect(published.map(({ kind }) => kind)).toEqual([1632]);

  // The first rerender brings the status just chosen, the second takes it away again. The menu was
  // closed by the choice and mustn't come back with the old status.
  rerender(control("closed"));
  rerender(control(status)); // somebody else takes it back
  expect(screen.queryByRole("menu")).toBeNull();
});

it("adds labels as they are written everywhere, each once, and takes back only the visitor's own", async () => {
  const given = (by: string, ...eventLabels: string[]): LabelOrigin => ({
    event: sampleEvent({ kind: 1985, pubkey: by }),
    eventLabels,
  });
  // One event gave three labels, of which the item below still lists only "bug". A deletion hits
  // the event as a whole, which is what makes removing one label hard.
  const own = given(visitor.pubkey, "bug", "garden", "gate");
  const labelOrigins = new Map([
    ["bug", own],
    ["help", given("b".repeat(64), "help")],
  ]);
  const item = { id: "3".repeat(64), pubkey: visitor.pubkey, labels: ["bug", "help", "good-first-issue"] };
  render(<LabelEditor {...{ item, repoCoords, labelOrigins }} canEdit />, { wrapper: Page });
  // Only "bug" has an origin signed by the visitor: "help" comes from another key, and
  // "good-first-issue" has no entry in the map.
  expect(screen.getAllByRole("button", { name: /^Remove/ })).toHaveLength(1);

  await press("Add label");
  const field = () => screen.getByRole("textbox", { name: "New label" });
  // The first text has nothing in it that a label can keep, the second turns into
  // "good-first-issue", which is there already, and only the third becomes a new label,
  // "wood-work". So three times Enter gives one event.
  for (const text of [" ?! ", "Good First  Issue!", "Wood work"]) {
    await type("New label", text);
    await act(async () => void fireEvent.keyDown(field(), { key: "Enter" }));
    if (text.startsWith("Good"))
      expect(screen.getByText('"good-first-issue" is already applied.')).toBeTruthy();
  }
  await waitFor(() => expect(saidWith("l")).toEqual([[1985, "wood-work"]]));
  expect(document.activeElement).toBe(field());

  // Three labels came in one event: the other two are given again, and that can be made up for.
  published.length = 0;
  // Lets the deletion (kind 5) through and refuses the event that gives the remaining labels
  // again, which leaves the removal half done.
  refusedKind = 1985;
  await press("Remove label bug");
  await press("Remove only “bug”");
  expect(await screen.findByText("Label removed, but remaining labels were not restored")).toBeTruthy();
  refusedKind = undefined;
  await press("Retry remaining labels");
  // Two in all: the deletion from the first attempt and the labels from the retry. A third would
  // mean that the retry had deleted again.
  await waitFor(() => expect(published).toHaveLength(2));
  expect(published.map(({ kind }) => kind)).toEqual([5, 1985]);
  expect(saidWith("e")[0]).toEqual([5, own.event.id]);
  // "bug" is missing from the new event, or it would be back on the item.
  expect(saidWith("l")[1]).toEqual([1985, "garden", "gate"]);
});

it("keeps an unfinished cover note, and says when saving it replaces another", async () => {
  const event = sampleEvent({ kind: 1621, pubkey: visitor.pubkey });
  const note = (content: string) => sampleEvent({ kind: 1624, pubkey: visitor.pubkey, content });
  const page = (...coverNotes: NostrEvent[]) => (
    <ItemCoverNote item={{ event, coverNotes }} canEdit repoCoords={repoCoords} priorityPubkeys={[]} />
  );
  const { rerender, unmount } = render(page(), { wrapper: Page });
  const key = draftKey(visitor.pubkey, coverNoteDraftScope(event.id));
  // A storage event is what a browser sends to the other tabs when one of them writes, so this
  // stands for the same visitor typing elsewhere.
  const writeElsewhere = (text: string) =>
    act(() => {
      localStorage.setItem(key, JSON.stringify({ body: text }));
      window.dispatchEvent(new StorageEvent("storage", { key, storageArea: localStorage }));
    });
  writeElsewhere("Hel");
  // Emptied again, the draft counts as none. The button to add a note has to be there for the next
  // line to find.
  writeElsewhere("");
  await press("Add cover note");
  await type("Cover note", "Help is welc");
  // The editor was opened without a note and without a draft, so it knows that it set out from an
  // empty one and can say that the note was changed meanwhile.
  rerender(page(note("Nobody answers here")));
  expect(screen.getByText(/^The note was changed meanwhile/)).toBeTruthy();
  unmount();

  // Mounted anew, the editor opens by itself because of the stored draft. It can't know which note
  // that draft set out from, hence the other wording.
  render(page(note("Nobody answers here")), { wrapper: Page });
  expect(screen.getByText(/^You began this earlier/)).toBeTruthy();
  refusedKind = 1624;
  await type("Cover note", "Help is welcome");
  await press("Save cover note");
  await screen.findByText("The relay is away.");
  refusedKind = undefined;
  // Typed between failure and retry: only this text may be published, and only once.
  await type("Cover note", "Help is very welcome");
  await press("Retry now");
  await waitFor(() => expect(published.map(({ content }) => content)).toEqual(["Help is very welcome"]));
  expect(screen.queryByRole("textbox")).toBeNull();
});

it("what is saved at last, or was begun earlier, doesn't take the focus from whoever writes a comment by then", async () => {
  const event = sampleEvent({ kind: 1621, pubkey: visitor.pubkey });
  const item = { ...event, currentSubject: "Gate squeaks", labels: [], coverNotes: [], event };
  // The same page with and without the right to edit. The editors can only appear once canEdit
  // turns true, and by then the visitor is already in the comment field.
  const page = (canEdit: boolean) => (
    <>
      <IssueTitleEditor {...{ item, repoCoords, canEdit }} />
      <LabelEditor {...{ item, repoCoords, canEdit }} labelOrigins={new Map()} />
      <ItemCoverNote {...{ item, repoCoords, canEdit }} priorityPubkeys={[]} />
      <textarea aria-label="Comment" />
    </>
  );
  // Stored before the first render, so that the cover note editor opens without anybody asking for
  // it.
  writeDraft(draftKey(visitor.pubkey, coverNoteDraftScope(event.id)), {
    ...EMPTY_DRAFT,
    body: "Help is welc",
  });
  const { rerender } = render(page(false), { wrapper: Page });
  const comment = screen.getByRole("textbox", { name: "Comment" });
  comment.focus();
  rerender(page(true));
  expect(screen.getByRole("textbox", { name: "Cover note" })).toBeTruthy();
  expect(document.activeElement).toBe(comment);

  let sign = () => {};
  // Keeps an action pending until sign is called, so the test decides when it finishes. Each run
  // overwrites sign, which therefore belongs to the latest one.
  vi.mocked(actionRunner.run).mockImplementation(() => new Promise((resolve) => (sign = resolve)));
  await press("Edit issue title");
  await type("Title", "Gate sings");
  await press("Add label");
  await type("New label", "garden");
  for (const button of ["Save title", "Add label", "Save cover note"]) {
    // at(-1) picks the last button of that name, as more than one can be on the page.
    await act(
      async () => void fireEvent.click(screen.getAllByRole("button", { name: button }).at(-1) as Element),
    );
    // The focus moves after the click but before the action finishes. A control that closes then
    // would normally hand the focus to its own button, and here it must leave it alone.
    comment.focus();
    await act(async () => sign());
    expect(document.activeElement).toBe(comment);
  }
});
