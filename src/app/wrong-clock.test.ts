/*
 * Feeds the clock check a server date through a stubbed fetch; a date ahead of the device means a
 * slow clock, one behind it a fast one.
 */
import { expect, it, vi } from "vitest";
import { toast } from "@/ui/feedback/toast-store";
import { warnOfWrongClock } from "./wrong-clock";

vi.mock("@/ui/feedback/toast-store");

it.each([
  ["two hours slow", 120, ["This device's clock is about 2 hours slow"]],
  ["a day fast", -1440, ["This device's clock is 1 day fast"]],
  ["right, give or take some minutes", 10, []],
  ["compared with a server that tells no time", undefined, []],
])("tells people whose clock is %s", async (_, minutesAhead, titles) => {
  // The mock is shared by the cases, so toasts of an earlier case would be counted here.
  vi.mocked(toast).mockClear();
  const date = minutesAhead && new Date(Date.now() + minutesAhead * 60_000).toUTCString();
  vi.stubGlobal("fetch", async () => new Response(null, date ? { headers: { date } } : {}));
  await warnOfWrongClock();
  expect(vi.mocked(toast).mock.calls.map(([{ title }]) => title)).toEqual(titles);
});
