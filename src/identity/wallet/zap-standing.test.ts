/*
 * Checks when a zap receipt counts as confirmed, unproven or unread, with profiles put into the
 * event store and lightning services played by a stubbed fetch. Each visit loads the modules
 * afresh while the stored map lasts for the whole test, which is how one test acts out several
 * page loads. Answers arrive later than the first call, so the tests poll until they settle. The
 * list of asked hosts then shows which answers came from memory.
 */
import "fake-indexeddb/auto";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { EMPTY } from "rxjs";
import { beforeEach, expect, it, vi } from "vitest";
import { person } from "../../../world/people";
import { sampleZapReceipt } from "../../events/discussion/sample-zap";
import { sampleEvent } from "../../events/sample-event";

const [ada, ben, mallory] = [person("ada"), person("ben"), person("mallory")];
/**
 * Each key is one digit repeated 64 times, which passes the isHex64 check that fetchLnurlPayInfo
 * makes.
 */
const [adasService, bensService, nextService, forger] = ["1", "2", "3", "4"].map((digit) => digit.repeat(64));

/** The key that each host names for its receipts; others can't be reached. */
const services = new Map<string, string | undefined>();
/**
 * One entry for each request, so a host that is asked twice would appear twice.
 */
const asked: string[] = [];
/**
 * Plays localStorage. It is cleared between tests but not by visit, so a later visit finds what an
 * earlier one kept.
 */
const stored = new Map<string, string>();

beforeEach(() => {
  services.clear();
  asked.length = 0;
  stored.clear();
  // Keeps expected warnings out of the output, and lets the last test wait for one.
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => stored.set(key, text),
    removeItem: (key: string) => stored.delete(key),
  });
  vi.stubGlobal("fetch", async (url: URL) => {
    asked.push(url.hostname);
    const nostrPubkey = services.get(url.hostname);
    // A real fetch rejects with a TypeError too when a host can't be reached.
    if (!nostrPubkey) throw new TypeError("Failed to fetch");
    return Response.json({ callback: "https://pay.example/pay", allowsNostr: true, nostrPubkey });
  });
});

/** A visit to a page: the device keeps what it stored, and the profiles are those of now. */
async function visit(addresses: Record<string, string>) {
  // Comes before the imports, so they build a new event store and new state in memory.
  vi.resetModules();
  // The loader completes without an event, so findProfile sees only the profiles added below.
  vi.doMock("@/nostr/loaders/address-loaders", () => ({ quickAddressLoader: () => EMPTY }));
  const { eventStore } = await import("@/nostr/event-store");
  for (const [name, lud16] of Object.entries(addresses))
    eventStore.add(person(name).sign({ kind: 0, content: JSON.stringify({ lud16 }) }));
  // Imported after the same reset as the store above, so both share one eventStore.
  return (await import("./zap-standing")).zapStanding;
}

/**
 * Ada is the author and the zap tag names Ben, so both may receive zaps for this issue; Mallory
 * may not.
 */
const issue = sampleEvent({ kind: 1621, pubkey: ada.pubkey, tags: [["zap", ben.pubkey, "", "1"]] });

function receiptFor(recipient: string, signedBy: string | undefined): NostrEvent {
  const target = { id: issue.id, pubkey: recipient };
  const receipt = sampleZapReceipt({ sender: mallory.secretKey, target, millisats: 21_000 });
  // The key is replaced without signing anew, since these tests are about whose key a receipt
  // bears.
  return { ...receipt, pubkey: signedBy ?? "" };
}

it("takes only the word of the service that the recipient names, and asks it once", async () => {
  services.set("ada.example", adasService).set("ben.example", bensService).set("mallory.example", forger);
  const standing = await visit({
    ada: "a@ada.example",
    ben: "b@ben.example",
    mallory: "m@mallory.example",
  });
  const receipts = {
    toAuthor: receiptFor(ada.pubkey, adasService),
    toAuthorAgain: receiptFor(ada.pubkey, adasService),
    toSharer: receiptFor(ben.pubkey, bensService),
    forged: receiptFor(ada.pubkey, forger),
    // A real payment, which the author has nothing of: whoever owns both sides can make it as large as they like.
    toOneself: receiptFor(mallory.pubkey, forger),
  };
  const all = () =>
    Object.fromEntries(Object.entries(receipts).map(([name, receipt]) => [name, standing(receipt, issue)]));
  // This first round sets off the questions, and until a service has answered nothing may be
  // confirmed.
  expect(Object.values(all())).not.toContain("confirmed");
  await expect.poll(all).toEqual({
    toAuthor: "confirmed",
    toAuthorAgain: "confirmed",
    toSharer: "confirmed",
    forged: "unproven",
    toOneself: "unproven",
  });
  // Three receipts for Ada cost one request, and Mallory's host is not asked because the issue
  // doesn't name her. Sorted, as the order of the requests doesn't matter.
  expect(asked.sort()).toEqual(["ada.example", "ben.example"]);
});

it("goes on trusting the service that somebody had before, and asks nobody what the device remembers", async () => {
  services.set("ada.example", adasService).set("next.example", nextService);
  const [old, recent, forged] = [adasService, nextService, forger].map((key) => receiptFor(ada.pubkey, key));
  const standings = async (address: string) => {
    const standing = await visit({ ada: address });
    const all = () => [old, recent, forged].map((receipt) => receipt && standing(receipt, issue));
    await expect.poll(all).not.toContain("unread");
    return all();
  };
  // The second receipt bears the key of a service that Ada's profile doesn't name yet.
  expect(await standings("a@ada.example")).toEqual(["confirmed", "unproven", "unproven"]);
  // The new key is added to the known ones, so receipts by the former service stay confirmed.
  expect(await standings("a@next.example")).toEqual(["confirmed", "confirmed", "unproven"]);
  expect(await standings("a@next.example")).toEqual(["confirmed", "confirmed", "unproven"]);
  // Three visits but two requests: at the third, the address is unchanged and the stored answer is
  // younger than an hour.
  expect(asked).toEqual(["ada.example", "next.example"]);
});

it("asks the next service of somebody who moves while the page is open", async () => {
  services.set("ada.example", adasService).set("next.example", nextService);
  const standing = await visit({ ada: "a@ada.example" });
  const receipts = [adasService, nextService].map((key) => receiptFor(ada.pubkey, key));
  const all = () => receipts.map((receipt) => standing(receipt, issue));
  await expect.poll(all).toEqual(["confirmed", "unproven"]);
  const { eventStore } = await import("@/nostr/event-store");
  const content = JSON.stringify({ lud16: "a@next.example" });
  // A replaceable event gives way to a newer one; the extra second puts this profile ahead of one
  // made within the same second.
  eventStore.add(ada.sign({ kind: 0, content, created_at: Math.floor(Date.now() / 1000) + 1 }));
  await expect.poll(all).toEqual(["confirmed", "confirmed"]);
  expect(asked).toEqual(["ada.example", "next.example"]);
});

it("calls nothing confirmed or unproven while the service can't be read", async () => {
  // No service is set, so the request to Ada's host rejects.
  const standing = await visit({ ada: "a@ada.example" });
  const receipt = receiptFor(ada.pubkey, adasService);
  standing(receipt, issue);
  await expect.poll(() => asked).toEqual(["ada.example"]);
  // Waits until the failure has been handled; before that, "unread" could just mean that the
  // answer is still on its way.
  await expect.poll(() => vi.mocked(console.warn).mock.calls.length).toBe(1);
  expect(standing(receipt, issue)).toBe("unread");
  expect(asked).toHaveLength(1);
});
