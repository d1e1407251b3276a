import { defer, fromEvent, NEVER } from "rxjs";
import { OutboxStore } from "./outbox-store";
import { publishPrivateRepositoryEvent } from "./private-publication";
import { sendToRelay } from "./publish-to-each-relay";
import { resolveRelayGroup, startOutboxReResolution } from "./resolve-relay-group";

/** Each window tells the others when it closes. */
const windowClosed$ = defer(() => {
  const windows = new BroadcastChannel("brambleport-outbox");
  window.addEventListener("pagehide", () => windows.postMessage("closed"));
  return fromEvent(windows, "message");
});

/** The one queue of events on their way to their relays. */
export const outboxStore = new OutboxStore({
  send: sendToRelay,
  publishPrivately: publishPrivateRepositoryEvent,
  resolveGroup: resolveRelayGroup,
  online$: typeof window === "undefined" ? NEVER : fromEvent(window, "online"),
  windowClosed$,
});

export function startOutbox(): void {
  startOutboxReResolution(outboxStore);
  outboxStore.start();
}
