// @vitest-environment jsdom
import { cleanup, configure, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { MemoryRouter } from "react-router";
import { afterEach, expect, it, vi } from "vitest";
import { EventNotFoundPanel, groupRelayStatusesByGroup } from "./event-not-found-panel";
import { EVENT_FINDER_INITIAL_STATE, type EventSearch } from "./event-search-state";

configure({ asyncUtilTimeout: 10_000 });

afterEach(cleanup);

const relayStatuses: EventSearch["relayStatuses"] = new Map([
  ["wss://a.example", { status: "eose", group: "relay hints" }],
  ["wss://b.example", { status: "timeout", group: "git index" }],
  ["wss://c.example", { status: "error", group: "relay hints" }],
]);

function show(state: Partial<EventSearch>, searchMoreActive = false) {
  const retry = vi.fn();
  const onSearchMore = vi.fn();
  const search = { ...EVENT_FINDER_INITIAL_STATE, relayStatuses, retry, ...state };
  const panel = { search, itemLabel: "Issue", searchMoreActive, onSearchMore };
  render(<EventNotFoundPanel {...panel} />, { wrapper: MemoryRouter });
  return { retry };
}

it.each([
  ["Searching git index…", { activeGroup: "git index" }, false, []],
  ["Searching relays…", { settled: true }, false, []],
  ["Issue not found on repository relays", { concludedNotFound: true }, false, ["Retry now"]],
  ["Issue not found on any searched relays", { concludedNotFound: true }, true, ["Retry now"]],
  ["Issue was deleted", { concludedNotFound: true, deleted: true }, false, []],
  ["Author has vanished", { concludedNotFound: true, vanished: true }, false, []],
])("says “%s”, and offers what can still be done", (heading, state, searchMoreActive, retries) => {
  show(state, searchMoreActive);
  expect(screen.getByRole("heading", { level: 1 }).textContent).toBe(heading);
  const buttons = screen.getAllByRole("button", { hidden: true }).map((button) => button.textContent);
  expect(buttons).toEqual([...(searchMoreActive ? [] : ["Try more relays"]), ...retries]);
  expect(screen.queryByText("Checking for deletion requests…") !== null).toBe("settled" in state);
});

it("searches again when asked to, and lists relays under the label they were asked with", async () => {
  const { retry } = show({ concludedNotFound: true });
  fireEvent.click(screen.getByRole("button", { name: "Retry now" }));
  await waitFor(() => expect(retry).toHaveBeenCalledOnce());
  expect(groupRelayStatusesByGroup(relayStatuses).map(({ label, relays }) => [label, relays.length])).toEqual(
    [
      ["relay hints", 2],
      ["git index", 1],
    ],
  );
});
