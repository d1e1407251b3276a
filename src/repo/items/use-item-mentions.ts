import { use$ } from "applesauce-react/hooks/use-$";
import type { NostrEvent } from "nostr-tools/pure";
import { map } from "rxjs";
import { COMMENT_KIND, GIT_ROOT_KINDS, LEGACY_REPLY_KINDS } from "@/events/event-kinds";
import { itemsOf } from "@/events/items/item-events";
import { eventStore } from "@/nostr/event-store";

/** What was written before there were quotes mentions things as notes do. */
const OLDER_KINDS = [...GIT_ROOT_KINDS, ...LEGACY_REPLY_KINDS];

/** Which other discussions quote the item, oldest first. */
export function useItemMentions(itemId: string): readonly NostrEvent[] | undefined {
  return use$(
    () =>
      eventStore
        .timeline([
          { kinds: [...OLDER_KINDS, COMMENT_KIND], "#q": [itemId] },
          { kinds: OLDER_KINDS, "#e": [itemId] },
        ])
        .pipe(
          map((events) =>
            events
              .filter((event) => event.id !== itemId && !itemsOf(event).includes(itemId))
              .sort((a, b) => a.created_at - b.created_at || (a.id < b.id ? -1 : 1)),
          ),
        ),
    [itemId],
  );
}
