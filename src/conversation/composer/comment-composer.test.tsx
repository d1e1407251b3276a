// @vitest-environment jsdom
import "fake-indexeddb/auto";
import { act, cleanup, configure, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { PrivateKeyAccount } from "applesauce-accounts/accounts";
import { AccountsProvider } from "applesauce-react/providers";
import type { NostrEvent } from "nostr-tools/pure";
import { MemoryRouter } from "react-router";
import { afterEach, expect, it, vi } from "vitest";
import { repoCoordinate } from "@/events/coordinates";
import { sampleEvent } from "@/events/sample-event";
import { accounts } from "@/identity/accounts/accounts";
import type { ActionRunner } from "@/identity/accounts/action-runner";
import { AuthModalProvider } from "@/identity/sign-in/auth-modal-context";
import { Toaster } from "@/ui/feedback/toaster";
import { CommentComposer } from "./comment-composer";

// Each attempt passes through several asynchronous steps before its toast shows, so the find and
// wait helpers get ten seconds.
configure({ asyncUtilTimeout: 10_000 });

/**
 * State shared by the test and the mocked runner: publishing an event of the kind in `refused`
 * throws, and any other event lands in `published` in order. It is hoisted because `vi.mock` is
 * moved above the imports, and its factory uses this object.
 */
const relays = vi.hoisted(() => ({ refused: 0, published: [] as NostrEvent[] }));
vi.mock("@/identity/accounts/action-runner", () => ({
  runnerOf: (account: PrivateKeyAccount<unknown>): ActionRunner => ({
    run: (action, ...args) =>
      action(...args)({
        self: account.pubkey,
        sign: async (template) => sampleEvent({ ...template, pubkey: account.pubkey }),
        publish: async (event) => {
          if (event.kind === relays.refused) throw new Error("The relay is away.");
          relays.published.push(event);
        },
      }),
  }),
}));

const ben = PrivateKeyAccount.generateNew();
accounts.addAccount(ben);
accounts.setActive(ben);
afterEach(cleanup);

/**
 * The async `act` lets the promises and state updates set off by the click settle before the test
 * goes on.
 */
const press = (name: string) => act(async () => void fireEvent.click(screen.getByRole("button", { name })));
const write = (value: string) =>
  act(async () => void fireEvent.change(screen.getByRole("textbox"), { target: { value } }));
const sent = () => relays.published.map(({ kind, content }) => [kind, content]);

// Three retries follow one refused "Comment and close". The first finds a blank field, the second
// posts the new text but fails at the status, and the third sends the status alone.
it("who tries again sends what the field says by then, once, and what failed after it alone", async () => {
  Element.prototype.scrollIntoView = () => {};
  render(
    <AccountsProvider manager={accounts}>
      <MemoryRouter>
        <Toaster />
        <AuthModalProvider>
          <CommentComposer
            rootEvent={sampleEvent({ kind: 1621 })}
            repoCoords={[repoCoordinate(ben.pubkey, "garden")]}
            statusActions="issue"
          />
        </AuthModalProvider>
      </MemoryRouter>
    </AccountsProvider>,
  );
  relays.refused = 1111;
  await write("The door's code is 4711");
  // The menu is opened by keyboard, so no pointer events have to be imitated in jsdom.
  fireEvent.keyDown(screen.getByRole("button", { name: "More comment actions" }), { key: "Enter" });
  await act(async () => void fireEvent.click(await screen.findByText("Comment and close")));
  await screen.findByText("The relay is away.");
  // From here the comment (1111) would get through and the status (1632) would not.
  relays.refused = 1632;
  await write(" ");
  await press("Retry now");
  expect(await screen.findByText("There is nothing to send any more.")).toBeTruthy();

  // The retry must send this text, not the one written when the button was first pressed.
  await write("I'll tell you the door's code");
  await press("Retry now");
  await screen.findByText("Comment posted, but status unchanged");
  expect(screen.getByRole<HTMLTextAreaElement>("textbox").value).toBe("");
  // No event sent here has kind 0, so nothing is refused any more.
  relays.refused = 0;
  await press("Retry now");
  await screen.findByText("Comment posted and closed");
  // Comparing the whole list also proves that the comment wasn't posted a second time by the last
  // retry.
  await waitFor(() =>
    expect(sent()).toEqual([
      [1111, "I'll tell you the door's code"],
      [1632, ""],
    ]),
  );
  const [comment, closing] = relays.published;
  expect(closing?.created_at).toBeGreaterThan(comment?.created_at ?? 0); // or it would stand above
});
