/*
 * Sends signed events to relays started inside the test, whose conduct each test scripts, and
 * checks what comes back: the answer of one relay, retries after a lost connection, the rule that
 * one GRASP relay is enough, and the stricter rule for private repositories. Sending goes through
 * the shared relay pool, to which the account is wired once for the whole module. The pool is
 * closed and the private registry cleared after each test, while the event store keeps what was
 * added.
 */
import { BehaviorSubject, firstValueFrom } from "rxjs";
import { afterEach, expect, test } from "vitest";
import {
  addPrivateHintRelay,
  clearPrivateRegistry,
  isPrivateEventId,
  setPrivateCoordinateRelays,
  setPrivateRelayAccountContext,
} from "@/device/private-repository-registry";
import { hurryTimers } from "@/lib/test-clock";
import { person } from "../../../world/people";
import { eventStore } from "../event-store";
import { authenticateRelays, type RelayAccount } from "../relay-authentication";
import { relayPool } from "../relay-pool";
import { startRelay } from "../test-relays";
import { publishPrivateRepositoryEvent } from "./private-publication";
import { publishStateToGraspRelays, publishToGraspRelays, sendToRelay } from "./publish-to-each-relay";

const ada = person("ada");
const account: RelayAccount = { id: "ada", pubkey: ada.pubkey, signEvent: (template) => ada.sign(template) };
// sendToRelay doesn't sign in by itself: on an "auth-required:" answer it waits for the outcome of
// this authentication, and sends the event again only if that is "accepted".
authenticateRelays(relayPool, eventStore, new BehaviorSubject(account));
const send = (url: string) => firstValueFrom(sendToRelay(url, ada.sign({ kind: 1 })));

afterEach(() => {
  relayPool.close();
  clearPrivateRegistry();
});

test("a relay of one's own gets the event once it knows who is there; others hear nothing of it", async () => {
  const [own, foreign] = [await startRelay(), await startRelay()];
  own.relay.conduct.admits = foreign.relay.conduct.admits = "any key";
  // Her relay list is what tells the two relays apart: own is named in it and gets proof of who is
  // there, foreign is not.
  eventStore.add(ada.sign({ kind: 10002, tags: [["r", own.url]] }));
  expect(await send(own.url)).toMatchObject({ ok: true });
  expect(await send(foreign.url)).toMatchObject({
    ok: false,
    message: expect.stringMatching("^auth-required:"),
  });
  // A second try on a relay already met ends the same way, because any state but "accepted" gives
  // back the refusal.
  expect(await send(foreign.url)).toMatchObject({
    ok: false,
    message: expect.stringMatching("^auth-required:"),
  });
  expect(foreign.relay.heard("AUTH")).toBe(false);
});

test("a relay that is away says so, and is there again for the next event without a wait", async () => {
  const { relay, url } = await startRelay();
  relay.down = true;
  expect(await send(url)).toEqual({
    from: url,
    ok: false,
    message: "WebSocket connection failed",
    failure: "transport",
  });
  relay.down = false;
  expect(await send(url)).toMatchObject({ ok: true });
  // No connection is tried here: the address fails isWebSocketUrl, which is reported as a
  // transport failure too.
  expect(await send("https://relay.example")).toMatchObject({ ok: false, failure: "transport" });
});

test("a connection lost while publishing is tried again, also when the relay had the event by then", async () => {
  const { relay, url } = await startRelay();
  let dropped = false;
  // On the first call the connections drop without an answer, which sendToRelay reports as a
  // transport failure, so publishToEachRelay tries again after a second. On the second call the
  // relay refuses a duplicate, which is turned into ok: true.
  relay.conduct.answerEvent = () => {
    if (dropped) return { accepted: false, message: "duplicate: have it" };
    dropped = true;
    relay.dropConnections();
    return "silence";
  };
  const answers = await publishStateToGraspRelays(ada.sign({ kind: 30618 }), [url]);
  expect(answers).toMatchObject([{ from: url, ok: true }]);
});

test("one GRASP relay is enough, and none is a failure that names each reason", async () => {
  hurryTimers();
  const [a, b, silent] = [await startRelay(), await startRelay(), await startRelay()];
  silent.relay.conduct.answerEvent = () => "silence";
  a.relay.conduct.answerEvent = () => ({ accepted: false, message: "invalid: no such owner" });
  const event = ada.sign({ kind: 30618 });
  // b accepts, so isTaken becomes true and silent gets at most STRAGGLERS_MS more before the
  // promise resolves; that a refuses does no harm.
  await publishToGraspRelays(event, [a.url, silent.url, b.url]); // which doesn't wait for the silent one for ever
  b.relay.conduct.answerEvent = () => ({ accepted: false, message: "" });
  await expect(publishToGraspRelays(event, [a.url, b.url])).rejects.toThrow(
    `All Grasp relays rejected the event: ${a.url}: invalid: no such owner; ${b.url}: rejected`,
  );
  await expect(publishToGraspRelays(event, [])).rejects.toThrow("No Grasp relay URLs provided");
});

test("a private event goes to every relay of its repository or fails, and only in its author's session", async () => {
  const [a, b] = [await startRelay(), await startRelay()];
  const coordinate = `30617:${ada.pubkey}:vault` as const;
  const issue = ada.sign({ kind: 1621, tags: [["a", coordinate]] });
  const publish = (event = issue) => publishPrivateRepositoryEvent(event, [coordinate]);

  await expect(publish()).rejects.toThrow(`No admitted private relay is available for ${coordinate}`);
  setPrivateCoordinateRelays([coordinate], [a.url, b.url]);
  await expect(publish()).rejects.toThrow("The active account no longer owns this private relay session");
  setPrivateRelayAccountContext(account.id, ada.pubkey, 1);
  for (const { url } of [a, b]) addPrivateHintRelay(account.id, ada.pubkey, 1, url);
  await expect(publish(ada.sign({ kind: 7 }))).rejects.toThrow("Event kind 7 is not enabled");
  await expect(publish(person("ben").sign({ kind: 1621 }))).rejects.toThrow("no longer owns");
  // The refusals so far came before anything was sent: relay a has not seen a single frame.
  expect(a.relay.frames).toEqual([]);

  await publish();
  expect([a, b].map(({ relay }) => relay.heard(issue.id))).toEqual([true, true]);
  expect(isPrivateEventId(issue.id)).toBe(true);
  // The account changes while the relay is answering, so checking the session before the send is
  // not enough to make this fail.
  a.relay.conduct.answerEvent = () => void setPrivateRelayAccountContext("ben", person("ben").pubkey, 2);
  await expect(publish()).rejects.toThrow("no longer owns"); // the next account must not be shown it
  setPrivateRelayAccountContext(account.id, ada.pubkey, 1);
  for (const { url } of [a, b]) addPrivateHintRelay(account.id, ada.pubkey, 1, url);
  a.relay.conduct.answerEvent = undefined;
  // One refusal out of two fails the whole publication here, unlike in publishToGraspRelays.
  b.relay.conduct.answerEvent = () => ({ accepted: false, message: "restricted: full" });
  await expect(publish()).rejects.toThrow(`these relays did not confirm it: ${b.url} (restricted: full)`);
  b.relay.conduct.answerEvent = () => ({ accepted: false, message: "duplicate: have it" });
  await publish();
});
