// @vitest-environment jsdom
import "fake-indexeddb/auto";
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { PrivateKeyAccount } from "applesauce-accounts/accounts";
import { AccountsProvider } from "applesauce-react/providers";
import { MemoryRouter } from "react-router";
import { afterEach, expect, it, vi } from "vitest";
import { accounts } from "@/identity/accounts/accounts";
import { actionRunner } from "@/identity/accounts/action-runner";
import { eventStore } from "@/nostr/event-store";
import { person } from "../../../world/people";
import { ReactionsBar } from "./reactions-bar";

/**
 * The reader is the one signed in, the author wrote the comment, and the neighbour is a third
 * person.
 */
const [reader, author, neighbour] = [person("ada"), person("ben"), person("elif")];
const account = PrivateKeyAccount.fromKey(reader.secretKey);
accounts.addAccount(account);
accounts.setActive(account);

const comment = author.sign({ kind: 1111, content: "It squeaks." });
/**
 * Goes straight into the shared event store, which is not emptied between the tests: the second
 * one still sees the reactions of the first.
 */
const react = (who: typeof reader, content: string, created_at: number) =>
  eventStore.add(who.sign({ kind: 7, content, created_at, tags: [["e", comment.id]] }));
afterEach(cleanup);

/**
 * Returns the texts of the buttons in page order; a button that shows only an icon gives "".
 */
function show() {
  render(
    <AccountsProvider manager={accounts}>
      <MemoryRouter>
        <ReactionsBar event={comment} repoCoords={[]} />
      </MemoryRouter>
    </AccountsProvider>,
  );
  return screen.getAllByRole("button").map(({ textContent }) => textContent);
}
const press = (name: string) => act(async () => void fireEvent.click(screen.getByRole("button", { name })));

it("counts people, not reactions, and offers nobody to say the same twice", async () => {
  react(neighbour, "+", 10);
  react(neighbour, "", 11);
  react(reader, "👍", 12);
  react(neighbour, "🚀", 13);
  react(neighbour, "\u2764", 14);
  react(author, "\u2764\ufe0f", 15);
  const run = vi.spyOn(actionRunner, "run").mockResolvedValue();
  // "+", an empty text and "👍" are one group, and the neighbour's two likes count once, which
  // makes 2. The heart with and without its invisible sign is one group too. The last, empty text
  // is the button that opens the picker.
  expect(show()).toEqual(["👍2", "🚀1", "\u2764\ufe0f2", ""]);

  const focused = () => document.activeElement?.getAttribute("aria-label");
  await press("Add reaction");
  expect(focused()).toBe("Close reaction picker");
  // The reader has already said this, so the toggle offers its removal and the quick reactions
  // leave it out.
  expect(screen.queryByRole("button", { name: "React with 👍" })).toBeNull();
  await press("React with 🚀");
  expect(focused()).toBe("Add reaction");
  // The first argument is the action itself; what follows is the event, the reaction and the
  // coordinates.
  expect(run.mock.lastCall?.slice(1)).toEqual([comment, "🚀", []]);

  await press("Add reaction");
  act(() => void fireEvent.keyDown(document.activeElement ?? document.body, { key: "Escape" }));
  expect(focused()).toBe("Add reaction");

  await press("Add reaction");
  await press("Remove 👍 reaction");
  expect(screen.getByRole("alertdialog").textContent).toContain("Remove reaction?");
  // Still only the rocket: pressing the toggle asks, and nothing is sent before the dialog is
  // confirmed.
  expect(run).toHaveBeenCalledTimes(1);
  await press("Send deletion request");
  const [removed] = run.mock.lastCall?.slice(1) ?? [];
  expect(removed).toMatchObject([{ pubkey: reader.pubkey, content: "👍" }]);
});

it("one person's flood of reactions hides neither what others share nor what the reader said", () => {
  // Each text differs and so makes a group of its own, with one person in it.
  for (let i = 0; i < 300; i++) react(neighbour, `Buy coins ${i}`, 20 + i);
  react(reader, "🫂", 400);
  react(neighbour, "👀", 401);
  react(author, "👀", 402);
  const shown = show();
  // Twenty groups and the button that adds a reaction. The 300 texts, the three groups of the
  // first test and the two new ones make 305, which leaves 285 hidden.
  expect(shown).toHaveLength(21);
  expect(shown).toEqual(expect.arrayContaining(["👍2", "🫂1", "👀2"]));
  expect(screen.queryByText("285 other reactions")).not.toBeNull();
});
