/*
 * Exercises live subscriptions and one-shot requests over several relays whose conduct each test
 * changes: they vanish, refuse, cut their answers short or never announce the end. The follow
 * helper subscribes and keeps two records, the contents heard with an "answered" mark among them,
 * and the changes of state of the relays. Tests compare these with the requests that the relays
 * received. The dates of events count back from one fixed now, so the bounds of a request can be
 * checked to the second.
 */
import { EventStore } from "applesauce-core/event-store";
import type { EventTemplate } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import { BehaviorSubject, of, Subject, timer } from "rxjs";
import { describe, expect, it, vi } from "vitest";
import { person } from "@/../world/people";
import { unixNow } from "@/lib/newest-first";
import { authenticateRelays } from "../relay-authentication";
import { startPool, startRelay, type TestRelay } from "../test-relays";
import {
  type ResilientSubscriptionOptions,
  resilientRequest,
  resilientSubscription,
} from "./many-relays-subscription";
import { RelayProgress, whenAnswered } from "./relay-progress";
import { rateLimitCooldownRemaining } from "./when-to-ask-again";

const ada = person("ada");
const now = unixNow();
const issue = (created_at: number, content = "") => ada.sign({ kind: 1621, created_at, content });
const issues = [{ kinds: [1621] }];

// An Android page, there before anything listens to it.
const page = vi.hoisted(() => {
  // Hoisted code runs before the imports, so modules that look for a document while they load find
  // this one. The state can be written, which lets a test hide and show the page.
  const page = Object.assign(new EventTarget(), { visibilityState: "visible" });
  vi.stubGlobal("document", page);
  vi.stubGlobal("navigator", { userAgent: "Android" });
  return page;
});

/** Follows all issues on the relays and notes what comes: also when it would be time to go on. */
function follow(
  relays: TestRelay[],
  { slowerRelaysMs, ...options }: ResilientSubscriptionOptions & { slowerRelaysMs?: number } = {},
  filters = issues,
) {
  // A list and not a set, so that order and repeats can be checked. The "answered" mark shows
  // which events came before it was time to go on.
  const heard: string[] = [];
  const progress = new RelayProgress();
  whenAnswered(progress, slowerRelaysMs).subscribe(() => heard.push("answered"));
  const states: string[] = [];
  const latest = new Map<string, string>();
  progress.changes$.subscribe(() => {
    for (const [url, relay] of progress.relays) {
      const state = relay.state === "refused" ? relay.refusal : relay.state;
      // A change is noted only if the state of that relay differs from its last one. The states of
      // all relays share one list, so it doesn't tell which relay a state belongs to.
      if (latest.get(url) !== state) states.push(state);
      latest.set(url, state);
    }
  });
  const state = { ended: false };
  const subscription = resilientSubscription(
    startPool(),
    relays.map(({ url }) => url),
    filters,
    { retryDelay: 20, progress, ...options },
  ).subscribe({
    next: (event) => heard.push(event.content),
    complete: () => {
      state.ended = true;
    },
  });
  return { heard, states, progress, state, stop: () => subscription.unsubscribe() };
}

describe("a relay that goes away", () => {
  it("is asked for what it missed, and only for that, once it is back", async () => {
    const relay = await startRelay(issue(now - 5000, "old"), issue(now - 1000, "newer"));
    const { heard, states } = follow([relay]);
    await expect.poll(() => heard).toEqual(["newer", "old", "answered"]);

    relay.relay.down = true;
    relay.relay.dropConnections();
    await expect.poll(() => states).toContain("lost");
    const missed = Array.from({ length: 12 }, (_, i) => `written in a tunnel ${i}`);
    // Put into the store only, as if written while nobody was connected. The dates lie before
    // everything heard so far, so asking from the newest known event onwards would not find them.
    for (const [i, content] of missed.entries()) relay.relay.stored.add(issue(now - 20_000 + i, content));
    relay.relay.down = false;

    await expect.poll(() => heard).toEqual(expect.arrayContaining(missed));
    // The first request after the return brings the newest 10 of 14 events: "newer", "old" and the
    // missed 11 down to 4. Number 4 is dated now - 19,996, where the next request goes on. Its
    // since is the newest event known before the loss, now - 1000, less a day of 86,400 seconds.
    expect(relay.requests()).toEqual([
      issues,
      [{ kinds: [1621], limit: 10 }],
      [{ kinds: [1621], until: now - 19_996, since: now - 87_400, limit: 500 }],
    ]);
    relay.relay.publish(issue(now - 4000, "signed long ago"));
    await expect.poll(() => heard).toContain("signed long ago");
    expect(states).toEqual(["asking", "told", "lost", "asking", "told"]);
  });

  it("misses nothing when it goes away again in the middle of its answer", async () => {
    const relay = await startRelay(issue(now - 9000, "before"));
    const { heard } = follow([relay]);
    await expect.poll(() => heard).toEqual(["before", "answered"]);
    for (const age of [8000, 10]) relay.relay.stored.add(issue(now - age, `${age}`));
    relay.relay.conduct.endOfStoredAfter = "never";
    // The answer after the first drop is cut to its newest event and its end is never announced.
    // The event aged 8000 is still owed although the newer one has arrived, and the second drop
    // must bring it.
    relay.relay.conduct.alterAnswer = (events) => events.slice(0, 1);
    relay.relay.dropConnections();
    await expect.poll(() => heard).toContain("10");
    relay.relay.conduct.endOfStoredAfter = 0;
    relay.relay.conduct.alterAnswer = undefined;
    relay.relay.dropConnections();
    await expect.poll(() => heard).toContain("8000");
  });

  it("misses nothing because of an event dated in the future", async () => {
    const relay = await startRelay(issue(now + 3600));
    const { heard, states } = follow([relay]);
    await expect.poll(() => states).toContain("told");
    // Twelve are more than one request with a limit of 10 can bring: its answer holds the future
    // event and the numbers 0 to 8, so 9 to 11 depend on the request for the rest.
    const missed = Array.from({ length: 12 }, (_, i) => `${i}`);
    for (const [i, content] of missed.entries()) relay.relay.stored.add(issue(now - i, content));
    relay.relay.dropConnections();
    await expect.poll(() => heard).toEqual(expect.arrayContaining(missed));
  });

  it("is awaited when it can't be reached at first, and doesn't hold up the others", async () => {
    const [relay, other] = [await startRelay(issue(now, "late")), await startRelay(issue(now, "early"))];
    relay.relay.down = true;
    // Ten seconds is longer than a poll waits by default, so "answered" must come from the first
    // relay being counted as lost and not from patience running out.
    const { heard, states } = follow([relay, other], { slowerRelaysMs: 10_000 });
    await expect.poll(() => heard).toEqual(["early", "answered"]);
    expect(states).toContain("lost");
    relay.relay.down = false;
    await expect.poll(() => heard).toEqual(["early", "answered", "late"]);
  });
});

describe("a relay that refuses", () => {
  it.each([
    { reason: "auth-required: sign in", report: "auth", requests: 1 },
    { reason: "restricted: members only", report: "permanent", requests: 1 },
    { reason: "error: database is busy", report: "closed", requests: 3 },
    { reason: "no reason at all", report: "closed", requests: 3 },
  ])("is given up after $requests requests when it says $reason", async ({ reason, report, requests }) => {
    const relay = await startRelay(issue(now));
    relay.relay.conduct.refuseRequest = () => reason;
    // Two retries after the first request make three in all. The two refusals that a retry
    // wouldn't change end it after one.
    const { heard, states, progress, state } = follow([relay], { retryCount: 2 });
    await expect.poll(() => state.ended).toBe(true);
    // Giving up counts as an answer for those who wait, though no event came.
    expect(heard).toEqual(["answered"]);
    // Equal reports appear once for each request because an "asking" lies between them, which is
    // filtered out here.
    expect(states.filter((state) => state !== "asking")).toEqual(Array(requests).fill(report));
    expect(relay.requests()).toHaveLength(requests);
    expect(progress.reading).toBe("unread");
  });

  it("is retried for as long as it takes once it has answered", async () => {
    const relay = await startRelay(issue(now));
    // One retry would allow two requests in all. More than five below show that the limit no
    // longer holds once the relay has answered.
    const { states } = follow([relay], { retryCount: 1 });
    await expect.poll(() => states).toContain("told");
    relay.relay.conduct.refuseRequest = () => "error: restarting";
    relay.relay.dropConnections();
    await expect.poll(() => relay.requests().length).toBeGreaterThan(5);
    relay.relay.conduct.refuseRequest = undefined;
    await expect.poll(() => states.at(-1)).toBe("told");
  });

  it("is asked ever more rarely when it ends each request after its stored events", async () => {
    const relay = await startRelay(issue(now));
    relay.relay.conduct.closeAnswered = "error: no live requests here";
    const attempts: number[] = [];
    // The push returns the new length of the list, so the waits are 1, 2, 3 ms and so on: they
    // grow, yet the test stays quick.
    const retryDelay = (_error: unknown, attempt: number) => timer(attempts.push(attempt));
    const { heard } = follow([relay], { retryDelay, retryCount: 1 });
    // The count goes on although each request was answered first. If an answer reset it, this
    // would read 1, 1, 1, and the pauses would never grow.
    await expect.poll(() => attempts.slice(0, 5)).toEqual([1, 2, 3, 4, 5]);
    relay.relay.stored.add(issue(now, "news"));
    await expect.poll(() => heard).toContain("news");
  });

  it("is asked without limits when it accepts none", async () => {
    const relay = await startRelay(issue(now - 10, "old"));
    const hasLimit = ({ limit }: Filter) => limit !== undefined;
    // The first request has no limit and passes. Only the one after the drop carries a limit, so
    // that one is refused and has to be repeated without it.
    relay.relay.conduct.refuseRequest = (filters) => (filters.some(hasLimit) ? "invalid: limit" : undefined);
    const { heard, states } = follow([relay]);
    await expect.poll(() => states).toContain("told");
    relay.relay.stored.add(issue(now, "missed"));
    relay.relay.dropConnections();
    await expect.poll(() => heard).toContain("missed");
  });

  it("gets the request again once it has accepted our answer to its challenge", async () => {
    const [own, foreign] = [await startRelay(issue(now, "members only")), await startRelay(issue(now))];
    // Only the first relay is on ada's list. Both would admit her, so the list alone decides where
    // she signs in.
    const relayList = ada.sign({ kind: 10002, tags: [["r", own.url]] });
    const store = new EventStore();
    store.add(relayList);
    const pool = startPool();
    const signEvent = vi.fn(async (template: EventTemplate) => ada.sign(template));
    authenticateRelays(pool, store, of({ id: "ada", pubkey: ada.pubkey, signEvent }));
    for (const { relay } of [own, foreign]) relay.conduct.admits = new Set([ada.pubkey]);

    const items: unknown[] = [];
    resilientRequest(pool, [own.url, foreign.url], issues).subscribe({
      next: (event) => items.push(event.content),
      complete: () => items.push("end"),
    });
    // The event of the foreign relay never arrives, yet the request ends: a relay that keeps
    // refusing doesn't hold it open.
    await expect.poll(() => items).toEqual(["members only", "end"]);
    expect(signEvent).toHaveBeenCalledOnce();
    // Without a sign-in there is no reason to ask again, so the foreign relay sees one request
    // only.
    expect(foreign.requests()).toHaveLength(1);
  });

  it("is left alone by every query after it complained of too many requests", async () => {
    const relay = await startRelay(issue(now));
    relay.relay.conduct.refuseRequest = () => "rate-limited: slow down";
    const first = follow([relay]);
    await expect.poll(() => first.states).toContain("rate-limited");
    expect(first.heard).toEqual(["answered"]); // nobody waits a minute for it
    expect(rateLimitCooldownRemaining(relay.url)).toBeGreaterThan(59_000);
    expect(rateLimitCooldownRemaining(relay.url)).toBeLessThanOrEqual(90_000);

    const second = follow([relay]); // another pool, the same relay
    await expect.poll(() => second.heard).toEqual(["answered"]);
    // The second query passes through "asking" but sends nothing, as the count of requests below
    // shows. The pause is kept by the relay's address, outside any pool.
    expect(second.states).toEqual(["asking", "rate-limited"]);
    expect(relay.requests()).toHaveLength(1);
  });
});

describe("the end of stored events", () => {
  it("is never made up for a relay that doesn't announce it", async () => {
    const [silent, quick] = [await startRelay(issue(now, "one")), await startRelay(issue(now, "two"))];
    silent.relay.conduct.endOfStoredAfter = "never";
    const { heard, progress } = follow([silent, quick], { slowerRelaysMs: 50 });
    // The silent relay has sent its event but no end. After 50 ms the wait for it is over, while
    // its own state stays short of up to date.
    await expect.poll(() => heard.at(-1)).toBe("answered"); // the others needn't wait for it
    expect([silent, quick].map(({ url }) => progress.isUpToDate(url))).toEqual([false, true]);
  });

  it("ends a one-shot request, which a relay may also end without it", async () => {
    const [answering, closing] = [await startRelay(issue(now, "one")), await startRelay()];
    // This relay closes the request without an end of stored events. The request completes only
    // when both relays are done, each in its own way.
    closing.relay.conduct.refuseRequest = () => "goodbye";
    const items: unknown[] = [];
    await new Promise<void>((resolve) =>
      resilientRequest(startPool(), [answering.url, closing.url], issues).subscribe({
        next: (event) => items.push(event.content),
        complete: resolve,
      }),
    );
    expect(items).toEqual(["one"]);
    await expect.poll(() => answering.openRequests().now).toBe(0);
  });
});

describe("older pages", () => {
  // The issues lie 10 seconds apart, so the tenth is dated now - 90, which is the until of a
  // second page.
  const many = (count: number) => Array.from({ length: count }, (_, i) => issue(now - i * 10, `${i}`));

  it("follow a full first page, once, before the relay counts as settled", async () => {
    // Nine events don't fill a page of ten, so nothing older is asked for. Ten fill it, and one
    // more request goes out although nothing older exists. With 40 it also stays at one, since
    // paginate: true means a single further page.
    for (const { stored, pages } of [
      { stored: 9, pages: 0 },
      { stored: 10, pages: 1 },
      { stored: 40, pages: 1 },
    ]) {
      const relay = await startRelay(...many(stored));
      relay.relay.conduct.maxPage = 10;
      const { heard } = follow([relay], { paginate: true, limit: 10 });
      await expect.poll(() => heard.at(-1)).toBe("answered");
      expect(relay.requests().slice(1)).toEqual(
        Array(pages).fill([{ kinds: [1621], until: now - 90, limit: 10 }]),
      );
    }
  });

  it("are all loaded when asked for", async () => {
    const relay = await startRelay(...many(35));
    relay.relay.conduct.maxPage = 10;
    const { heard } = follow([relay], { paginate: "all", limit: 10 });
    await expect.poll(() => heard.at(-1)).toBe("answered");
    // Each page repeats the oldest event of the one before, hence the set. The distinct counts
    // grow 10, 19, 28, 35, and the 1 is the "answered" mark.
    expect(new Set(heard).size).toBe(35 + 1);
  });

  it("are loaded one at a time on demand, until the history is exhausted", async () => {
    const relay = await startRelay(...many(25));
    relay.relay.conduct.maxPage = 10;
    const more = new Subject<void>();
    const { heard } = follow([relay], { manualPaginate$: more, limit: 10 });
    await expect.poll(() => heard.at(-1)).toBe("answered");
    const counts = [10, 19, 25, 25].map((count) => count + 1); // a page begins with the last one's oldest second
    for (const count of counts) {
      await expect.poll(() => new Set(heard).size).toBe(count);
      // The pause would reveal a page that nobody asked for, or a second one caused by the doubled
      // signal below.
      await new Promise((resolve) => setTimeout(resolve, 50));
      expect(new Set(heard).size).toBe(count);
      more.next();
      more.next(); // ignored while a page is loading
    }
    // The third page holds only 18 to 24, seven events, so the history ends there. The signals
    // after it may cost one more request at most.
    expect(relay.requests().length).toBeLessThanOrEqual(4);
  });

  it("don't skip the history of one filter because another one reaches further back", async () => {
    const rare = ada.sign({ kind: 30617, created_at: now - 1_000_000, tags: [["d", "x"]], content: "rare" });
    const relay = await startRelay(...many(30), rare);
    relay.relay.conduct.maxPage = 20;
    const { heard } = follow([relay], { paginate: true, limit: 20 }, [{ kinds: [1621] }, { kinds: [30617] }]);
    await expect.poll(() => heard.at(-1)).toBe("answered");
    // The first answer holds 20 issues and the rare event from a million seconds ago. Were the
    // next page to start at the oldest event of the whole answer, the other 10 issues would be
    // skipped. The last 1 is the "answered" mark.
    expect(new Set(heard).size).toBe(30 + 1 + 1);
  });
});

it("fills the gap when the app returns from the background, on a connection that looks alive", async () => {
  const leaveFor = (ms: number) => {
    const left = Date.now();
    // The code under test must read the clock once when the page hides and once when it shows
    // again, as the two values are used up in that order. After that the real clock is back.
    vi.spyOn(Date, "now")
      .mockReturnValueOnce(left)
      .mockReturnValueOnce(left + ms);
    page.visibilityState = "hidden";
    page.dispatchEvent(new Event("visibilitychange"));
    page.visibilityState = "visible";
    page.dispatchEvent(new Event("visibilitychange"));
  };
  const relay = await startRelay(issue(now - 1000, "before"));
  const { heard, states } = follow([relay]);
  await expect.poll(() => heard).toEqual(["before", "answered"]);
  relay.relay.stored.add(issue(now - 500, "missed")); // stored, but never sent to anyone

  leaveFor(2_000);
  leaveFor(3_000);
  // Two seconds away cause no request, three do. The new request reaches back beyond the last
  // known event, so "before" is heard again: repeats are passed on and not removed here.
  await expect.poll(() => heard).toEqual(["before", "answered", "missed", "before"]);
  expect(relay.requests()).toHaveLength(2);
  // No "lost" in between: the gap is filled although the connection never broke.
  await expect.poll(() => states).toEqual(["asking", "told", "asking", "told"]);
});

it("starts and stops relays as their list changes", async () => {
  const [first, second] = [await startRelay(issue(now, "one")), await startRelay(issue(now, "two"))];
  const relays = new BehaviorSubject([first.url]);
  const heard: string[] = [];
  const subscription = resilientSubscription(startPool(), relays, issues).subscribe((event) =>
    heard.push(event.content),
  );
  await expect.poll(() => heard).toEqual(["one"]);
  // The second relay is written with a closing slash here and without one below, and must count as
  // the same relay. The last two entries are no relay addresses and are passed over without an
  // error.
  relays.next([`${second.url}/`, first.url, "https://example.org", "nonsense"]);
  await expect.poll(() => heard).toEqual(["one", "two"]);
  relays.next([second.url]);
  await expect.poll(() => first.openRequests().now).toBe(0);
  // One request each: the first relay wasn't asked again when the list grew, nor the second when
  // the list shrank and its spelling changed.
  expect([first.requests().length, second.requests().length]).toEqual([1, 1]);
  subscription.unsubscribe();
});
