/*
 * Runs issueModel against the shared event store, with events signed by three test people, and
 * checks what a subscriber gets to see: how often it is told, which subject and status hold, and
 * whose word counts. Each test adds signed events, subscribes through open, and compares the
 * newest entries of the array that open keeps filling. The afterEach hook ends subscriptions and
 * restores the real clock but leaves the store as it is, so each test signs an issue of its own.
 */
import "fake-indexeddb/auto";
import type { NostrEvent } from "nostr-tools/pure";
import { afterEach, expect, it, vi } from "vitest";
import { announcement, repositoryOf } from "@/events/authority/test-announcements";
import { eventStore } from "@/nostr/event-store";
import { person } from "../../../world/people";
import { type IssueDetail, issueModel } from "./issue-model";

const [ada, ben, cleo] = [person("ada"), person("ben"), person("cleo")];
/**
 * Ada alone announces this repository. That is why her rename counts in the first test while
 * cleo's closing of the same issue doesn't.
 */
const garden = repositoryOf(ada.pubkey, announcement(ada.pubkey, ""));

const running: { unsubscribe(): void }[] = [];
afterEach(() => {
  // splice(0) empties the list while handing over its entries, so a subscription that was ended
  // after one test isn't ended again after the next.
  for (const subscription of running.splice(0)) subscription.unsubscribe();
  vi.useRealTimers();
});

/** All that the page of the issue gets to see. */
function open(id: string, repository = garden): (IssueDetail | undefined)[] {
  // The caller holds this same array, so values that arrive after open has returned show up in it
  // too.
  const seen: (IssueDetail | undefined)[] = [];
  running.push(eventStore.model(issueModel, id, repository).subscribe((issue) => seen.push(issue)));
  return seen;
}
const add = (...events: NostrEvent[]) => {
  for (const event of events) eventStore.add(event);
};

it("tells of an issue at once, and once more for all that arrives together", () => {
  vi.useFakeTimers();
  const issue = ben.sign({ kind: 1621, created_at: 100, tags: [["subject", "Wilted"]], content: "Why?" });
  // The "E" tag names the issue and "e" the event that is answered. Without a third argument both
  // are the issue, which makes the comment the start of a thread.
  const answer = (text: string, created_at: number, to = issue) =>
    cleo.sign({
      kind: 1111,
      created_at,
      content: text,
      tags: [
        ["E", issue.id],
        ["e", to.id],
      ],
    });
  const root = ["e", issue.id, "", "root"];
  const first = answer("Water?", 200);
  const second = answer("Light?", 300);

  const seen = open(issue.id);
  // A comment arrives before its issue. Until the issue is there the model may emit undefined,
  // which filter(Boolean) lets pass, but no half-built detail.
  add(first);
  vi.advanceTimersByTime(100);
  expect(seen.filter(Boolean)).toEqual([]);

  add(issue, second);
  vi.advanceTimersByTime(100);
  // How often the model emitted up to here doesn't matter; only the difference after the next
  // batch is checked.
  const drawn = seen.length;
  expect(seen.at(-1)).toMatchObject({
    currentSubject: "Wilted",
    status: "open",
    commentCount: 2,
    participants: [ben.pubkey, cleo.pubkey],
  });

  add(
    answer("No, rain", 400, second),
    ada.sign({ kind: 1985, created_at: 500, tags: [root, ["l", "Drowned", "#subject"]] }),
    ada.sign({ kind: 1624, created_at: 501, tags: [root], content: "Too much rain" }),
    cleo.sign({ kind: 1632, created_at: 600, tags: [root] }), // nobody who may close it
  );
  vi.advanceTimersByTime(100);
  expect(seen.length).toBe(drawn + 1);
  const latest = seen.at(-1);
  expect(latest).toMatchObject({ currentSubject: "Drowned", status: "open", commentCount: 3 });
  expect(latest?.coverNotes.map(({ content }) => content)).toEqual(["Too much rain"]);
  // The cover note has no entry here because it is found under coverNotes. Cleo's closing is
  // listed although the status stays "open".
  expect(latest?.timelineNodes.map(({ type }) => type)).toEqual(["thread", "thread", "rename", "status"]);

  // Only the thread that somebody answered in is another one.
  const threads = seen
    .slice(-2)
    .map((detail) => detail?.timelineNodes.flatMap((entry) => (entry.type === "thread" ? entry.node : [])));
  // Compared by identity: "Water?" keeps its very object, while "Light?" gets a new one because
  // "No, rain" was added to it.
  const [before = [], after = []] = threads;
  expect([before[0] === after[0], before[1] === after[1]]).toEqual([true, false]);
});

it("keeps an issue on the page whose author deletes it meanwhile", async () => {
  const issue = ben.sign({ kind: 1621, created_at: 100, content: "Mistake" });
  add(issue);
  const seen = open(issue.id);
  expect(seen.at(-1)?.status).toBe("open");
  add(ben.sign({ kind: 5, tags: [["e", issue.id]] }));
  await expect.poll(() => seen.at(-1)).toMatchObject({ status: "deleted", content: "Mistake" });
  const withMore = (...people: (typeof ada)[]) => ({
    ...garden,
    confirmedMembers: people.map(({ pubkey }) => pubkey),
  });
  // This subscription, under the plain repository, still runs when the next one starts under
  // another list of members. The newcomer has to get the deleted issue at once, as its single
  // value, and so has the one that starts after this has ended.
  const before = issueModel(issue.id, garden)(eventStore).subscribe();
  expect(open(issue.id, withMore(ada, cleo))).toMatchObject([{ status: "deleted" }]);
  before.unsubscribe(); // later than the next one began
  expect(open(issue.id, withMore(ada, cleo, ben))).toMatchObject([{ status: "deleted" }]);
});

it("lets the people of the repository that an issue names judge it, whichever one is open", async () => {
  const root = (issue: NostrEvent) => ["e", issue.id, "", "root"];
  // The issue names cleo's pond, but it is opened under ada's garden. So ada's rename must not
  // count, and cleo's closing must.
  const issue = ben.sign({ kind: 1621, created_at: 100, tags: [["a", `30617:${cleo.pubkey}:pond`]] });
  const rename = ada.sign({ kind: 1985, created_at: 200, tags: [root(issue), ["l", "Mine", "#subject"]] });
  add(issue, rename, cleo.sign({ kind: 1632, created_at: 300, tags: [root(issue)] }));
  const seen = open(issue.id);
  expect(seen.at(-1)).toMatchObject({ status: "open", originalSubject: "(untitled)", repository: undefined });
  const happened = () => seen.at(-1)?.timelineNodes.map(({ type }) => type);
  expect(happened()).toEqual([]); // it would say that the change doesn't count

  // Only with this announcement is it known who judges for pond. Cleo's closing has been in the
  // store all along and takes effect now, without being added again.
  add(cleo.sign({ kind: 30617, created_at: 50, tags: [["d", "pond"]] }));
  await expect.poll(() => seen.at(-1)?.status).toBe("closed");
  expect(happened()).toEqual(["status"]);
  expect(seen.at(-1)?.currentSubject).toBe("(untitled)");
  expect(seen.at(-1)?.repository?.confirmedMembers).toEqual([cleo.pubkey]);
});
