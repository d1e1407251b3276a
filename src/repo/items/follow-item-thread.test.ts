/*
 * Runs followItemThread against local test relays, one for each role, and checks which of them are
 * asked about an item and what reaches the event store. Each test sets the curation mode before it
 * calls follow, which starts fresh relays, points settings and relay groups at them and
 * subscribes. The store and the settings are shared by all tests here, so events must differ from
 * one test to the next.
 */
import "fake-indexeddb/auto";
import type { NostrEvent } from "nostr-tools/pure";
import { BehaviorSubject } from "rxjs";
import { afterEach, beforeAll, expect, it } from "vitest";
import { extraRelaysSetting, gitIndexRelaysSetting, relayCurationModeSetting } from "@/device/settings";
import { loadCompiledSignatureCheck } from "@/nostr/compiled-signature-check";
import { eventStore } from "@/nostr/event-store";
import { addRelayUrlsToGroup, createRelayGroup } from "@/nostr/repository-relay-group";
import { startRelay, type TestRelay } from "@/nostr/test-relays";
import { person } from "../../../world/people";
import { followItemThread } from "./follow-item-thread";

const [ada, ben] = [person("ada"), person("ben")];
/**
 * Keeps contents, and so event ids, distinct between tests. A comment uses the same number for its
 * time, so later comments are also newer by at least a second.
 */
let serial = 0;
const issue = () => ada.sign({ kind: 1621, content: `issue ${serial++}` });
const comment = (root: NostrEvent, parent = root) =>
  ben.sign({
    kind: 1111,
    created_at: 1_000_000 + serial,
    content: `comment ${serial++}`,
    tags: [
      ["E", root.id],
      ["e", parent.id],
    ],
  });

/**
 * Does nothing until follow replaces it, so the cleanup also works for a test that fails earlier.
 */
let stop = () => {};
afterEach(() => stop());
beforeAll(loadCompiledSignatureCheck);

async function follow(item: NostrEvent, isPrivate = false) {
  const names = ["repository", "joining", "mailbox", "index", "fallback", "inbox"] as const;
  const relays = new Map<string, TestRelay>();
  for (const name of names) relays.set(name, await startRelay());
  const of = (name: (typeof names)[number]) => relays.get(name) as TestRelay;
  gitIndexRelaysSetting.next([of("index").url]);
  extraRelaysSetting.next([of("fallback").url]);
  // The author's relay list is replaceable, so each test needs a newer one: with an equal or older
  // time the list of an earlier test, with its own inbox relay, could stay in force.
  eventStore.add(
    ada.sign({ kind: 10002, created_at: 1000 + serial++, tags: [["r", of("inbox").url, "read"]] }),
  );
  const repoRelayGroup = createRelayGroup([of("repository").url]);
  const groups = {
    repoRelayGroup,
    extraRelaysForMaintainerMailboxCoverage: createRelayGroup([of("mailbox").url]),
  };
  const searchesFurther$ = new BehaviorSubject(false);
  const following = followItemThread(item.id, { ...groups, isPrivate }, searchesFurther$).subscribe();
  stop = () => following.unsubscribe();
  // Answers in the order of names, not in the order of asking, so the expected lists below follow
  // that order too.
  const told = () =>
    names.filter((name) =>
      of(name)
        .requests()
        .some((filters) => JSON.stringify(filters).includes(item.id)),
    );
  return { of, repoRelayGroup, searchesFurther$, told };
}

it("asks for what was said where maintainers and the author read, and nobody else", async () => {
  relayCurationModeSetting.next("outbox");
  const item = issue();
  eventStore.add(item);
  const { told } = await follow(item);
  await expect.poll(told).toEqual(["repository", "mailbox", "inbox"]);
});

it("keeps to the repository's relays until the reader wants more asked", async () => {
  relayCurationModeSetting.next("repo");
  const item = issue();
  eventStore.add(item);
  const { of, repoRelayGroup, searchesFurther$, told } = await follow(item);
  const [first, second, third] = [comment(item), comment(item), comment(item)];
  of("repository").relay.stored.add(first);
  of("joining").relay.stored.add(second);
  of("index").relay.stored.add(third);
  await expect.poll(() => eventStore.hasEvent(first.id), { timeout: 5000 }).toBe(true);
  // The first comment has arrived, so the repository's relay has been read, and by then no other
  // was told of the item.
  expect(told()).toEqual(["repository"]);

  addRelayUrlsToGroup(repoRelayGroup, [of("joining").url]);
  await expect.poll(() => eventStore.hasEvent(second.id), { timeout: 5000 }).toBe(true);
  expect(told()).toEqual(["repository", "joining"]);
  searchesFurther$.next(true);
  await expect.poll(() => eventStore.hasEvent(third.id), { timeout: 5000 }).toBe(true);
  // Searching further adds the index and fallback relays, but in this mode the mailbox and the
  // author's inbox still stay out.
  await expect.poll(told).toEqual(["repository", "joining", "index", "fallback"]);
});

it("tells nobody but its own relays of an item of a private repository", async () => {
  relayCurationModeSetting.next("outbox");
  const item = issue();
  const { of, searchesFurther$, told } = await follow(item, true);
  searchesFurther$.next(true);
  const answer = comment(item);
  of("repository").relay.stored.add(answer);
  await expect.poll(() => eventStore.hasEvent(answer.id), { timeout: 5000 }).toBe(true);
  // That nobody else is asked cannot be polled for, so this leaves time for a wrong request to
  // show up.
  await new Promise((resolve) => setTimeout(resolve, 1500));
  expect(told()).toEqual(["repository"]);
});

it("brings in the whole of a long thread", async () => {
  relayCurationModeSetting.next("repo");
  const item = issue();
  const comments = Array.from({ length: 1100 }, () => comment(item));
  const { of } = await follow(item);
  of("repository").relay.stored.load(comments);
  // At 500 a page, 1100 comments do not fit into two pages, so reading has to go on past the
  // second.
  of("repository").relay.conduct.maxPage = 500;
  const missing = () => comments.filter(({ id }) => !eventStore.hasEvent(id)).length;
  await expect.poll(missing, { timeout: 20_000 }).toBe(0);
}, 30_000);
