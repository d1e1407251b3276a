// @vitest-environment jsdom
import { expect, it } from "vitest";
import { draftKey, moveDraftsOfCopies } from "@/conversation/drafts/draft-store";
import { newReleaseAssetDraft } from "./asset-draft";
import { parseKeptRelease } from "./release-draft";
import { openKeptRelease } from "./use-kept-release";

const [ada, ben] = ["a".repeat(64), "b".repeat(64)];
const key = draftKey("ada", "release:30617:ada:hedgerow");
const file = newReleaseAssetDraft({ name: "a.zip", size: 4, lastModified: 1 });
/**
 * Without notes there are no files either, which makes the release blank, and `keep` then asks for
 * removal instead of storing a form.
 */
const written = (notes: string) => ({ ...parseKeptRelease(null), notes, files: notes ? [file] : [] });
const keptNotes = () => openKeptRelease(key).begun.notes;

it("a window left open neither replaces nor removes what another one has written since", () => {
  const left = openKeptRelease(key);
  left.keep(written("Few"));
  const other = openKeptRelease(key);
  other.keep(other.begun); // who only looks at it takes nothing over
  // What `other` stored equals the text `left` knows, so `left` may still write.
  expect(left.keep(written("Fewer"))).toBe(true);

  const next = openKeptRelease(key);
  expect(next.keep(written("Fewer thorns"))).toBe(true);
  // `next` has stored "Fewer thorns" while `left` knows "Fewer", so the write is refused.
  expect(left.keep(written("Many"))).toBe(false);
  expect(left.keep(written(""))).toBe(true); // there is nothing that could be lost
  left.forget();
  expect(keptNotes()).toBe("Fewer thorns");

  next.forget();
  expect(keptNotes()).toBe("");
  // An empty place belongs to nobody: with null stored, `left` may write again although what it
  // knows is outdated.
  expect(left.keep(written("Many"))).toBe(true);
  expect(keptNotes()).toBe("Many");
});

it("goes along to another copy of the repository, unless a release is begun there", () => {
  const [old, latest] = [
    draftKey("ada", `release:30617:${ada}:mill`),
    draftKey("ada", `release:30617:${ben}:mill`),
  ];
  const notesAt = (place: string) => openKeptRelease(place).begun.notes;
  const move = () =>
    moveDraftsOfCopies((copy) => (copy === `30617:${ada}:mill` ? `30617:${ben}:mill` : undefined));
  openKeptRelease(old).keep(written("New sails"));
  move();
  expect([notesAt(old), notesAt(latest)]).toEqual(["", "New sails"]);
  openKeptRelease(old).keep(written("New stones"));
  move();
  // A move leaves the old draft where it is when the new place is taken, so neither text is lost.
  expect([notesAt(old), notesAt(latest)]).toEqual(["New stones", "New sails"]);
});
