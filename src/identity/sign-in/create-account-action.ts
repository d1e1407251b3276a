import { ACCOUNT_BOOTSTRAP_RELAYS } from "@/device/built-in-services";
import { PROFILE_KIND, RELAY_LIST_KIND } from "@/events/event-kinds";
import { replacementTime } from "@/lib/newest-first";
import { eventStore } from "@/nostr/event-store";
import type { Action } from "../accounts/action-runner";

/** A new account has no relay list yet that could tell where its first events belong. */
const FIRST_RELAYS = ["bootstrap-relays", "index-relays"] as const;

/** Publishes the first two events of a new account: its profile, and the relays it is found on. */
export function CreateAccount(name: string): Action {
  return async ({ self, sign, publish }) => {
    const write = async (kind: number, tags: string[][], content: string) => {
      const created_at = replacementTime(eventStore.getReplaceable(kind, self));
      await publish(await sign({ kind, created_at, tags, content }), FIRST_RELAYS);
    };
    await write(PROFILE_KIND, [], JSON.stringify({ name }));
    await write(
      RELAY_LIST_KIND,
      ACCOUNT_BOOTSTRAP_RELAYS.map((url) => ["r", url]),
      "",
    );
  };
}
