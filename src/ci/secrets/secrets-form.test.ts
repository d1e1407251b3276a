/*
 * Checks how a typed form is read: a table of forms that must be refused, each with the title
 * expected, then forms that must give exact changes. Each case states only the fields that differ
 * from the empty form.
 */
import { expect, it } from "vitest";
import { EMPTY_SECRETS_FORM, hasSecretsInput, readSecretsForm, type SecretsForm } from "./secrets-form";

const bunker = "WORKFLOW_SECRETS_DECRYPTION_BUNKER";
const pairing = `bunker://${"a".repeat(64)}?relay=wss://relay.example`;
/**
 * Ids are just positions here, since reading a form doesn't look at them.
 */
const rows = (...typed: [name: string, value: string][]) => ({
  rows: typed.map(([name, value], id) => ({ id, name, value })),
});

// Where a form has two flaws, the title shows which check comes first: a bad bunker text is
// reported before a row without a name.
it.each<[Partial<SecretsForm>, string]>([
  [{ ...rows(["", "typed"]) }, "Check the secret names"],
  [{ ...rows(["TOKEN", ""]) }, "TOKEN needs a value"],
  [{ ...rows(["A", "1"], [" a ", "2"]) }, "Duplicate secret: A"],
  [{ ...rows(["RUNNER_OS", "1"]) }, "RUNNER_OS is reserved"],
  [{ ...rows([bunker, "1"]), removesBinding: true }, `${bunker} is reserved`],
  [{ ...rows(["", "typed"]), bunkerText: "bunker://nobody" }, "Check the decryption bunker connection"],
  [{ removalText: `OLD ${bunker}` }, "Use the decryption bunker control"],
  [{ ...rows(["A", "1"]), removalText: "a" }, "A is both set and removed"],
  [{ removalText: "OLD, 1ST" }, "Cannot remove 1ST"],
  [{ removalText: "home" }, "Cannot remove HOME"],
])("%j is refused: %s", (typed, title) => {
  expect(readSecretsForm({ ...EMPTY_SECRETS_FORM, ...typed })).toMatchObject({ title });
});

it("reads values as they were typed, names in capitals, and any list of names to remove", () => {
  const form = {
    ...rows(["", ""], [" token ", " x "]),
    bunkerText: ` ${pairing}\n`,
    removalText: "old,older\n OLD  ",
    removesBinding: false,
  };
  // The blank row is skipped, and OLD, listed twice in different case, is removed once.
  expect(readSecretsForm(form)).toEqual({
    set: new Map([
      [bunker, pairing],
      ["TOKEN", " x "],
    ]),
    remove: ["OLD", "OLDER"],
  });
  expect(readSecretsForm({ ...EMPTY_SECRETS_FORM, removesBinding: true })).toEqual({
    set: new Map(),
    remove: [bunker],
  });
  // Spaces and a lone comma contain no name, so nothing counts as typed.
  expect(hasSecretsInput({ ...EMPTY_SECRETS_FORM, bunkerText: "  ", removalText: " , " })).toBe(false);
});
