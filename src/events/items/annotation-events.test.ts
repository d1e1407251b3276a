import { expect, it } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import {
  getHashtagLabels,
  getNewSubject,
  HashtagLabelFactory,
  SubjectRenameFactory,
} from "./annotation-events";

it("labels an item and reads the labels back", async () => {
  const label = await HashtagLabelFactory.create("1".repeat(64), ["bug", "ui"]);
  expect(label).toMatchObject({
    content: "",
    tags: [
      ["e", "1".repeat(64)],
      ["L", "#t"],
      ["l", "bug", "#t"],
      ["l", "ui", "#t"],
    ],
  });
  expect(getHashtagLabels(sampleEvent(label))).toEqual(["bug", "ui"]);
  expect(getNewSubject(sampleEvent(label))).toBeUndefined();
});

it("renames an item and reads the new title back", async () => {
  const rename = sampleEvent(await SubjectRenameFactory.create({ id: "1".repeat(64) }, "New title"));
  expect([getNewSubject(rename), getHashtagLabels(rename)]).toEqual(["New title", []]);
});
