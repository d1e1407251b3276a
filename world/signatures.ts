import { type EventTemplate, type VerifiedEvent, verifiedSymbol } from "nostr-tools/pure";
import { finalizeEvent, setNostrWasm, verifyEvent } from "nostr-tools/wasm";
import { initNostrWasm } from "nostr-wasm";

// Compiled code signs and checks several times faster than the portable one: a world does both thousands of times.
setNostrWasm(await initNostrWasm());

export { verifyEvent };

/** The event carries the mark by which the portable code, too, knows that its signature is good. */
export function signEvent(template: EventTemplate, secretKey: Uint8Array): VerifiedEvent {
  return Object.assign(finalizeEvent(template, secretKey), { [verifiedSymbol]: true as const });
}
