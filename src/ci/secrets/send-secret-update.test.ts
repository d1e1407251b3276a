/*
 * Runs the sending of secrets against local test relays, and checks how a delivered update is
 * later found confirmed in a coordinator's status. Signed advertisements and statuses are built by
 * small helpers, so each test varies just times, relays or held secrets. The sender remembers the
 * last update time for each coordinator in module state, and all tests share one coordinator, so a
 * send in one test pushes up the time of sends in later ones. The last test opens no relay and
 * works on a receipt written by hand.
 */
import type { ISigner } from "applesauce-signers";
import { afterEach, expect, it } from "vitest";
import { CiCoordinatorAdvertisement, CiRepositoryStatus } from "@/events/ci/coordinator-records";
import { unixNow } from "@/lib/newest-first";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { startRelay } from "@/nostr/test-relays";
import { type Person, person } from "../../../world/people";
import { isSecretChangeConfirmed, withDeliveredUpdate } from "./pending-secret-changes";
import { type CiSecretUpdateReceipt, sendCiSecretUpdate } from "./send-secret-update";

const [ada, ben, coordinator, recipient] = [person("ada"), person("ben"), person("ci"), person("ci secrets")];
const signerOf = ({ pubkey, sign }: Person): ISigner => ({
  getPublicKey: async () => pubkey,
  signEvent: async (template) => sign(template),
});
/**
 * Shared by advertisements and statuses, so both describe the same runners.
 */
const runners = [
  ["W", "linux"],
  ["R", "linux:x64"],
];

/**
 * The lifetime counts from created_at and not from now: created 60 seconds ago with 60 seconds to
 * live, it expires at this very moment.
 */
function advertise(relays: string[], created_at = unixNow(), seconds = 600): CiCoordinatorAdvertisement {
  const tags = [
    ["M", "open"],
    ["X", "automatic"],
    ["expiration", String(created_at + seconds)],
    ["secrets-key", "nip44-v2", recipient.pubkey, ...relays],
    ...runners,
  ];
  return new CiCoordinatorAdvertisement(coordinator.sign({ kind: 19843, created_at, tags }));
}

/** What the coordinator says that it holds. */
const reportOf = (created_at: number, ...secrets: string[][]) =>
  new CiRepositoryStatus(
    coordinator.sign({
      kind: 39844,
      created_at,
      tags: [
        ["d", "x"],
        ["a", "x"],
        ["s", "acting"],
        ["expiration", String(created_at + 60)],
        ...runners,
        ...secrets.map((secret) => ["secret", ...secret]),
      ],
    }),
  );

/**
 * The author stays ada whoever signs, which lets a test pass a signer that doesn't match.
 */
const send = (advertisement: CiCoordinatorAdvertisement, signer = ada) =>
  sendCiSecretUpdate({
    signer: signerOf(signer),
    author: ada.pubkey,
    repositoryCoordinate: `30617:${ada.pubkey}:hedgerow`,
    repositoryRelayHint: undefined,
    advertisement,
    set: new Map([["TOKEN", "hunter2"]]),
    remove: ["OLD"],
  });

// The pool is shared with the code under test, so connections would otherwise last into the next
// test.
afterEach(() => relayPool.close());

it("reaches the inboxes and nobody else, and counts as delivered once one of them takes it", async () => {
  // The refusing relay is listed first below, so a refusal must not keep the update from the next
  // relay.
  const [taking, refusing] = [await startRelay(), await startRelay()];
  refusing.relay.conduct.answerEvent = () => ({ accepted: false, message: "blocked: full" });
  // The update takes the later of the local time and the advertisement's, here 100 seconds ahead
  // of the local clock.
  const ahead = unixNow() + 100;
  const receipt = await send(advertise([refusing.url, taking.url], ahead));
  expect(receipt).toMatchObject({
    createdAt: ahead,
    setNames: ["TOKEN"],
    removeNames: ["OLD"],
    acceptedRelays: [taking.url],
    attemptedRelays: [refusing.url, taking.url],
  });
  expect(eventStore.getEvent(receipt.eventId)).toBeUndefined();
  // This send is dated at least one second after the first, so about 101 seconds ahead, which
  // still lies within the 600 seconds of the new advertisement.
  await expect(send(advertise([refusing.url]))).rejects.toThrow(
    "No secret inbox accepted the update: blocked: full",
  );
});

it("can be told from the one before, also while the coordinator's clock is ahead", async () => {
  const { url } = await startRelay();
  const advertisement = advertise([url], unixNow() + 200);
  // Sent one after the other with one advertisement, they get times that differ by one second: the
  // second takes the first's time plus one.
  const [first, second] = [await send(advertisement), await send(advertisement)];
  // The status holds the secret with the time of the first update, so the second must remain
  // unconfirmed. Removals are emptied below to leave TOKEN as the one change to follow.
  const held = ["TOKEN", ada.pubkey, String(first.createdAt)];
  const isConfirmed = (receipt: CiSecretUpdateReceipt) =>
    withDeliveredUpdate([], { ...receipt, removeNames: [] }, undefined).every((change) =>
      isSecretChangeConfirmed(change, reportOf(first.createdAt + 60, held)),
    );
  expect([first, second].map(isConfirmed)).toEqual([true, false]);
});

it("is not sent under another name, nor to a recipient whose time is over", async () => {
  const { relay, url } = await startRelay();
  // The mismatch shows once the event is signed, which is still before it is published.
  await expect(send(advertise([url]), ben)).rejects.toThrow("does not match the repository maintainer");
  await expect(send(advertise([url], unixNow() - 60, 60))).rejects.toThrow("recipient has expired");
  // Both failures come before publishing, so the relay received no frame at all.
  expect(relay.frames).toEqual([]);
});

it("counts as done when a later status of the coordinator says so", () => {
  const receipt: CiSecretUpdateReceipt = {
    eventId: "e",
    author: ada.pubkey,
    createdAt: 100,
    setNames: ["TOKEN"],
    removeNames: ["OLD"],
    acceptedRelays: [],
    attemptedRelays: [],
  };
  const baseline = reportOf(100);
  // The baseline is the status known at delivery; a change can be confirmed just by a status newer
  // than it.
  const changes = withDeliveredUpdate([], receipt, baseline.event);
  const pendingAfter = (latest: CiRepositoryStatus) =>
    changes.filter((change) => !isSecretChangeConfirmed(change, latest)).map(({ name }) => name);
  expect(pendingAfter(baseline)).toEqual(["TOKEN", "OLD"]);
  // OLD is missing from this status too, but a status older than the baseline proves no removal.
  expect(pendingAfter(reportOf(99))).toEqual(["TOKEN", "OLD"]);
  // A TOKEN set by somebody else doesn't count, even with a later time, and OLD is still listed.
  expect(pendingAfter(reportOf(101, ["TOKEN", ben.pubkey, "101"], ["OLD"]))).toEqual(["TOKEN", "OLD"]);
  // Time 99 is before the update's 100, so TOKEN is still the earlier value, while the absence of
  // OLD confirms its removal.
  expect(pendingAfter(reportOf(101, ["TOKEN", ada.pubkey, "99"]))).toEqual(["TOKEN"]);
  expect(pendingAfter(reportOf(101, ["TOKEN", ada.pubkey, "100"]))).toEqual([]);
  // The status from 101 is older than the update's own time of 900. It still confirms, since it is
  // measured against the baseline from 100 and names the update's time for TOKEN.
  const datedAhead = withDeliveredUpdate([], { ...receipt, createdAt: 900 }, baseline.event);
  const prompt = reportOf(101, ["TOKEN", ada.pubkey, "900"]);
  expect(datedAhead.every((change) => isSecretChangeConfirmed(change, prompt))).toBe(true);

  // A new update for a name takes the place of the pending change to that name: removing OLD
  // becomes setting it, and TOKEN stays pending.
  const replaced = withDeliveredUpdate(
    changes,
    { ...receipt, setNames: ["OLD"], removeNames: [] },
    undefined,
  );
  expect(replaced.map(({ name, operation }) => `${operation} ${name}`)).toEqual(["set TOKEN", "set OLD"]);
});
