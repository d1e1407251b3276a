import type { EventFactory } from "applesauce-core/factories";
import type { Filter } from "applesauce-core/helpers/filter";
import { APP_DATA_KIND } from "@/events/event-kinds";
import { newTemplate } from "@/events/event-template";

// What the devices of a person tell each other about notifications. A key of their own signs and encrypts the state, so
// that nobody has to approve each change; the person signs and encrypts that key once.

export const NOTIFICATION_KEY_D_TAG = "git-notifications-nsec";
export const NOTIFICATION_STATE_D_TAG = "git-notifications-state";

export function notificationKeyFilter(pubkey: string): Filter {
  return { kinds: [APP_DATA_KIND], authors: [pubkey], "#d": [NOTIFICATION_KEY_D_TAG] };
}

export function notificationStateFilter(keyPubkey: string): Filter {
  return { kinds: [APP_DATA_KIND], authors: [keyPubkey], "#d": [NOTIFICATION_STATE_D_TAG] };
}

/** `content` is encrypted already. */
export function notificationKeyTemplate(content: string): EventFactory<typeof APP_DATA_KIND> {
  return newTemplate(APP_DATA_KIND, [["d", NOTIFICATION_KEY_D_TAG]], content);
}
