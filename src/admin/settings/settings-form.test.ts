/*
 * Checks that an announcement survives the way into the settings form and back, and that an edit
 * can be combined with a version that arrived meanwhile. Both tests draw on one tag list, which
 * the helper turns into sample events with single values replaced.
 */
import { expect, test } from "vitest";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { sampleEvent } from "@/events/sample-event";
import { announcementFields, changedFields, mergeSettings, settingsFormOf } from "./settings-form";

const author = "a".repeat(64);
const npub = "npub1424242424242424242424242424242424242424242424242424qamrcaj";

const colleague = "npub1hwamhwamhwamhwamhwamhwamhwamhwamhwamhwamhwamhwamhwasxw04hu";

/**
 * The order matters: toEqual compares arrays position by position, so these tags stand in the
 * order in which announcementFields writes them. Second "r" and "u" tags, an extra "m" value and
 * an unknown tag with an empty last value show that nothing is dropped or shortened.
 */
const tags = [
  ["d", "docs"],
  ["name", "Docs"],
  ["description", "What the program does"],
  [
    "clone",
    `https://grasp.example/${npub}/docs.git`,
    `https://team.example/${colleague}/docs.git`,
    "https://git.example/docs.git",
  ],
  ["relays", "wss://grasp.example", "wss://team.example", "wss://relay.example"],
  ["alt", "git repository: Docs"],
  ["r", "1".repeat(40), "euc"],
  ["r", "2".repeat(40)],
  ["M", author],
  ["m", "b".repeat(64), "10"],
  ["maintainers", author, "b".repeat(64)],
  ["web", "https://docs.example"],
  ["t", "manual"],
  ["u", "https://git.example/first.git"],
  ["u", "https://git.example/second.git"],
  ["colour", "green", ""],
];
/**
 * Replaces only the second element of the tags with a given name; a name that occurs twice would
 * change in both places.
 */
const announcement = (changes: Record<string, string> = {}) =>
  sampleEvent({
    kind: REPO_ANNOUNCEMENT_KIND,
    pubkey: author,
    tags: tags.map(([name = "", value = "", ...rest]) => [name, changes[name] ?? value, ...rest]),
  });

test("an announcement that is saved as it was shown stays the same, whatever it holds", () => {
  const event = announcement();
  expect(announcementFields(event, settingsFormOf(event), [])).toEqual({ content: "", tags });
});

test("a newer version from elsewhere fills what was left alone, and is never overwritten unseen", () => {
  const before = settingsFormOf(announcement());
  // The added spaces are trimmed before comparing, so only the name counts as edited.
  const edited = { ...before, name: "Handbook", description: " What the program does " };
  const renamed = settingsFormOf(announcement({ name: "Manual" }));
  const described = settingsFormOf(announcement({ description: "How to use it" }));

  expect(changedFields(before, edited)).toEqual(["name"]);
  const merged = mergeSettings(before, edited, described);
  expect(merged).toMatchObject({ form: { name: "Handbook", description: "How to use it" }, conflicts: [] });
  expect(mergeSettings(before, edited, renamed).conflicts).toEqual(["name"]);
  // Both sides arrived at "Manual", so there is nothing to decide.
  expect(mergeSettings(before, { ...before, name: "Manual" }, renamed).conflicts).toEqual([]);
});
