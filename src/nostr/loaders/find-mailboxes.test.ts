import { NEVER, of, startWith } from "rxjs";
import { expect, it, vi } from "vitest";
import { extraRelaysSetting } from "@/device/settings";
import { type Person, person } from "../../../world/people";
import { eventStore } from "../event-store";
import type { Reading } from "../subscriptions/relay-progress";
import { alsoWherePublished, watchOutboxes } from "./find-mailboxes";

it("looks on the fallback relays for what somebody publishes who has no relay list, and on their own once they have", async () => {
  const [ada, ben] = [person("ada"), person("ben")];
  const listOf = (who: Person) => who.sign({ kind: 10002, tags: [["r", `wss://${who.name}.example/`]] });
  eventStore.add(listOf(ben));
  const asked: (readonly string[])[] = [];
  const watching = watchOutboxes([ada.pubkey, ben.pubkey]).subscribe((relays) => asked.push(relays));
  await vi.waitFor(() => expect(asked).toEqual([[], [...extraRelaysSetting.value, "wss://ben.example"]]));
  eventStore.add(listOf(ada));
  watching.unsubscribe();
  expect(asked.at(-1)).toEqual(["wss://ada.example", "wss://ben.example"]);
});

it("waits for other relays than a repository's own, but not for those that are long gone", () => {
  vi.useFakeTimers();
  const told: Reading[] = [];
  const elsewhere$ = NEVER.pipe(startWith<Reading>("loading"));
  const watching = alsoWherePublished(of("read"), elsewhere$, []).subscribe((reading) => told.push(reading));
  expect(told).toEqual(["loading"]);
  vi.advanceTimersByTime(2_000);
  expect(told).toEqual(["loading", "read"]);
  watching.unsubscribe();
  vi.useRealTimers();
});
