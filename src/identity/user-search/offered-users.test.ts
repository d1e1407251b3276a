import { expect, it } from "vitest";
import type { Profile } from "@/events/profile";
import { normalizeSearchQuery, rankUsers } from "./offered-users";

const profiles: Record<string, Profile> = {
  ada: { name: "ada", display_name: "Ada Quill" },
  ben: { name: "Ben", nip05: "ben@adage.example" },
  cleo: { displayName: "Cleo Adamo" },
  dora: { name: "Dora" },
  zada: { name: "Zadá" },
};
const rank = (query: string) =>
  rankUsers(
    query,
    {
      priority: ["nobody", "zada"],
      gitFollows: new Set(["dora", "cleo"]),
      socialFollows: new Set(["zada", "ben"]),
      found: ["ada", "cleo"],
      others: Object.keys(profiles),
    },
    (pubkey) => profiles[pubkey],
  );

it("offers nearer people first, and without a query only those", () => {
  expect(rank("").map(({ pubkey }) => pubkey)).toEqual(["nobody", "zada", "cleo", "dora", "ben"]);
  expect(rank(" ADA").map(({ pubkey }) => pubkey)).toEqual(["zada", "cleo", "ben", "ada"]);
  expect(rank("ZADÀ")).toMatchObject([{ isGitFollow: false, isSocialFollow: true }]);
});

it.each([
  [" ada q ", "ada"],
  ["ada qu", "ada qu"],
  ["a", "a"],
])("relays are asked for %o as %o", (typed, asked) => expect(normalizeSearchQuery(typed)).toBe(asked));
