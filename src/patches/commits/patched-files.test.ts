/*
 * Checks that an encoding counts in the head of a mail, of a part or of a further mail, but not in
 * a message.
 */
import { expect, test } from "vitest";
import { PATCH_KIND } from "@/events/event-kinds";
import { sampleEvent } from "@/events/sample-event";
import { isEncodedMail } from "./patched-files";

const encoding = "Content-Transfer-Encoding: base64";

// Empty strings become the empty lines that end a head. In the last case "---" begins a new head,
// but only after the encoding line.
test.each([
  ["in its head", ["Subject: [PATCH] x", encoding, "", "Why"], true],
  ["after a header that runs on", ["Subject: [PATCH] x", " ", encoding, "", "Why"], true],
  [
    "in the head of a part",
    ["Subject: [PATCH] x", "", "--part", "Content-Type: text/plain", encoding, ""],
    true,
  ],
  ["in the head of a second mail", ["Subject: [PATCH] x", "", "Why", "From 1234", encoding, ""], true],
  [
    "in a message that speaks of it",
    ["Subject: [PATCH] x", "", "Read mails with", encoding, "---", " x | 1 +"],
    false,
  ],
])("a mail that names an encoding %s", (_, lines, expected) => {
  expect(isEncodedMail({ event: sampleEvent({ kind: PATCH_KIND, content: lines.join("\n") }) })).toBe(
    expected,
  );
});
