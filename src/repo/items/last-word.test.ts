import "fake-indexeddb/auto";
import { expect, it } from "vitest";
import { unixNow } from "@/lib/newest-first";
import { startRelay } from "@/nostr/test-relays";
import { person } from "../../../world/people";
import { timeAfterLastWordOf } from "./last-word";

it("lets a role end after what the person did last by a clock that runs ahead, not by one that is wrong", async () => {
  const inSeconds = (seconds: number) => unixNow() + seconds;
  const close = (name: string, created_at: number) => person(name).sign({ kind: 1632, created_at });
  const merged = close("ben", inSeconds(200));
  const relay = await startRelay(merged, close("ben", inSeconds(9000)), close("ada", inSeconds(400)));
  expect(await timeAfterLastWordOf([person("ben").pubkey], [relay.url])).toBe(merged.created_at + 1);
});
