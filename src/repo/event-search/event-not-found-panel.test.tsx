// @vitest-environment jsdom
import { cleanup, configure, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { MemoryRouter } from "react-router";
import { afterEach, expect, it, vi } from "vitest";
import type { OneRelayProgress } from "@/nostr/subscriptions/relay-progress";
import { EventNotFoundPanel } from "./event-not-found-panel";
import type { EventSearch } from "./event-search-state";

// Gives `waitFor` up to ten seconds instead of one, so that a slow machine doesn't fail the retry
// test.
configure({ asyncUtilTimeout: 10_000 });

// A panel left over from the case before would make `getByRole` find two headings and throw.
afterEach(cleanup);

const told: OneRelayProgress = { state: "told", told: "all", isAwaited: false };
const silent: OneRelayProgress = { state: "silent", told: "nothing", isAwaited: false };
/**
 * A refusal for "auth" counts as final, which is why the panel then says "Issue not found" and not
 * "No relay answered".
 */
const refusing: OneRelayProgress = { ...silent, state: "refused", refusal: "auth" };
const asking: OneRelayProgress = { state: "asking", told: "nothing", isAwaited: true };

function show(state: Partial<EventSearch>, relays: OneRelayProgress[], searchMoreActive = false) {
  const retry = vi.fn();
  const onSearchMore = vi.fn();
  const asked = new Map(relays.map((progress, i) => [`wss://${i}.example`, progress]));
  const search: EventSearch = {
    groups: [{ label: "git index", relays: asked }],
    reading: "read",
    settled: true,
    found: false,
    deleted: false,
    vanished: false,
    retry,
    ...state,
  };
  const panel = { search, itemLabel: "Issue", searchMoreActive, onSearchMore };
  render(<EventNotFoundPanel {...panel} />, { wrapper: MemoryRouter });
  return { retry };
}

// Heading, overrides, relays, whether more relays are being asked already, and the retry buttons
// expected. With `[told, silent]` one of two relays is missing, with `[silent, silent]` two of
// two, hence the different headings.
it.each([
  ["Searching git index…", { reading: "loading" }, [told, asking], false, []],
  ["Searching relays…", { reading: "loading" }, [told], false, []],
  ["Issue not found on repository relays", {}, [told], false, ["Retry now"]],
  ["Issue not found on any searched relays", {}, [told], true, ["Retry now"]],
  ["Issue not found on the relays that answered", { reading: "partly" }, [told, silent], true, ["Retry now"]],
  ["No relay answered", { reading: "unread" }, [silent, silent], false, ["Retry now"]],
  ["Issue not found", { reading: "unread" }, [refusing], true, ["Retry now"]],
  ["Issue was deleted", { deleted: true }, [told], false, []],
  ["Author has vanished", { vanished: true }, [told], false, []],
] as const)(
  "says “%s”, and offers what can still be done",
  (heading, state, relays, searchMoreActive, retries) => {
    show(state, [...relays], searchMoreActive);
    expect(screen.getByRole("heading", { level: 1 }).textContent).toBe(heading);
    // The whole list is compared, so an unexpected button fails too. No `eventId` is passed, which
    // keeps the copy button out of it.
    const buttons = screen.getAllByRole("button", { hidden: true }).map((button) => button.textContent);
    expect(buttons).toEqual([...(searchMoreActive ? [] : ["Try more relays"]), ...retries]);
    // Here every relay has told but the reading is still loading, so only deletion requests can be
    // outstanding. In the first case a relay is still asking, and the line must stay away.
    const isChecking = heading === "Searching relays…";
    expect(screen.queryByText("Checking for deletion requests…") !== null).toBe(isChecking);
    expect(screen.queryByText("No deletion request found either.") !== null).toBe(
      heading.includes("not found on") && !("reading" in state),
    );
  },
);

it("searches again when asked to", async () => {
  const { retry } = show({}, [told]);
  fireEvent.click(screen.getByRole("button", { name: "Retry now" }));
  await waitFor(() => expect(retry).toHaveBeenCalledOnce());
});
