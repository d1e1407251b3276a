import { IdentityStatus } from "applesauce-loaders/helpers/dns-identity";
import { expect, it } from "vitest";
import type { Profile } from "@/events/profile";
import { sampleEvent } from "@/events/sample-event";
import { dnsIdentityLoader } from "@/identity/names/nip05-loader";
import {
  announcementMatchesTerms,
  isLikelyAnswer,
  profileMatchTier,
  rankProfileMatches,
  searchTerms,
} from "./search-matching";

for (const name of ["_", "grace"])
  dnsIdentityLoader.identities.set(`${name}@tidewater.example`, {
    name,
    domain: "tidewater.example",
    checked: 0,
    status: IdentityStatus.Found,
    pubkey: "ada",
  });

it.each<[Profile, string, number | undefined]>([
  [{ name: " Ada " }, "ada", 0],
  [{ name: "someone", display_name: "Ada Quill" }, "ada", 1],
  [{ name: "Nevada" }, "ada", 2],
  [{ name: "ben", about: "Friend of Ada" }, "ada", 3],
  [{ name: "ben" }, "ada", undefined],
  [{ display_name: "Işıl Łuczak-Bjærnß" }, "isil luczak-bjaernss", 0],
  [{ name: "ben", about: "Ami de Zoé" }, "zoe", 3],
  [{ nip05: "_@tidewater.example" }, "tidewater", 0],
  [{ nip05: "_@tidewater.example" }, "tidewater.example", 0],
  [{ nip05: "grace@tidewater.example" }, "grace", 0],
  [{ nip05: "grace@tidewater.example" }, "tidewater", 2],
])("the profile %o matches %o in tier %o", (profile, query, tier) => {
  expect(profileMatchTier({ pubkey: "ada", profile }, query)).toBe(tier);
});

it("finds nobody by an address that they only claim", () => {
  const claims = { name: "grace@tidewater.example", nip05: "grace@tidewater.example" };
  expect(profileMatchTier({ pubkey: "eve", profile: claims }, "grace@tidewater.example")).toBe(undefined);
  expect(profileMatchTier({ pubkey: "eve", profile: claims }, "tidewater")).toBe(undefined);
});

it("puts people whom one follows first, then the better match, then the newer profile", () => {
  const people = {
    newer: ["Adam", 3],
    older: ["Adam", 2],
    exact: ["Ada", 1],
    friend: ["Nevada", 1],
    author: ["Canada", 1],
    other: ["Ben", 9],
  } as const;
  const candidates = Object.entries(people).map(([pubkey, [name, createdAt]]) => ({
    pubkey,
    profile: { name },
    createdAt,
  }));
  const ranked = rankProfileMatches(candidates, " ADA ", new Set(["author"]), new Set(["friend", "author"]));
  expect(ranked.map(({ pubkey }) => pubkey)).toEqual(["author", "friend", "exact", "newer", "older"]);
  expect(rankProfileMatches(candidates, "  ", new Set(), new Set())).toEqual([]);
});

it("finds an announcement by terms that stand anywhere in it, if all do", () => {
  const event = sampleEvent({
    kind: 30617,
    tags: [
      ["d", "field-notes"],
      ["web", "https://a.example", "Meadow"],
    ],
  });
  expect(announcementMatchesTerms(event, searchTerms("MEADOW  notes"))).toBe(true);
  expect(announcementMatchesTerms(event, searchTerms("meadow notes web"))).toBe(false);
});

it.each<[query: string, isLikely: boolean]>([
  ["zurich", true],
  ["ZÜRICH trams", true],
  ["timetables", true],
  ["kettle", false],
])("takes what a relay sends for %o for an answer: %o", (query, isLikely) => {
  const event = sampleEvent({
    kind: 30617,
    tags: [
      ["d", "trams"],
      ["description", "The timetable of Zürich"],
    ],
  });
  expect(isLikelyAnswer(event, searchTerms(query))).toBe(isLikely);
});
