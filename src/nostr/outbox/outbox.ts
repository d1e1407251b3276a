/*
 * Creates the single outbox store and connects it to relays, the browser's network events and the
 * app's other windows. Importing the module builds the store and registers its logout handling;
 * the stored queue is loaded only once startOutbox runs.
 */
import { defer, fromEvent, map, NEVER } from "rxjs";
import { forgetWithAccount } from "@/device/account-data";
import { dismissDeletedItems } from "./dismiss-deleted";
import { OutboxStore, type WindowNews } from "./outbox-store";
import { publishPrivateRepositoryEvent } from "./private-publication";
import { sendToRelay } from "./publish-to-each-relay";
import { resolveRelayGroup, startOutboxReResolution } from "./resolve-relay-group";

/**
 * Set when otherWindows$ is first subscribed, which the store's start does; news told before that
 * is dropped.
 */
let windows: BroadcastChannel | undefined;
const tellOtherWindows = (news: WindowNews) => windows?.postMessage(news);

const otherWindows$ = defer(() => {
  // A channel doesn't deliver to the object that posted, so this window never hears its own news.
  windows = new BroadcastChannel("brambleport-outbox");
  window.addEventListener("pagehide", () => tellOtherWindows("closed"));
  return fromEvent<MessageEvent<WindowNews>>(windows, "message").pipe(map(({ data }) => data));
});

/** The one queue of events on their way to their relays. */
export const outboxStore = new OutboxStore({
  send: (url, { event, isAnonymous }) => sendToRelay(url, event, { isAnonymous }),
  publishPrivately: publishPrivateRepositoryEvent,
  resolveGroup: resolveRelayGroup,
  online$: typeof window === "undefined" ? NEVER : fromEvent(window, "online"),
  otherWindows$,
  tellOtherWindows,
});
forgetWithAccount((pubkey) => outboxStore.concealItemsOf(pubkey));

export function startOutbox(): void {
  startOutboxReResolution(outboxStore);
  dismissDeletedItems(outboxStore);
  outboxStore.start();
}
