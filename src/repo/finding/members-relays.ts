import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { unique } from "@/lib/sets";
import { relayLiveness } from "@/nostr/relay-pool";
import { addRelayUrlsToGroup, type LiveRelayGroup } from "@/nostr/repository-relay-group";

const MAILBOX_COVERAGE_RELAYS_PER_PUBKEY = 3;
/** Browsers open some 250 sockets in all. */
const MAX_MAILBOX_COVERAGE_RELAYS = 30;

/**
 * Adds the relays where the people of a repository publish or read, a few of each person, to those that are asked
 * besides the repository's own.
 */
export function addMailboxCoverageRelays(
  relaysOfEach: Iterable<readonly string[]>,
  mailboxGroup: LiveRelayGroup,
  repositoryGroup: LiveRelayGroup,
): void {
  const online = new Set(relayLiveness.online);
  const joining = Array.from(relaysOfEach).flatMap((relays) => {
    const urls = uniqueWebSocketRelayUrls(relays);
    const reachableFirst = [
      ...urls.filter((url) => online.has(url)),
      ...urls.filter((url) => !online.has(url)),
    ];
    return reachableFirst.slice(0, MAILBOX_COVERAGE_RELAYS_PER_PUBKEY);
  });
  const known = new Set([...repositoryGroup.value, ...mailboxGroup.value]);
  const room = MAX_MAILBOX_COVERAGE_RELAYS - mailboxGroup.value.length;
  addRelayUrlsToGroup(mailboxGroup, unique(joining.filter((url) => !known.has(url))).slice(0, room));
}
