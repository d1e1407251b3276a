import "@/ui/theme.css";
import { createElement } from "react";
import { createRoot } from "react-dom/client";
import { nativeShell } from "@/device/native-shell";
import { secretStorage } from "@/device/secret-storage";
import { startTheme } from "@/device/theme";
import { accounts } from "@/identity/accounts/accounts";
import { reachRemoteSignersThrough } from "@/identity/accounts/remote-signer";
import { restoreAndPersistAccounts } from "@/identity/accounts/saved-accounts";
import { isDoneWithin } from "@/lib/done-within";
import { eventStore, startEventStore } from "@/nostr/event-store";
import { startLoadingMissingEvents } from "@/nostr/loaders/event-loaders";
import { startOutbox } from "@/nostr/outbox/outbox";
import { authenticateRelays } from "@/nostr/relay-authentication";
import { relayPool, startRelayLiveness } from "@/nostr/relay-pool";
import { followActiveAccount } from "./account-sessions";
import { App } from "./app-root";
import { ErrorBoundary } from "./error-boundary";
import { preloadPage } from "./routes/route-table";

/** Reading the saved accounts takes a moment; should it hang, the page comes without them. */
const ACCOUNTS_WAIT_MS = 1_000;
/** In some browsers the databases never answer: then deleted events may show, but something does. */
const DELETIONS_WAIT_MS = 3_000;

startTheme();
preloadPage(window.location.pathname);

const deletionsKnown = startEventStore();
startLoadingMissingEvents();
startRelayLiveness();
authenticateRelays(relayPool, eventStore, accounts.active$);
startOutbox();

reachRemoteSignersThrough(relayPool);
// A repository that this device doesn't know may be private: no relay is asked for it before both of these have told
// who is signed in. So neither may come later, or wait for anything.
const accountsListed = restoreAndPersistAccounts(accounts, secretStorage);
followActiveAccount();

if (!nativeShell() && "serviceWorker" in navigator) {
  navigator.serviceWorker.register("/service-worker.js").catch(() => {});
}

void startApp();

/**
 * The first picture waits for what it must not get wrong: deleted events must not show, and nobody who is signed in
 * should see the page of those who aren't.
 */
async function startApp(): Promise<void> {
  await Promise.all([
    doneOrLate(deletionsKnown, DELETIONS_WAIT_MS, "The stored deletions are still not read."),
    doneOrLate(accountsListed, ACCOUNTS_WAIT_MS, "The saved accounts are still not read."),
  ]);
  const container = document.getElementById("root");
  if (container === null) throw new Error("The page has no element to render into.");
  createRoot(container).render(createElement(ErrorBoundary, null, createElement(App)));
}

async function doneOrLate(task: Promise<unknown>, limit: number, warning: string): Promise<void> {
  if (!(await isDoneWithin(limit, task))) console.warn(warning);
}
