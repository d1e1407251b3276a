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
import type { RelayLifecycleEvent } from "./one-relay-subscription";
import { rateLimitCooldownRemaining } from "./when-to-ask-again";

const ada = person("ada");
const now = unixNow();
const issue = (created_at: number, content = "") => ada.sign({ kind: 1621, created_at, content });
const issues = [{ kinds: [1621] }];

// An Android page, there before anything listens to it.
const page = vi.hoisted(() => {
  const page = Object.assign(new EventTarget(), { visibilityState: "visible" });
  vi.stubGlobal("document", page);
  vi.stubGlobal("navigator", { userAgent: "Android" });
  return page;
});

/** Follows all issues on the relays and notes what comes. */
function follow(relays: TestRelay[], options: ResilientSubscriptionOptions = {}, filters = issues) {
  const heard: string[] = [];
  const reports: RelayLifecycleEvent[] = [];
  const state = { ended: false };
  const subscription = resilientSubscription(
    startPool(),
    relays.map(({ url }) => url),
    filters,
    { retryDelay: 20, onRelayLifecycle: (report) => reports.push(report), ...options },
  ).subscribe({
    next: (item) => heard.push(item === "EOSE" ? item : item.content),
    complete: () => {
      state.ended = true;
    },
  });
  const phases = () => reports.map(({ phase, reason }) => (reason ? `${phase}: ${reason}` : phase));
  return { heard, reports, phases, state, stop: () => subscription.unsubscribe() };
}

describe("a relay that goes away", () => {
  it("is asked for what it missed, and only for that, once it is back", async () => {
    const relay = await startRelay(issue(now - 5000, "old"), issue(now - 1000, "newer"));
    const { heard, phases, stop } = follow([relay]);
    await expect.poll(() => heard).toEqual(["newer", "old", "EOSE"]);

    relay.relay.down = true;
    relay.relay.dropConnections();
    await expect.poll(phases).toContain("unavailable: transport");
    const missed = Array.from({ length: 12 }, (_, i) => `written in a tunnel ${i}`);
    for (const [i, content] of missed.entries()) relay.relay.stored.add(issue(now - 20_000 + i, content));
    relay.relay.down = false;

    await expect.poll(() => heard).toEqual(expect.arrayContaining(missed));
    expect(relay.requests()).toEqual([
      issues,
      [{ kinds: [1621], limit: 10 }],
      [{ kinds: [1621], until: now - 19_996, since: now - 87_400, limit: 500 }],
    ]);
    relay.relay.publish(issue(now - 4000, "signed long ago"));
    await expect.poll(() => heard).toContain("signed long ago");
    expect(phases()).toEqual(["initial", "covered", "unavailable: transport", "initial", "covered"]);
    stop();
    expect(phases().at(-1)).toBe("stopped");
  });

  it("misses nothing when it goes away again in the middle of its answer", async () => {
    const relay = await startRelay(issue(now - 9000, "before"));
    const { heard } = follow([relay]);
    await expect.poll(() => heard).toEqual(["before", "EOSE"]);
    for (const age of [8000, 10]) relay.relay.stored.add(issue(now - age, `${age}`));
    relay.relay.conduct.endOfStoredAfter = "never";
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
    const { heard, phases } = follow([relay]);
    await expect.poll(phases).toContain("covered");
    const missed = Array.from({ length: 12 }, (_, i) => `${i}`);
    for (const [i, content] of missed.entries()) relay.relay.stored.add(issue(now - i, content));
    relay.relay.dropConnections();
    await expect.poll(() => heard).toEqual(expect.arrayContaining(missed));
  });

  it("is awaited when it can't be reached at first, and doesn't hold up the others", async () => {
    const [relay, other] = [await startRelay(issue(now, "late")), await startRelay(issue(now, "early"))];
    relay.relay.down = true;
    const { heard, phases } = follow([relay, other], { settleTime: 10_000 });
    await expect.poll(() => heard).toEqual(["early", "EOSE"]);
    expect(phases()).toContain("unavailable: transport");
    relay.relay.down = false;
    await expect.poll(() => heard).toEqual(["early", "EOSE", "late"]);
  });
});

describe("a relay that refuses", () => {
  it.each([
    { reason: "auth-required: sign in", report: "unavailable: auth", requests: 1 },
    { reason: "restricted: members only", report: "unavailable: permanent", requests: 1 },
    { reason: "error: database is busy", report: "unavailable: closed", requests: 3 },
    { reason: "no reason at all", report: "unavailable: closed", requests: 3 },
  ])("is given up after $requests requests when it says $reason", async ({ reason, report, requests }) => {
    const relay = await startRelay(issue(now));
    relay.relay.conduct.refuseRequest = () => reason;
    const onRelayError = vi.fn();
    const { heard, phases, state } = follow([relay], { retryCount: 2, onRelayError });
    await expect.poll(() => state.ended).toBe(true);
    expect(heard).toEqual(["EOSE"]);
    expect(phases().filter((phase) => phase !== "initial")).toEqual(Array(requests + 1).fill(report));
    expect(relay.requests()).toHaveLength(requests);
    expect(onRelayError).toHaveBeenCalledOnce();
  });

  it("is retried for as long as it takes once it has answered", async () => {
    const relay = await startRelay(issue(now));
    const { phases } = follow([relay], { retryCount: 1 });
    await expect.poll(phases).toContain("covered");
    relay.relay.conduct.refuseRequest = () => "error: restarting";
    relay.relay.dropConnections();
    await expect.poll(() => relay.requests().length).toBeGreaterThan(5);
    relay.relay.conduct.refuseRequest = undefined;
    await expect.poll(() => phases().at(-1)).toBe("covered");
  });

  it("is asked ever more rarely when it ends each request after its stored events", async () => {
    const relay = await startRelay(issue(now));
    relay.relay.conduct.closeAnswered = "error: no live requests here";
    const attempts: number[] = [];
    const retryDelay = (_error: unknown, attempt: number) => timer(attempts.push(attempt));
    const { heard } = follow([relay], { retryDelay, retryCount: 1 });
    await expect.poll(() => attempts.slice(0, 5)).toEqual([1, 2, 3, 4, 5]);
    relay.relay.stored.add(issue(now, "news"));
    await expect.poll(() => heard).toContain("news");
  });

  it("is asked without limits when it accepts none", async () => {
    const relay = await startRelay(issue(now - 10, "old"));
    const hasLimit = ({ limit }: Filter) => limit !== undefined;
    relay.relay.conduct.refuseRequest = (filters) => (filters.some(hasLimit) ? "invalid: limit" : undefined);
    const { heard, phases } = follow([relay]);
    await expect.poll(phases).toContain("covered");
    relay.relay.stored.add(issue(now, "missed"));
    relay.relay.dropConnections();
    await expect.poll(() => heard).toContain("missed");
  });

  it("gets the request again once it has accepted our answer to its challenge", async () => {
    const [own, foreign] = [await startRelay(issue(now, "members only")), await startRelay(issue(now))];
    const relayList = ada.sign({ kind: 10002, tags: [["r", own.url]] });
    const store = new EventStore();
    store.add(relayList);
    const pool = startPool();
    const signEvent = vi.fn(async (template: EventTemplate) => ada.sign(template));
    authenticateRelays(pool, store, of({ id: "ada", pubkey: ada.pubkey, signEvent }));
    for (const { relay } of [own, foreign]) relay.conduct.admits = new Set([ada.pubkey]);

    const items: unknown[] = [];
    resilientRequest(pool, [own.url, foreign.url], issues).subscribe((item) =>
      items.push(item === "EOSE" ? item : item.content),
    );
    await expect.poll(() => items).toEqual(["members only", "EOSE"]);
    expect(signEvent).toHaveBeenCalledOnce();
    expect(foreign.requests()).toHaveLength(1);
  });

  it("is left alone by every query after it complained of too many requests", async () => {
    const relay = await startRelay(issue(now));
    relay.relay.conduct.refuseRequest = () => "rate-limited: slow down";
    const first = follow([relay]);
    await expect.poll(first.phases).toContain("unavailable: rate-limited");
    expect(first.heard).toEqual(["EOSE"]); // nobody waits a minute for it
    expect(rateLimitCooldownRemaining(relay.url)).toBeGreaterThan(59_000);
    expect(rateLimitCooldownRemaining(relay.url)).toBeLessThanOrEqual(90_000);

    const second = follow([relay]); // another pool, the same relay
    await expect.poll(() => second.heard).toEqual(["EOSE"]);
    expect(second.phases()).toEqual(["unavailable: rate-limited"]);
    expect(relay.requests()).toHaveLength(1);
  });
});

describe("the end of stored events", () => {
  it("is never made up for a relay that doesn't announce it", async () => {
    const [silent, quick] = [await startRelay(issue(now, "one")), await startRelay(issue(now, "two"))];
    silent.relay.conduct.endOfStoredAfter = "never";
    const { heard, reports } = follow([silent, quick], { settleTime: 50 });
    await expect.poll(() => heard.at(-1)).toBe("EOSE"); // the others needn't wait for it
    const covered = reports.filter(({ phase }) => phase === "covered").map(({ relay }) => relay);
    expect(covered).toEqual([quick.url]);
  });

  it("ends a one-shot request, which a relay may also end without it", async () => {
    const [answering, closing] = [await startRelay(issue(now, "one")), await startRelay()];
    closing.relay.conduct.refuseRequest = () => "goodbye";
    const items: unknown[] = [];
    await new Promise<void>((resolve) =>
      resilientRequest(startPool(), [answering.url, closing.url], issues, { settleTime: 60_000 }).subscribe({
        next: (item) => items.push(item === "EOSE" ? item : item.content),
        complete: resolve,
      }),
    );
    expect(items).toEqual(["one", "EOSE"]);
    await expect.poll(() => answering.openRequests().now).toBe(0);
  });
});

describe("older pages", () => {
  const many = (count: number) => Array.from({ length: count }, (_, i) => issue(now - i * 10, `${i}`));

  it("follow a full first page, once, before the relay counts as settled", async () => {
    for (const { stored, pages } of [
      { stored: 9, pages: 0 },
      { stored: 10, pages: 1 },
      { stored: 40, pages: 1 },
    ]) {
      const relay = await startRelay(...many(stored));
      relay.relay.conduct.maxPage = 10;
      const { heard } = follow([relay], { paginate: true, limit: 10 });
      await expect.poll(() => heard.at(-1)).toBe("EOSE");
      expect(relay.requests().slice(1)).toEqual(
        Array(pages).fill([{ kinds: [1621], until: now - 90, limit: 10 }]),
      );
    }
  });

  it("are all loaded when asked for", async () => {
    const relay = await startRelay(...many(35));
    relay.relay.conduct.maxPage = 10;
    const { heard } = follow([relay], { paginate: "all", limit: 10 });
    await expect.poll(() => heard.at(-1)).toBe("EOSE");
    expect(new Set(heard).size).toBe(35 + 1);
  });

  it("are loaded one at a time on demand, until the history is exhausted", async () => {
    const relay = await startRelay(...many(25));
    relay.relay.conduct.maxPage = 10;
    const more = new Subject<void>();
    const { heard } = follow([relay], { manualPaginate$: more, limit: 10 });
    await expect.poll(() => heard.at(-1)).toBe("EOSE");
    const counts = [10, 19, 25, 25].map((count) => count + 1); // a page begins with the last one's oldest second
    for (const count of counts) {
      await expect.poll(() => new Set(heard).size).toBe(count);
      await new Promise((resolve) => setTimeout(resolve, 50));
      expect(new Set(heard).size).toBe(count);
      more.next();
      more.next(); // ignored while a page is loading
    }
    expect(relay.requests().length).toBeLessThanOrEqual(4);
  });

  it("don't skip the history of one filter because another one reaches further back", async () => {
    const rare = ada.sign({ kind: 30617, created_at: now - 1_000_000, tags: [["d", "x"]], content: "rare" });
    const relay = await startRelay(...many(30), rare);
    relay.relay.conduct.maxPage = 20;
    const { heard } = follow([relay], { paginate: true, limit: 20 }, [{ kinds: [1621] }, { kinds: [30617] }]);
    await expect.poll(() => heard.at(-1)).toBe("EOSE");
    expect(new Set(heard).size).toBe(30 + 1 + 1);
  });
});

it("fills the gap when the app returns from the background, on a connection that looks alive", async () => {
  const leaveFor = (ms: number) => {
    const left = Date.now();
    page.visibilityState = "hidden";
    page.dispatchEvent(new Event("visibilitychange"));
    vi.spyOn(Date, "now").mockReturnValueOnce(left + ms);
    page.visibilityState = "visible";
    page.dispatchEvent(new Event("visibilitychange"));
  };
  const relay = await startRelay(issue(now - 1000, "before"));
  const { heard, phases, reports } = follow([relay]);
  await expect.poll(() => heard).toEqual(["before", "EOSE"]);
  relay.relay.stored.add(issue(now - 500, "missed")); // stored, but never sent to anyone

  leaveFor(2_000);
  leaveFor(3_000);
  await expect.poll(() => heard).toEqual(["before", "EOSE", "missed", "before"]);
  expect(relay.requests()).toHaveLength(2);
  await expect.poll(phases).toEqual(["initial", "covered", "catching-up", "initial", "covered"]);
  expect(reports.at(-1)?.generation).toBe(reports.at(-2)?.generation);
});

it("starts and stops relays as their list changes", async () => {
  const [first, second] = [await startRelay(issue(now, "one")), await startRelay(issue(now, "two"))];
  const relays = new BehaviorSubject([first.url]);
  const heard: string[] = [];
  const subscription = resilientSubscription(startPool(), relays, issues, { settle: false }).subscribe(
    (item) => heard.push(item === "EOSE" ? item : item.content),
  );
  await expect.poll(() => heard).toEqual(["one"]);
  relays.next([`${second.url}/`, first.url, "https://example.org", "nonsense"]);
  await expect.poll(() => heard).toEqual(["one", "two"]);
  relays.next([second.url]);
  await expect.poll(() => first.openRequests().now).toBe(0);
  expect([first.requests().length, second.requests().length]).toEqual([1, 1]);
  subscription.unsubscribe();
});
