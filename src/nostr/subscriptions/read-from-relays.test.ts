import { EventStore } from "applesauce-core/event-store";
import { expect, it } from "vitest";
import { person } from "../../../world/people";
import { startPool, startRelay } from "../test-relays";
import { readFromRelays, retryUnread } from "./read-from-relays";
import type { Reading } from "./relay-progress";

const notes = [{ kinds: [1] }];

function follow(urls: string[]) {
  const store = new EventStore();
  const states: Reading[] = [];
  readFromRelays(startPool(), urls, notes, store).subscribe((state) => states.push(state));
  return { store, states };
}

it("tells nothing there from nobody who could tell", async () => {
  const [empty, refusing, silent] = [await startRelay(), await startRelay(), await startRelay()];
  refusing.relay.conduct.refuseRequest = () => "rate-limited: slow down";
  silent.relay.conduct.endOfStoredAfter = "never";
  expect(follow([]).states).toEqual(["unread"]);
  const refused = follow([refusing.url]);
  const unanswered = follow([silent.url]);
  const answered = follow([refusing.url, empty.url]);
  await expect.poll(() => answered.states).toEqual(["loading", "partly"]);
  await expect.poll(() => refused.states).toEqual(["loading", "unread"]);
  await expect.poll(() => unanswered.states, { timeout: 8000 }).toEqual(["loading", "unread"]);

  silent.relay.conduct.endOfStoredAfter = 0;
  silent.relay.publish(person("ada").sign({ kind: 1, content: "Here" }));
  retryUnread();
  await expect.poll(() => unanswered.states).toEqual(["loading", "unread", "loading", "read"]);
  expect(unanswered.store.getByFilters(notes)).toHaveLength(1);
  expect(answered.states).toEqual(["loading", "partly"]);
}, 15_000);
