/*
 * Runs authenticateRelays against a relay opened anew for each test. A test starts with a
 * challenge already received and no account, then feeds accounts through active$ and relay lists
 * through the event store, and reads the outcome from state, which watchAuthentication keeps
 * current. Pool, store and private registry are shared by all tests here, so what one leaves in
 * them has to go before the next.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Relay } from "applesauce-relay";
import { BehaviorSubject, type Subscription } from "rxjs";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import { clearPrivateRegistry, setPrivateListRelays } from "@/device/private-repository-registry";
import { type LoneRelay, openLoneRelay } from "../../world/lone-relay";
import { type Person, person } from "../../world/people";
import { eventStore } from "./event-store";
import {
  type AuthenticationState,
  authenticateRelays,
  type RelayAccount,
  watchAuthentication,
} from "./relay-authentication";
import { relayPool } from "./relay-pool";
import { queryRelayToCompletion } from "./subscriptions/query-to-completion";

vi.stubGlobal("WebSocket", WebSocket);
vi.stubGlobal("CloseEvent", Event);
const ada = person("ada");
const ben = person("ben");
const accountOf = (someone: Person): RelayAccount => ({
  id: someone.name,
  pubkey: someone.pubkey,
  signEvent: async (template) => someone.sign(template),
});
const listRelay = (someone: Person, url: string) =>
  eventStore.add(someone.sign({ kind: 10002, tags: [["r", `${url}/`, "read"]] }));

let lone: LoneRelay;
let relay: Relay;
let active$: BehaviorSubject<RelayAccount | undefined>;
let running: Subscription;
let state: AuthenticationState;

beforeEach(async () => {
  lone = await openLoneRelay();
  // Ada alone is admitted, so an answer that Ben signs ends as "failed".
  lone.relay.conduct.admits = new Set([ada.pubkey]);
  active$ = new BehaviorSubject<RelayAccount | undefined>(undefined);
  running = authenticateRelays(relayPool, eventStore, active$);
  relay = relayPool.relay(lone.url);
  running.add(watchAuthentication(relay).subscribe((next) => (state = next)));
  // A request makes the pool connect, and the connection brings the challenge. Waiting for it puts
  // every test in the position of a challenge that came before the account.
  running.add(relay.req({ kinds: [1] }).subscribe({ error: () => {} }));
  await vi.waitFor(() => expect(relay.challenge).not.toBeNull());
});
afterEach(async () => {
  running.unsubscribe();
  relayPool.close();
  clearPrivateRegistry();
  eventStore.removeByFilters({ kinds: [10002] });
  await lone.close();
});

test("a challenge that came too early is answered once account and relay list are known, and after a reconnect", async () => {
  expect(state).toBe("none");
  active$.next(accountOf(ada));
  // The account is known but names no relays yet, so there is no answerer.
  expect(state).toBe("none");
  listRelay(ada, lone.url);
  // The store passes the list on at once, so this needs no waiting; only the relay's word does.
  expect(state).toBe("pending");
  await vi.waitFor(() => expect(state).toBe("accepted"));
  lone.relay.dropConnections();
  // The lost connection takes its challenge along while the answerer stays, which makes it
  // "pending" and not "none". The next request brings a new connection with a challenge of its
  // own.
  await vi.waitFor(() => expect(state).toBe("pending"));
  running.add(relay.req({ kinds: [1] }).subscribe({ error: () => {} }));
  await vi.waitFor(() => expect(state).toBe("accepted"));
});

test("only the account's own relays learn who is there", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  listRelay(ben, lone.url);
  // Ada has no relay list here, so the challenge at hand must stay unanswered during her turn.
  active$.next(accountOf(ada));
  active$.next(accountOf(ben));
  await vi.waitFor(() => expect(state).toBe("failed")); // ben is no member here
  expect(lone.relay.heard(ben.pubkey)).toBe(true);
  expect(lone.relay.heard(ada.pubkey)).toBe(false);
});

test("whoever comes after somebody who signed in gets a connection of their own", async () => {
  listRelay(ada, lone.url);
  active$.next(accountOf(ada));
  await vi.waitFor(() => expect(state).toBe("accepted"));
  // The relay still takes this connection for Ada's. With no answerer left, it is ended, and the
  // next request opens the second one.
  active$.next(undefined);
  running.add(relay.req({ kinds: [2] }).subscribe({ error: () => {} }));
  // The number of the connection for each frame that contains the text, so [2] below means one
  // such frame, on the second connection.
  const connectionsWith = (text: string) =>
    lone.relay.frames.flatMap(({ text: sent, connection }) => (sent.includes(text) ? connection : []));
  await vi.waitFor(() => expect(connectionsWith('"kinds":[2]')).toEqual([2]));
  expect(new Set(connectionsWith(ada.pubkey))).toEqual(new Set([1]));
});

test("a private relay does not stay connected when the account changes while it signs", async () => {
  // Replaced by the promise's resolve once the signer is asked, so the test decides when the
  // signature arrives.
  let sign = (_: NostrEvent) => {};
  const slow = { ...accountOf(ada), signEvent: () => new Promise<NostrEvent>((resolve) => (sign = resolve)) };
  active$.next(slow);
  setPrivateListRelays(slow.id, slow.pubkey, 1, [lone.url]);
  expect(state).toBe("pending");
  active$.next(accountOf(ben));
  // The change to Ben drops the result of the running answer but doesn't stop it. Only its check
  // after signing removes the relay and keeps the signature from being sent.
  sign(ada.sign({ kind: 22242 }));
  await vi.waitFor(() => expect(relayPool.relays.has(lone.url)).toBe(false));
  expect(lone.relay.heard(ada.pubkey)).toBe(false);
});

test("a relay isn't late while a person is asked to sign in to it", async () => {
  listRelay(ada, lone.url);
  // Takes 400 ms, twice the 200 given to the query below, which must complete all the same.
  const signEvent: RelayAccount["signEvent"] = async (template) => {
    await new Promise((approved) => setTimeout(approved, 400));
    return ada.sign(template);
  };
  active$.next({ ...accountOf(ada), signEvent });
  expect(await queryRelayToCompletion(relayPool, lone.url, [{ kinds: [1] }], 200)).toMatchObject({
    complete: true,
  });
  // By now the account is signed in, so nothing excuses the delay any more and the query ends
  // incomplete.
  lone.relay.conduct.endOfStoredAfter = "never";
  expect(await queryRelayToCompletion(relayPool, lone.url, [{ kinds: [2] }], 200)).toMatchObject({
    complete: false,
  });
});
