import { expect, it } from "vitest";
import { RepositoryMembershipMutationRefusal, toMembershipRefusal } from "./membership-refusal";

it.each([
  [new Error(" offline "), "stopped unexpectedly (offline). Review"],
  [new Error(""), "stopped unexpectedly. Review"],
  ["text", "stopped unexpectedly (text). Review"],
  [{ odd: true }, "stopped unexpectedly. Review"],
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
