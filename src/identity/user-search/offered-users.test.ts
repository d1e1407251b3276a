/*
 * Checks whom `rankUsers` offers and in what order, and what `normalizeSearchQuery` leaves of
 * typed text. The `rank` helper uses fixed people, of whom only `ada` has a standing below 2,
 * which counts as confirmed; the test about namesakes brings its own.
 */
import { expect, it } from "vitest";
import type { Profile } from "@/events/profile";
import { normalizeSearchQuery, rankUsers } from "./offered-users";

const profiles: Record<string, Profile> = {
  ada: { name: "ada", display_name: "Ada Quill" },
  ben: { name: "Ben", username: "badaboom" },
  cleo: { displayName: "Cleo Adamo" },
  copy: { name: "ada", display_name: "Ada Quill" },
  dora: { name: "Dora" },
  zada: { name: "Zadá" },
};
const rank = (query: string, addressee?: string) =>
  rankUsers(
    query,
    {
      addressee,
      priority: ["nobody", "zada"],
      gitFollows: new Set(["dora", "cleo"]),
      socialFollows: new Set(["zada", "ben"]),
      found: ["copy", "cleo"],
      others: Object.keys(profiles),
    },
    (pubkey) => profiles[pubkey],
    (pubkey) => (pubkey === "ada" ? 1 : 2),
  ).map(({ pubkey }) => pubkey);

it("offers nearer people first, then those whose address is confirmed, and without a query only near ones", () => {
  expect(rank("")).toEqual(["nobody", "zada", "cleo", "dora", "ben"]);
  // `nobody` has no profile to match and drops out, and `zada`, though also a social follow,
  // appears once. `ada` and `copy` bear the same names, so standing alone puts `ada` first.
  expect(rank(" ADA")).toEqual(["zada", "cleo", "ben", "ada", "copy"]);
});

it("offers who is called just what was typed, however many others have a confirmed address", () => {
  const strangers = ["1", "2", "3", "4", "5", "6", "7", "8", "9"].map((letter) => `Ada ${letter}`);
  const people = {
    addressee: undefined,
    priority: [],
    gitFollows: new Set<string>(),
    socialFollows: new Set<string>(),
  };
  const offered = rankUsers(
    "ada",
    { ...people, found: [...strangers, "Ada"], others: ["Ada"] },
    (name) => ({ name }),
    (name) => (name === "Ada" ? 2 : 1),
  );
  // The unconfirmed "Ada" reserves one of the eight places, so the nine confirmed strangers get 8
  // - 1 = 7.
  expect(offered.map(({ pubkey }) => pubkey)).toEqual([...strangers.slice(0, 7), "Ada"]);
});

it("offers for an address whom it names", () => {
  // The addressee is offered without having to match the text.
  expect(rank("ada@people.example", "ada")).toEqual(["ada"]);
});

it.each([
  [" ada q ", "ada"],
  ["ada qu", "ada qu"],
  ["a", "a"],
])("relays are asked for %o as %o", (typed, asked) => expect(normalizeSearchQuery(typed)).toBe(asked));
