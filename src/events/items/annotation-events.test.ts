/*
 * Sends labels, new titles and cover notes from their factories through sample events to the
 * readers, or checks their tags directly.
 */
import { addSeenRelay } from "applesauce-core/helpers/relays";
import { expect, it } from "vitest";
import { setRelayHintEventStore } from "@/events/relay-hints";
import { sampleEvent } from "@/events/sample-event";
import {
  CoverNoteFactory,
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
  // Labels and titles share a kind and differ by namespace alone, so each reader has to pass over
  // the other's tags.
  expect(getNewSubject(sampleEvent(label))).toBeUndefined();
});

it("renames an item and reads the new title back", async () => {
  const rename = sampleEvent(await SubjectRenameFactory.create({ id: "1".repeat(64) }, "New title"));
  expect([getNewSubject(rename), getHashtagLabels(rename)]).toEqual(["New title", []]);
});

it("tells whoever hears of a cover note where its item is", async () => {
  const patch = sampleEvent({ kind: 1617 });
  addSeenRelay(patch, "wss://garden.example");
  // The factory looks the hint up by the item's id, not on the patch it is given. The store must
  // therefore return the patch with its seen relay, and be set before the note is created.
  setRelayHintEventStore({ getEvent: () => patch, getReplaceable: () => undefined });
  const note = await CoverNoteFactory.create(patch, "Oil it");
  expect(note.tags[0]).toEqual(["e", patch.id, "wss://garden.example", "root"]);
});
