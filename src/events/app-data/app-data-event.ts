import type { EventFactory } from "applesauce-core/factories";
import { APP_DATA_KIND } from "@/events/event-kinds";
import { eventTemplate } from "@/events/event-template";
import { replacementTime } from "@/lib/newest-first";

/** The next version of what an application keeps under a name. `content` is encrypted already. */
export function nextAppData(
  name: string,
  content: string,
  previous: { created_at: number } | undefined,
): EventFactory<typeof APP_DATA_KIND> {
  return eventTemplate({
    kind: APP_DATA_KIND,
    created_at: replacementTime(previous),
    tags: [["d", name]],
    content,
  });
}
