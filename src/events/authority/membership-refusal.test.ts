/*
 * Checks how toMembershipRefusal wraps whatever was thrown, and that a refusal passes through it.
 */
import { expect, it } from "vitest";
import { RepositoryMembershipMutationRefusal, toMembershipRefusal } from "./membership-refusal";

// Only text that is left after trimming gets brackets: " offline " becomes (offline), while an
// empty message leaves no empty pair behind.
it.each([
  [new Error(" offline "), "could not be changed (offline). Look"],
  [new Error(""), "could not be changed. Look"],
  ["text", "could not be changed (text). Look"],
  [{ odd: true }, "could not be changed. Look"],
])("wraps %o", (failure, text) => {
  expect(toMembershipRefusal(failure)).toMatchObject({
    code: "unexpected_failure",
    message: expect.stringContaining(text),
  });
});

it("keeps a refusal as it is", () => {
  const refusal = new RepositoryMembershipMutationRefusal("concurrent_change", "Changed.");
  expect(toMembershipRefusal(refusal)).toBe(refusal);
});
