/*
 * Follows the active account with the real account manager and event store, while the subscription
 * to the user's lists is replaced by a record of what starts and ends. Both tests share that
 * manager, so accounts that the first one leaves behind are still there in the second.
 */
import { PrivateKeyAccount } from "applesauce-accounts/accounts";
import { beforeAll, expect, test, vi } from "vitest";
import { draftKey } from "@/conversation/drafts/draft-store";
import { RELAY_LIST_KIND } from "@/events/event-kinds";
import { privateGitRelayListState } from "@/git/access/private-relay-session";
import { accounts } from "@/identity/accounts/accounts";
import { eventStore } from "@/nostr/event-store";
import { followActiveAccount } from "./account-sessions";

/** The sessions that run, in the words of the test. */
const running = vi.hoisted(() => new Set<string>());
/**
 * Unlike the set above, this keeps sessions that have ended, so a needless restart shows even if
 * the same session runs afterwards.
 */
const started = vi.hoisted(() => [] as string[]);
// The mock is moved above the imports, which is why the two records it uses have to be hoisted as
// well.
vi.mock("@/nostr/read-before-write/own-lists-subscription", () => ({
  startUserIdentitySubscription: (pubkey: string, outboxes: string[]) => {
    const session = [pubkey, ...outboxes].join(" ");
    running.add(session);
    started.push(session);
    return () => running.delete(session);
  },
}));

beforeAll(followActiveAccount);

test("one session runs, for the active account and the relays of its newest list", async () => {
  const [ada, ben] = [PrivateKeyAccount.generateNew(), PrivateKeyAccount.generateNew()];
  for (const account of [ada, ben]) accounts.addAccount(account);
  const publishRelays = async (created_at: number, ...relays: string[]) => {
    const tags = relays.map((url) => ["r", url]);
    eventStore.add(await ada.signEvent({ kind: RELAY_LIST_KIND, created_at, tags, content: "" }));
  };

  accounts.setActive(ada);
  expect([...running]).toEqual([ada.pubkey]);

  await publishRelays(1, "wss://a.example", "wss://b.example");
  expect([...running]).toEqual([`${ada.pubkey} wss://a.example wss://b.example`]);

  const count = started.length;
  // A newer list with the same relays in another order must not end the session and begin it anew.
  await publishRelays(2, "wss://b.example", "wss://a.example");
  expect(started).toHaveLength(count);

  accounts.setActive(ben);
  expect([...running]).toEqual([ben.pubkey]);
  expect(privateGitRelayListState.value.pubkey).toBe(ben.pubkey);
  accounts.removeAccount(ben);
  expect([...running]).toEqual([]);
  expect(privateGitRelayListState.value.status).toBe("logged-out");
});

test("who logs out leaves no secret behind, and who connects their signer anew loses nothing", async () => {
  const ada = PrivateKeyAccount.generateNew();
  const draft = draftKey(ada.pubkey, "issue:vault");
  const removeItem = vi.fn();
  // The draft's key is a property of the stub itself, so code that goes through the keys of the
  // storage can find it.
  vi.stubGlobal("localStorage", { [draft]: "", getItem: () => '{"private":true}', removeItem });
  accounts.addAccount(ada);

  accounts.removeAccount(ada);
  // The same key returns before the delayed check for missing accounts runs, so nobody counts as
  // gone. The timeout below lets that check pass first.
  accounts.addAccount(new PrivateKeyAccount(ada.pubkey, ada.signer));
  await new Promise((done) => setTimeout(done));
  expect(removeItem).not.toHaveBeenCalled();

  // The wallet connection is forgotten only when no account is left, so the one from the first
  // test has to go too.
  for (const account of accounts.accounts) accounts.removeAccount(account);
  await vi.waitFor(() => {
    for (const key of [draft, "nwcConnection", `notifications_nsec:${ada.pubkey}`])
      expect(removeItem).toHaveBeenCalledWith(key);
  });
});
