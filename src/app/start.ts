import "@/ui/theme.css";
import { createElement } from "react";
import { createRoot } from "react-dom/client";
import { takeOverFormerDeliveries } from "@/admin/membership/former-deliveries";
import { tellOfRefusals } from "@/delivery/refusal-notices";
import { nativeShell } from "@/device/native-shell";
import { abortTransactions } from "@/device/object-database";
import { secretStorage } from "@/device/secret-storage";
import { startTheme } from "@/device/theme";
import { accounts } from "@/identity/accounts/accounts";
import { reachRemoteSignersThrough } from "@/identity/accounts/remote-signer";
import { restoreAndPersistAccounts } from "@/identity/accounts/saved-accounts";
import { isDoneWithin } from "@/lib/done-within";
import { holdPlace } from "@/lib/page-drawn";
import { eventStore, startEventStore } from "@/nostr/event-store";
import { startLoadingMissingEvents } from "@/nostr/loaders/event-loaders";
import { startOutbox } from "@/nostr/outbox/outbox";
import { authenticateRelays } from "@/nostr/relay-authentication";
import { ClientRelayPool, relayPool, startRelayLiveness } from "@/nostr/relay-pool";
import { followActiveAccount } from "./account-sessions";
import { App } from "./app-root";
import { takeEarlyEvents } from "./early-questions/take-early-events";
import { ErrorBoundary } from "./error-boundary";
import { preloadAccountMenu } from "./header-and-footer/account-menu";
import { bearTranslation } from "./page-translation";
import { rememberPlaces } from "./places-in-history";
import { preloadPage } from "./routes/route-table";
import { warnOfSlowClock } from "./slow-clock";

/** Reading the saved accounts takes a moment; should it hang, the page comes without them. */
const ACCOUNTS_WAIT_MS = 1_000;

/** What is on the device, or was asked for early, is there in a moment: then the page is drawn once, and whole. */
const PAGE_WAIT_MS = 100;

const leavePlace = holdPlace();
addEventListener("pagehide", ({ persisted }) => persisted && abortTransactions());
startTheme();
rememberPlaces();
bearTranslation();
startEventStore();
const eventsTaken = takeEarlyEvents();
const pageReady = preloadPage(window.location.pathname, eventsTaken).catch(() => {}); // it is tried again when it is drawn
preloadAccountMenu();

startLoadingMissingEvents();
startRelayLiveness();
authenticateRelays(relayPool, eventStore, accounts.active$);
startOutbox();
tellOfRefusals();
takeOverFormerDeliveries();
void warnOfSlowClock();

// Over connections of their own: the others end when another account is chosen, and a signer's answer comes only once.
reachRemoteSignersThrough(new ClientRelayPool());
// A repository that this device doesn't know may be private: no relay is asked for it before both of these have told
// who is signed in. So neither may come later, or wait for anything.
const accountsListed = restoreAndPersistAccounts(accounts, secretStorage);
followActiveAccount();

if (!nativeShell() && "serviceWorker" in navigator) {
  navigator.serviceWorker.register("/service-worker.js").catch(() => {});
}

void startApp();

/** Nobody who is signed in should see the page of those who aren't. */
async function startApp(): Promise<void> {
  if (!(await isDoneWithin(ACCOUNTS_WAIT_MS, accountsListed)))
    console.warn("The saved accounts are still not read.");
  await isDoneWithin(PAGE_WAIT_MS, pageReady);
  const container = document.getElementById("root");
  if (container === null) throw new Error("The page has no element to render into.");
  createRoot(container).render(createElement(ErrorBoundary, null, createElement(App)));
  requestAnimationFrame(() => setTimeout(leavePlace)); // by then its own placeholders stand
}
