/*
 * Covers what happens to an issue from filing to resolution: factories build the events, and the
 * readers must get the same subject, repositories, items and commits back out. Relay hints come
 * from a store shared by the whole module, which a test sets before it creates anything.
 */
import { EventStore } from "applesauce-core/event-store";
import { afterEach, expect, it } from "vitest";
import { setRelayHintEventStore } from "@/events/relay-hints";
import { sampleEvent } from "@/events/sample-event";
import { GitIssueFactory } from "./issue-event";
import { IssueResolutionFactory, parseIssueResolutionCommits } from "./issue-resolution-event";
import { itemsOf, repositoriesOf } from "./item-events";
import { getItemSubject } from "./item-readers";
import { isSingleWordLabel, normaliseLabel } from "./label-words";
import { StatusEventFactory } from "./status-event";

const [owner, author] = ["a".repeat(64), "b".repeat(64)];
const repository = `30617:${owner}:docs` as const;
// Without a fresh store, one test's relay list would give hints to the events of the next.
afterEach(() => setRelayHintEventStore(new EventStore()));

it("files an issue with its owners, labels and where they read", async () => {
  const store = new EventStore();
  // Turns off the store's signature check, so it takes the sample event as it is.
  store.verifyEvent = undefined;
  store.add(sampleEvent({ kind: 10002, pubkey: owner, tags: [["r", "wss://relay.example"]] }));
  setRelayHintEventStore(store);
  // The repository is given twice but must yield one "a" and one "p" tag. "ui" is both in the body
  // and among the labels, so it appears once, as a hashtag before "alt", and only "bug" follows.
  const issue = sampleEvent(
    await GitIssueFactory.create([repository, repository], "Broken", "See #ui", {
      labels: ["ui", "bug"],
      extraTags: [["x"]],
    }),
  );
  const hint = expect.stringContaining("wss://relay.example");
  expect(issue.tags).toEqual([
    ["a", repository, hint],
    ["p", owner, hint],
    ["subject", "Broken"],
    ["t", "ui"],
    ["alt", "Git issue: Broken"],
    ["t", "bug"],
    ["x"],
  ]);
  expect([getItemSubject(issue), repositoriesOf(issue)]).toEqual(["Broken", [repository]]);
});

it("refuses an issue that no repository would get", () => {
  expect(() => GitIssueFactory.create([], "x", "")).toThrow("At least one repository coordinate is required");
});

// Whoever signs is left out: an owner closing their own issue notifies nobody, while a stranger
// notifies author and owner, in that order.
it.each([
  ["the author of their own repository", owner, owner, []],
  ["the owner on somebody's issue", author, owner, [author]],
  ["somebody else", author, "c".repeat(64), [author, owner]],
])("a status set by %s notifies the others", async (_, rootAuthor, signer, notified) => {
  const root = { id: "1".repeat(64), pubkey: rootAuthor, kind: 1621 };
  const status = await StatusEventFactory.create(1632, root, [repository], signer);
  expect(status.tags.filter(([name]) => name === "p").map((tag) => tag[1])).toEqual(notified);
  expect(itemsOf(sampleEvent(status))).toEqual([root.id]);
});

it("names the commits that resolved an issue, in tags and in words", async () => {
  const [source, merge] = ["1".repeat(40), "2".repeat(40)];
  const resolution = {
    issue: { id: "3".repeat(64), pubkey: author },
    phrase: "Fixes #33333333",
    sourceCommit: source,
    mergeCommit: merge,
  };
  const status = sampleEvent(await IssueResolutionFactory.create(resolution, [repository], owner));
  const commits = { triggeringCommit: source, mergeCommit: merge };
  expect(parseIssueResolutionCommits(status)).toEqual(commits);
  // With the tags gone, both commits have to come from the last line of the content.
  expect(parseIssueResolutionCommits({ ...status, tags: [] })).toEqual(commits);
  // That line counts only at the start of the content or after a blank line, so a sentence
  // mentioning a commit yields nothing. toEqual overlooks the undefined fields.
  expect(
    parseIssueResolutionCommits(
      sampleEvent({ kind: 1631, content: `I think it was resolved by commit ${source}` }),
    ),
  ).toEqual({});
});

// The last column judges the text as typed, not its label: "bug_fix" becomes "bugfix" and still
// isn't a single word.
it.each([
  [" Good First  Issue! ", "good-first-issue", false],
  ["?!", "", false],
  ["日本語2", "日本語2", true],
  ["Größe", "größe", true],
  ["bug_fix", "bugfix", false],
])("%j as a label is %j", (text, label, isWord) => {
  expect([normaliseLabel(text), isSingleWordLabel(text)]).toEqual([label, isWord]);
});
