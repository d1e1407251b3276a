/*
 * Checks that the list order is read from saved preferences with its fallbacks, that content or
 * events of another form are refused, and that a rewrite keeps fields this code doesn't know. A
 * last test sorts items that tie.
 */
import { describe, expect, it } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import {
  AppPreferencesEvent,
  isListSortOption,
  listSortComparator,
  PreferencesEventFactory,
} from "./preferences-event";

const preferences = (content: string, d = "brambleport-preferences") =>
  new AppPreferencesEvent(sampleEvent({ kind: 30078, tags: [["d", d]], content }));

describe("preferences", () => {
  // Each plain object inherits "toString", so the last row would fail if inherited names passed
  // for options.
  it.each([
    ['{"listSort":"created-asc","issueSort":"replies-desc"}', "created-asc"],
    ['{"issueSort":"replies-desc"}', "replies-desc"],
    ['{"listSort":"toString"}', "activity-desc"],
  ])("%s sorts by %s", (content, expected) => {
    expect(preferences(content).listSort).toBe(expected);
  });

  // All three are valid JSON, so the shape check has to refuse them, and it does so when data is
  // read, not in the constructor.
  it.each(["[]", "null", "1"])("refuses %s", (content) => {
    expect(() => preferences(content).data).toThrow("Saved Brambleport preferences are not a JSON object.");
  });

  it("refuses other application data", () => {
    expect(() => preferences("{}", "other")).toThrow("Invalid Brambleport preferences event");
    expect(isListSortOption("toString")).toBe(false);
  });

  it("keeps what other versions saved when it is rewritten", async () => {
    const old = preferences('{"issueSort":"replies-desc","theme":{"x":1}}');
    const next = await PreferencesEventFactory.create(old.event, old.data, "created-asc");
    const read = new AppPreferencesEvent(sampleEvent(next));
    expect(read.listSort).toBe("created-asc");
    expect(read.data).toMatchObject({ issueSort: "replies-desc", theme: { x: 1 } });
  });
});

it("breaks ties by age, then by id", () => {
  const item = (id: string, createdAt: number, commentCount: number) => ({
    id,
    createdAt,
    commentCount,
    lastActivityAt: 0,
  });
  // d leads with 9 replies; the others tie at 5, so c follows as the newest, and a stands before b
  // by id alone.
  const items = [item("b", 1, 5), item("a", 1, 5), item("c", 2, 5), item("d", 0, 9)];
  expect(items.sort(listSortComparator("replies-desc")).map((i) => i.id)).toEqual(["d", "c", "a", "b"]);
});
