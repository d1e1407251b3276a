import "fake-indexeddb/auto";
import { PrivateKeyAccount } from "applesauce-accounts/accounts";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { beforeEach, expect, test, vi } from "vitest";
import { DeletionRequestFactory } from "@/events/discussion/deletion-request";
import { deletionTombstones, eventStore } from "@/nostr/event-store";
import { accounts } from "./accounts";
import { type ActionContext, actionRunner } from "./action-runner";
import { createAnonymousActionHub } from "./anonymous-action-runner";

/**
 * `vi.mock` is lifted above the imports, so what its factory uses must be hoisted too. The problem
 * sits in an object so that a test can change it later.
 */
const { published, relays } = vi.hoisted(() => ({
  published: [] as NostrEvent[],
  relays: { problem: undefined as string | undefined },
}));
vi.mock("@/nostr/publish-event", () => ({
  publishEvent: async (event: NostrEvent) => {
    // Recorded before the failure, so an event that was sent in vain is listed as well.
    published.push(event);
    if (relays.problem) throw new Error(relays.problem);
  },
}));

/**
 * The date is fixed, so two notes by one account would be the same event, id included, unless the
 * runner changes something.
 */
const publishNote =
  () =>
  async ({ self, sign, publish }: ActionContext) =>
    publish(await sign({ kind: 1, content: `by ${self}`, tags: [], created_at: 1 }));

beforeEach(() => {
  // Emptied in place, because the mock holds on to this very array.
  published.length = 0;
  for (const account of accounts.accounts) accounts.removeAccount(account);
});

test("each run belongs to who is active as it begins, and stays theirs", async () => {
  const [ada, ben] = [PrivateKeyAccount.generateNew(), PrivateKeyAccount.generateNew()];
  await expect(actionRunner.run(publishNote)).rejects.toThrow("No active account");
  for (const account of [ada, ben]) {
    accounts.addAccount(account);
    accounts.setActive(account);
    const run = actionRunner.run(publishNote);
    // Signs out while the run is still under way; the note must carry the account's key all the
    // same.
    accounts.clearActive();
    await run;
  }
  for (const [index, { pubkey }] of [ada, ben].entries()) {
    expect(published[index]).toMatchObject({ pubkey, content: `by ${pubkey}` });
  }
});

test("who is signed out writes each submission under another name", async () => {
  const submission = createAnonymousActionHub();
  await submission.run(publishNote);
  await submission.run(publishNote);
  await createAnonymousActionHub().run(publishNote);
  const [first, again, next] = published.map(({ pubkey }) => pubkey);
  // One hub keeps its key for all its runs; a new hub gets another.
  expect(first).toBe(again);
  expect(first).not.toBe(next);
});

test("what was taken back can be done again within the same second", async () => {
  const account = PrivateKeyAccount.generateNew();
  accounts.addAccount(account);
  accounts.setActive(account);
  await actionRunner.run(publishNote);
  const tags = published.map(({ id }) => ["e", id]);
  // An event's id is a hash over its author, date, kind, tags and content. An identical second
  // note would have the deleted id and fall under this deletion too, so it has to come out
  // different.
  deletionTombstones.add(await account.signEvent({ kind: 5, content: "", tags, created_at: 1 }));
  await actionRunner.run(publishNote);
  expect(published.map((note) => deletionTombstones.check(note))).toEqual([true, false]);
});

test("who took back branches dated years ahead, and is in the team again, signs where its own go on from such a date", async () => {
  const account = PrivateKeyAccount.generateNew();
  accounts.addAccount(account);
  accounts.setActive(account);
  const branchesAt = (created_at: number) => ({
    kind: 30618,
    content: "",
    tags: [["d", "pond"]],
    created_at,
  });
  // Dates are in seconds, so 4e9 lies in 2096. The deletion covers the state dated 4e9 + 3, while
  // the action below asks for 4e9 + 1: signed with that date, the new state would count as deleted
  // as well.
  const last = await account.signEvent(branchesAt(4e9 + 3));
  const copy = await account.signEvent({ ...branchesAt(1), kind: 30617 });
  eventStore.add(await account.signEvent(await DeletionRequestFactory.forRepository(copy, last)));
  await actionRunner.run(
    () =>
      async ({ sign, publish }) =>
        publish(await sign(branchesAt(4e9 + 1))),
  );
  expect([last, ...published].map((state) => deletionTombstones.check(state))).toEqual([true, false]);
});

test("what another device changed while this one waited for a signature is not overwritten", async () => {
  const account = PrivateKeyAccount.generateNew();
  accounts.addAccount(account);
  accounts.setActive(account);
  const list = (created_at: number) => ({ kind: 3, content: "", tags: [], created_at });
  const fromPhone = await account.signEvent(list(1));
  const following = actionRunner.run(
    () =>
      async ({ sign, publish }) =>
        publish(await sign(list(2))),
  );
  // Must come after the run has begun and before it is awaited, so that the phone's list arrives
  // in between. Kind 3 is replaceable: a list dated 2 would push out the one dated 1 with whatever
  // the phone had changed.
  eventStore.add(fromPhone);
  await expect(following).rejects.toThrow("changed on another device");
  expect(published).toEqual([]);
});

test("trying again sends what was signed before, and saying the same once more is something new", async () => {
  const account = PrivateKeyAccount.generateNew();
  accounts.addAccount(account);
  accounts.setActive(account);
  // Goes up with each run, so the date tells which run an event was signed in.
  let created_at = 1;
  const say = () =>
    actionRunner.run(
      () =>
        async ({ sign, publish }) =>
          publish(await sign({ kind: 1111, content: "+1", tags: [], created_at: created_at++ })),
    );
  relays.problem = "one of two relays did not confirm it";
  await expect(say()).rejects.toThrow(relays.problem);
  relays.problem = undefined;
  await say();
  await say();
  // The second run asks for date 2, but the event dated 1 goes out again. Once that has succeeded
  // nothing is left to repeat, and the third run sends its own, dated 3.
  expect(published.map((event) => event.created_at)).toEqual([1, 1, 3]);
});
