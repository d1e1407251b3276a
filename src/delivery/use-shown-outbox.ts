import { use$ } from "applesauce-react/hooks/use-$";
import { accounts } from "@/identity/accounts/accounts";
import { outboxStore } from "@/nostr/outbox/outbox";
import type { OutboxItem } from "@/nostr/outbox/outbox-item";

/** Whether whoever uses the device now may hear of it: not of what others wrote who logged out, or stay unnamed. */
export function isForReader({ hidden, isAnonymous, authorLeft, event }: OutboxItem): boolean {
  if (hidden) return false;
  if (isAnonymous) return accounts.active === undefined;
  return !authorLeft || accounts.getAccountForPubkey(event.pubkey) !== undefined;
}

/** What was published from this device, but for what the client does by itself and what is others' own. */
export function useShownOutbox(): OutboxItem[] {
  use$(accounts.accounts$);
  use$(accounts.active$);
  return use$(outboxStore.items$).filter(isForReader);
}
