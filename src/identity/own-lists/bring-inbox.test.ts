import "fake-indexeddb/auto";
import { expect, test } from "vitest";
import { extraRelaysSetting } from "@/device/settings";
import { startRelay } from "@/nostr/test-relays";
import { person } from "../../../world/people";
import { bringInbox } from "./bring-inbox";

test("what others sent to a relay that somebody leaves is brought to the new one, unless it is known there", async () => {
  const [ada, ben] = [person("ada"), person("ben")];
  const comment = (content: string, about = ada) =>
    ben.sign({
      kind: 1111,
      content,
      tags: [
        ["K", "1621"],
        ["P", about.pubkey],
      ],
    });
  const [wanted, known, foreign] = [comment("Wanted"), comment("Known"), comment("Foreign", ben)];
  const [left, joined] = [await startRelay(wanted, known, foreign), await startRelay(known)];
  extraRelaysSetting.next([]);
  await bringInbox(ada.pubkey, [left.url], [joined.url]);
  const sent = () => joined.relay.frames.filter(({ text }) => text.startsWith('["EVENT",{')).length;
  await expect.poll(() => joined.relay.stored.query([{ ids: [wanted.id] }]).length).toBe(1);
  expect(sent()).toBe(1);
});
