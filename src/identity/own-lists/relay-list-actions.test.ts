/*
 * Runs the outbox actions of the relay list one after another and checks two things: the relay
 * groups that each new version is published to, and the relays handed on as those in use before.
 * Each call builds on the event that the call before it published, so the three form one chain and
 * can't change places.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { expect, test, vi } from "vitest";
import { extraRelaysSetting } from "@/device/settings";
import { bringAlong } from "@/nostr/moving/bring-along";
import { fixedRelayGroupId } from "@/nostr/outbox/relay-group-id";
import { person } from "../../../world/people";
import { addOutboxRelaysAction, removeOutboxRelaysAction } from "./relay-list-actions";

// Mocked so that its calls are recorded and nothing is moved.
vi.mock("@/nostr/moving/bring-along");

const ada = person("ada");

test("a changed relay list must reach the relays it names, and is offered to those it named before", async () => {
  const published: { event: NostrEvent; groups: readonly string[] | undefined }[] = [];
  const context = {
    self: ada.pubkey,
    sign: async (template: { kind: number }) => ada.sign(template),
    publish: async (event: NostrEvent, groups?: readonly string[]) => void published.push({ event, groups }),
  };
  await addOutboxRelaysAction(undefined, "wss://old.example")(context);
  await addOutboxRelaysAction(published[0]?.event, "wss://new.example")(context);
  await removeOutboxRelaysAction(published[1]?.event, ["wss://old.example", "wss://new.example"])(context);
  const [old, both] = [["old"], ["old", "new"]].map((names) =>
    fixedRelayGroupId(names.map((name) => `wss://${name}.example`)),
  );
  const always = [`outbox:${ada.pubkey}`, "fallback-relays"];
  // The first call has no earlier list and so no best-effort group; the third leaves no outbox, so
  // no group for new relays stands there.
  expect(published.map(({ groups }) => groups)).toEqual([
    [...always, old, "index-relays"],
    [...always, `best-effort:${old}`, both, "index-relays"],
    [...always, `best-effort:${both}`, "index-relays"],
  ]);
  // Whoever takes the old ones off the list before adding new ones is on the fallback relays in between.
  const [fallback, one, two] = [extraRelaysSetting.value, "wss://old.example", "wss://new.example"];
  // Only write relays are added here, so the reading side stays on the fallback relays throughout.
  // In the first call both sides do, hence the fallback relays twice.
  expect(vi.mocked(bringAlong).mock.calls.map(([, , relaysBefore]) => relaysBefore)).toEqual([
    [...fallback, ...fallback],
    [...fallback, one],
    [...fallback, one, two],
  ]);
});
