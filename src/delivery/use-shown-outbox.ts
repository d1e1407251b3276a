import { use$ } from "applesauce-react/hooks/use-$";
import { accounts } from "@/identity/accounts/accounts";
import { outboxStore } from "@/nostr/outbox/outbox";
import type { OutboxItem } from "@/nostr/outbox/outbox-item";

/** What was published from this device, but for what the client does by itself and what people wrote who logged out. */
export function useShownOutbox(): OutboxItem[] {
  const items = use$(outboxStore.items$);
  const saved = new Set(use$(accounts.accounts$).map(({ pubkey }) => pubkey));
  return items.filter(({ hidden, authorLeft, event }) => !hidden && (!authorLeft || saved.has(event.pubkey)));
}
