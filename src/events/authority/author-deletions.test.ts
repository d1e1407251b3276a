import { expect, it } from "vitest";
import { isDeletedByAuthor } from "./author-deletions";
import { A, announcement, B, deletion } from "./test-announcements";

const event = announcement(A, "", 1000);
const address = ["a", `30617:${A}:docs`];

it.each([
  ["in the same second, by address", deletion(A, 1000, address), true],
  ["by id, among others", deletion(A, 2000, ["e", B], ["e", event.id]), true],
  ["by id, with an earlier date than its own", deletion(A, 999, ["e", event.id]), true],
  ["a second before", deletion(A, 999, address), false],
  ["by somebody else", deletion(B, 2000, address), false],
  ["of another address", deletion(A, 2000, ["a", `30618:${A}:docs`]), false],
])("deleted %s: %s", (_, request, expected) => {
  expect(isDeletedByAuthor(event, [request])).toBe(expected);
});
