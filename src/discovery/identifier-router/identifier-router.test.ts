/*
 * Checks which page eventDestination picks for an event, by calling it directly with sample
 * events, so no relay or rendering is involved. The tables cover what lands on a repository's page
 * and what only leads on to another event; the single tests cover stars, comments and notes. Most
 * cases share one road with a single hint relay, and a case may add a commentId to it.
 */
import { expect, it, test } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import { toNevent } from "@/links/event-reference";
import { eventDestination } from "./event-destination";

/**
 * Each is 64 hex digits, the form of a real pubkey or event id. A shorter string would fail the
 * isEventId check, and the cases that lead on to an event would end nowhere.
 */
const [ada, id, other] = ["a".repeat(64), "1".repeat(64), "2".repeat(64)];
const relay = "wss://relay.example";

const repository = `30617:${ada}:hedgerow`;
const onRepository = ["a", repository, "wss://Hedge.example/"];
const road = { hintRelays: [relay] };

// The last column is a function because the id of a sample event, and so its nevent, is known only
// once the event has been built.
test.each([
  ["an issue", 1621, [onRepository], {}, (own: string) => `/issues/${own}`],
  [
    "a comment's issue",
    1621,
    [onRepository],
    { commentId: id },
    (own: string) => `/issues/${own}#${id.slice(0, 15)}`,
  ],
  ["a pull request", 1618, [onRepository], {}, (own: string) => `/prs/${own}`],
  [
    "a patch that follows others",
    1617,
    [onRepository, ["e", other]],
    { commentId: id },
    (own: string) => `/prs/${toNevent(other, [relay])}/commit/${own}`,
  ],
  ["a run", 9842, [onRepository, ["c", "c0ffee"]], {}, () => "/commit/c0ffee#checks"],
  ["a run of no commit", 9842, [onRepository], {}, () => "/actions"],
])("%s shows on its repository's page", (_, kind, tags, known, subPath) => {
  const event = sampleEvent({ kind, tags });
  // toEqual also fails on extra fields, so a commentId may show up only as the anchor in subPath.
  // The patch that follows others gets no anchor, since its path contains "/commit/".
  expect(eventDestination(event, { ...road, ...known })).toEqual({
    page: "repository",
    coordinates: [repository],
    subPath: subPath(toNevent(event.id, [relay])),
    hintRelays: ["wss://hedge.example", relay],
  });
});

// "own" stands for the id of the event under test, which is not known yet when the table is
// written.
test.each([
  [
    "a comment",
    1111,
    [
      ["E", id],
      ["e", other],
    ],
    "own",
  ],
  ["a change of a pull request", 1619, [["E", id]], "own"],
  ["a status", 1630, [["e", id, "", "root"]], "own"],
  [
    "a reaction to a comment",
    7,
    [
      ["e", other],
      ["e", id],
      ["k", "1111"],
    ],
    id,
  ],
  [
    "a reaction to an issue",
    7,
    [
      ["e", id],
      ["k", "1621"],
    ],
    undefined,
  ],
])("%s leads over the event it is about", (_, kind, tags, comment) => {
  const event = sampleEvent({ kind, tags });
  const commentId = comment === "own" ? event.id : comment;
  expect(eventDestination(event, road)).toMatchObject({ page: "event", id, ...(commentId && { commentId }) });
});

it("leads from stars and comments to the repository, also when its announcement has been replaced since", () => {
  const comment = sampleEvent({
    kind: 1111,
    tags: [
      ["E", id],
      ["A", repository],
      ["K", "30617"],
    ],
  });
  expect(eventDestination(comment, road)).toMatchObject({ page: "repository", coordinates: [repository] });
  const star = sampleEvent({
    kind: 7,
    tags: [
      ["e", id],
      ["a", repository],
      ["k", "30617"],
    ],
  });
  const stargazerPubkey = star.pubkey;
  expect(eventDestination(star, road)).toMatchObject({ page: "repository", subPath: "", stargazerPubkey });
  const { tags } = star;
  // Without its "a" tag the star names no repository address, so the event id is all that is left
  // to follow.
  const older = { ...star, tags: tags.filter(([name]) => name !== "a") };
  expect(eventDestination(older, road)).toMatchObject({ page: "event", id, stargazerPubkey });
});

it("shows what has nothing to do with git as what the visitor opened", () => {
  const note = sampleEvent({ kind: 1 });
  const reply = sampleEvent({ kind: 1, tags: [["e", note.id, "", "root"]] });
  const onwards = eventDestination(reply, road);
  expect(onwards).toMatchObject({ page: "event", id: note.id, originalEvent: reply });
  expect(eventDestination(note, road)).toEqual({ page: "unsupported" });
  expect(eventDestination(sampleEvent({ kind: 1621 }), road)).toEqual({ page: "unsupported" });
});

test.each([
  ["a comment", 1111, "E", "nowhere"],
  ["a reaction", 7, "e", "nowhere"],
  ["a note", 1, "e", "unsupported"],
  ["a patch", 1617, "e", "repository"],
])("%s that names no event where it should leads over none", (_, kind, name, page) => {
  // "issue 12" is no event id. The repository tag doesn't rescue the comment either, because it
  // has no "K" tag saying that it is on a repository.
  const event = sampleEvent({ kind, tags: [onRepository, [name, "issue 12"]] });
  const subPath = page === "repository" ? { subPath: `/prs/${toNevent(event.id, [relay])}` } : {};
  expect(eventDestination(event, road)).toMatchObject({ page, ...subPath });
});
