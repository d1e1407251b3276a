/*
 * Settles when a delivery is over, when it stops holding up another change of the members, and
 * which later announcement still contains an earlier one's roles. The cases start from one job
 * with two relays that has come back from a relay but has no verification time, and each overrides
 * just the fields it is about.
 */
import { expect, test } from "vitest";
import { A, announcement } from "@/events/authority/test-announcements";
import {
  deliveryResultChanges,
  isDelivered,
  isDeliveryOpen,
  type MaintainerAnnouncementDeliveryJob,
} from "./delivery-job";
import { keepsRoles } from "./kept-roles";

const [home, paid] = ["wss://home.example/", "wss://paid.example/"];

function job(changes: Partial<MaintainerAnnouncementDeliveryJob>): MaintainerAnnouncementDeliveryJob {
  return {
    key: "job",
    accountPubkey: A,
    invitationAnchor: A,
    dTag: "docs",
    announcement: announcement(A, "M A"),
    cloneUrls: [],
    relayUrls: [home, paid],
    confirmationRelayUrls: [home],
    deliveredRelayUrls: [],
    syncedCloneUrls: [],
    relayErrors: {},
    deliveryAttempt: 0,
    broadcastReceived: true,
    phase: "publishing",
    stateRefs: [],
    createdAt: 0,
    updatedAt: 0,
    ...changes,
  };
}

test("a delivery ends although one relay never takes it, and although nobody waited for its effect", () => {
  const after = (home: string, paid: string) => {
    // With the effect verified and no clone URLs, only the relays' answers decide. An empty
    // message stands for acceptance.
    const sent = job({ initialVerificationAt: 1 });
    const answers = [home, paid].map((message, position) => ({
      relayUrl: sent.relayUrls[position] ?? "",
      ok: message === "",
      message,
    }));
    // Merged over the job as the store would do it; the fixed time of 0 keeps the clock out of the
    // retry time.
    return isDelivered({ ...sent, ...deliveryResultChanges(sent, answers, 0) });
  };
  expect(after("", "")).toBe(true);
  expect(after("", "restricted: members only")).toBe(true);
  // A timeout is not a refusal for good, so this relay is still waited for.
  expect(after("", "timed out")).toBe(false);

  const unverified = job({ deliveredRelayUrls: [home, paid] });
  expect(isDelivered(unverified)).toBe(false); // the page may still find that it did something else
  expect(isDelivered({ ...unverified, isLeftAlone: true })).toBe(true);
});

test("a new maintainer may leave again before every git server has their copy", () => {
  // The git server is never marked as synced: that holds back isDelivered, but isDeliveryOpen
  // doesn't look at it. The job needs a current createdAt, since the default of 0 is past the
  // seven days and would close any job.
  const accepted = job({
    cloneUrls: ["https://slow.example/docs.git"],
    deliveredRelayUrls: [home, paid],
    initialVerificationAt: 1,
    createdAt: Date.now(),
  });
  expect([isDelivered(accepted), isDeliveryOpen(accepted)]).toEqual([false, false]);
  expect(isDeliveryOpen({ ...accepted, phase: "quarantined" })).toBe(true);
  // The second relay lacks it and has given no refusal, so it is still awaited.
  expect(isDeliveryOpen({ ...accepted, deliveredRelayUrls: [home] })).toBe(true);
});

test("a relay that is gone doesn't keep members from being changed again", () => {
  // One relay has it and the other has left no error. The third attempt in a row reaches the limit
  // of 3, which ends the waiting but not the delivery.
  const sent = job({ deliveredRelayUrls: [home], initialVerificationAt: 1, createdAt: Date.now() });
  expect(isDeliveryOpen({ ...sent, deliveryAttempt: 2 })).toBe(true);
  expect(isDeliveryOpen({ ...sent, deliveryAttempt: 3 })).toBe(false);
  expect(isDelivered({ ...sent, deliveryAttempt: 3 })).toBe(false);
});

// The first three later versions keep every record and add a member or an end. The fourth lacks B,
// and the fifth has lost the end of B's interval at 10.
test.each([
  ["M A | m B 10", "M A | m B 10 | m C 20", true],
  ["M A | m B 10", "M A | m B 10 20", true],
  ["M A | m B", "M A | m B 0 20", true],
  ["M A | m B 10", "M A | m C 20", false],
  ["M A | m B 0 10", "M A | m B | m C 20", false],
])("a later announcement than %s is %s: does it know the earlier one?", (earlier, later, isKept) => {
  expect(keepsRoles(announcement(A, earlier), announcement(A, later))).toBe(isKept);
});
