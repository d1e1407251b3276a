import { EventFactory } from "applesauce-core/factories";
import type { KnownEventTemplate } from "applesauce-core/helpers/event";
import { unixNow } from "@/lib/newest-first";

/**
 * Wraps a template in the toolkit's event factory: the caller may chain further operations and ends with
 * `sign(signer)`, which refuses a signer that changes pubkey or kind. `await` gives the template itself.
 */
export function eventTemplate<K extends number>(
  template: KnownEventTemplate<K> | Promise<KnownEventTemplate<K>>,
): EventFactory<K> {
  return new EventFactory<K>((resolve) => resolve(template));
}

export function newTemplate<K extends number>(kind: K, tags: string[][], content = ""): EventFactory<K> {
  return eventTemplate({ kind, created_at: unixNow(), tags, content });
}
