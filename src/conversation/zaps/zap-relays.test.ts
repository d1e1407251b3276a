/*
 * Checks which relays are chosen, in which order and how many.
 */
import { expect, test } from "vitest";
import { chooseZapRelays } from "./zap-relays";

test("a receipt goes where both sides look, and then to the repository's relays", () => {
  const nobody = { recipientInboxes: [], senderOutboxes: [], repository: [], fallback: ["F"] };
  expect(chooseZapRelays({ ...nobody, recipientInboxes: ["A", "B"], repository: ["R"] })).toEqual([
    "A",
    "R",
    "B",
    "F",
  ]);
  // With no inbox or outbox known, the first fallback leads.
  expect(chooseZapRelays({ ...nobody, repository: ["R"] })).toEqual(["F", "R"]);
  const many = Array.from({ length: 10 }, (_, i) => `R${i}`);
  const full = chooseZapRelays({
    ...nobody,
    recipientInboxes: ["A"],
    senderOutboxes: ["S"],
    repository: many,
  });
  // Eight at most: A and S leave room for six, so F drops out.
  expect(full).toEqual(["A", "S", ...many.slice(0, 6)]);
});
