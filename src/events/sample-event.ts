import type { NostrEvent } from "applesauce-core/helpers/event";

let count = 0;

/** An unsigned event for unit tests: the fields that matter are given, the rest is filled in. */
export function sampleEvent(fields: Partial<NostrEvent> & { kind: number }): NostrEvent {
  count += 1;
  return {
    id: count.toString(16).padStart(64, "0"),
    pubkey: "a".repeat(64),
    created_at: 1_700_000_000 + count,
    tags: [],
    content: "",
    sig: "",
    ...fields,
  };
}
