import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";

/** Where a person reads and writes. */
export interface Mailboxes {
  inboxes: string[];
  outboxes: string[];
}

/**
 * Reads a relay list. The toolkit's own reader drops every relay whose top-level domain is longer than six letters.
 */
export function readMailboxes(relayList: { tags: string[][] }): Mailboxes {
  const relaysFor = (use: "read" | "write") =>
    uniqueWebSocketRelayUrls(
      relayList.tags.flatMap(([name, url, marker]) =>
        name === "r" && url && (!marker || marker === use) ? url : [],
      ),
    );
  return { inboxes: relaysFor("read"), outboxes: relaysFor("write") };
}
