import { expect, it } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import { findThreadResolution } from "./thread-resolution";

const by = (pubkey: string) => sampleEvent({ kind: 1111, pubkey });
const [stranger, maintainer, another] = [by("stranger"), by("maintainer"), by("another")];
const members = new Set(["maintainer", "another"]);

it.each([
  ["nobody resolved it", [], members, undefined],
  ["a stranger only proposes to", [stranger], members, { event: stranger, authorised: false }],
  [
    "a maintainer closes it after a stranger",
    [stranger, maintainer, another],
    members,
    { event: maintainer, authorised: true },
  ],
  [
    "anybody does where nobody is known to count",
    [stranger, maintainer],
    new Set<string>(),
    { event: stranger, authorised: true },
  ],
  ["or where nobody asks", [stranger], undefined, { event: stranger, authorised: true }],
])("%s", (_, resolutions, authorised, expected) => {
  expect(findThreadResolution(resolutions, authorised)).toEqual(expected);
});
