/*
 * Tries pairs of announcements by one signer against `keepsRoles`: further records and times added
 * at the end pass, while a record that is gone or a lost time fails.
 */
import { expect, test } from "vitest";
import { A, announcement } from "@/events/authority/test-announcements";
import { keepsRoles } from "./kept-roles";

test.each([
  ["M A | m B 10", "M A | m B 10 | m C 20", true],
  ["M A | m B 10", "M A | m B 10 20", true],
  ["M A | m B", "M A | m B 0 20", true],
  ["M A | m B 10", "M A | m C 20", false],
  ["M A | m B 0 10", "M A | m B | m C 20", false],
])("a later announcement than %s is %s: does it know the earlier one?", (earlier, later, isKept) => {
  expect(keepsRoles(announcement(A, earlier), announcement(A, later))).toBe(isKept);
});
