/*
 * Stubs fetch with a chosen Date header and checks which toast titles the clock warning raises, if
 * any.
 */
import { expect, it, vi } from "vitest";
import { toast } from "@/ui/feedback/toast-store";
import { warnOfSlowClock } from "./slow-clock";

vi.mock("@/ui/feedback/toast-store");

it.each([
  ["two hours slow", 120, ["This device's clock is about 2 hours slow"]],
  ["right, give or take some minutes", 10, []],
  ["compared with an answer that lay in a cache for a day", -1440, []],
  ["compared with a server that tells no time", undefined, []],
])("tells people whose clock is %s", async (_, minutesAhead, titles) => {
  vi.mocked(toast).mockClear();
  // An undefined offset stays undefined, so the response bears no date; 120 makes a date two hours
  // ahead of this device.
  const date = minutesAhead && new Date(Date.now() + minutesAhead * 60_000).toUTCString();
  vi.stubGlobal("fetch", async () => new Response(null, date ? { headers: { date } } : {}));
  await warnOfSlowClock();
  expect(vi.mocked(toast).mock.calls.map(([{ title }]) => title)).toEqual(titles);
});
