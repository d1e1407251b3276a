/*
 * Follows which relays are asked for somebody's events while their relay list goes from missing to
 * known.
 */
import { expect, it } from "vitest";
import { extraRelaysSetting } from "@/device/settings";
import { person } from "../../../world/people";
import { eventStore } from "../event-store";
import { watchOutboxesToAsk } from "./outboxes-to-ask";

it("looks on the fallback relays for what somebody publishes who has no relay list, and on their own once they have", () => {
  const ada = person("ada");
  const asked: (readonly string[])[] = [];
  const watching = watchOutboxesToAsk(ada.pubkey).subscribe((relays) => asked.push(relays));
  eventStore.add(ada.sign({ kind: 10002, tags: [["r", "wss://ada.example/"]] }));
  watching.unsubscribe();
  // Both values arrive synchronously, before the unsubscribing. The address loses its trailing
  // slash when the list is read.
  expect(asked).toEqual([extraRelaysSetting.value, ["wss://ada.example"]]);
});
