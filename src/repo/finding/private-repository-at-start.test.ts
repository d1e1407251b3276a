/*
 * Checks that a repository's page asks no relay about the repository while it is still open who is
 * signed in. A relay started in the test is set as both index and extra relay, so a public search
 * would reach it. The first test has to run before the accounts are restored, because the accounts
 * stay in module state for the second one.
 */
import "fake-indexeddb/auto";
import { filter, firstValueFrom } from "rxjs";
import { expect, it, vi } from "vitest";
import { secretStorage } from "@/device/secret-storage";
import { extraRelaysSetting, gitIndexRelaysSetting } from "@/device/settings";
import { accounts } from "@/identity/accounts/accounts";
import { restoreAndPersistAccounts } from "@/identity/accounts/saved-accounts";
import { startLoadingMissingEvents } from "@/nostr/loaders/event-loaders";
import { startRelay } from "@/nostr/test-relays";
import { person } from "../../../world/people";
import { resolveRepository } from "./repository-resolver";

// Until there is a reader the probe stays at loading, which neither ends its hold on the
// coordinate nor lets the search begin; restoring the accounts is what sets it off.
it("tells no relay of a repository before it is known whether somebody is signed in", async () => {
  const { relay, url } = await startRelay();
  for (const setting of [gitIndexRelaysSetting, extraRelaysSetting]) setting.next([url]);
  startLoadingMissingEvents();
  const address = { pubkey: person("ada").pubkey, identifier: "notes", relayHints: [], nip05Relays: [] };
  const page = resolveRepository(address).subscribe();
  await new Promise((resolve) => setTimeout(resolve, 1500));
  expect(relay.frames).toEqual([]);

  await restoreAndPersistAccounts(accounts, secretStorage);
  await expect.poll(() => relay.heard("notes")).toBe(true);
  page.unsubscribe();
});

it("tells no relay of a repository while the device can't read who is signed in", async () => {
  const { relay, url } = await startRelay();
  for (const setting of [gitIndexRelaysSetting, extraRelaysSetting]) setting.next([url]);
  await restoreAndPersistAccounts(accounts, secretStorage);
  // Any key now yields a value while no account is there, so isSomebodyRemembered() and the
  // missing account contradict each other and the probe answers unavailable instead of absent.
  vi.stubGlobal("localStorage", { getItem: () => "ada" }); // the note of who is active; the accounts are unreadable
  const address = { pubkey: person("ada").pubkey, identifier: "diary", relayHints: [], nip05Relays: [] };
  const answer$ = resolveRepository(address).pipe(
    filter(({ privateProbe }) => privateProbe.status !== "loading"),
  );
  expect((await firstValueFrom(answer$)).privateProbe.status).toBe("unavailable");
  expect(relay.heard("diary")).toBe(false);
});
