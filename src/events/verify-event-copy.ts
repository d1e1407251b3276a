import { type NostrEvent, verifyEvent } from "applesauce-core/helpers/event";

/** The signed fields alone, without what the app has noted on the event object. */
export function copyEvent(event: NostrEvent): NostrEvent {
  const { id, pubkey, created_at, kind, tags, content, sig } = event;
  return { id, pubkey, created_at, kind, tags: tags.map((tag) => [...tag]), content, sig };
}

/** Checks id and signature afresh, since a verdict remembered on the object may be older than its content. */
export function verifyEventCopy(event: NostrEvent): boolean {
  return verifyEvent(copyEvent(event));
}
