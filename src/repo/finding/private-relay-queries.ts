import type { Filter } from "applesauce-core/helpers/filter";
import type { NostrEvent } from "nostr-tools/pure";
import { isPrivateGitService } from "@/git/access/private-service-detection";
import { sortedRelayUrlSet } from "@/lib/relay-url";
import { without } from "@/lib/sets";
import { relayPool } from "@/nostr/relay-pool";
import { queryRelayToCompletion } from "@/nostr/subscriptions/query-to-completion";

const PRIVATE_RELAY_QUERY_TIMEOUT_MS = 8000;

/** Fails unless the relay has told everything it holds: what it left out might belong to the repository. */
export async function queryPrivateRepositoryRelay(relay: string, filters: Filter[]): Promise<NostrEvent[]> {
  const answer = await queryRelayToCompletion(relayPool, relay, filters, PRIVATE_RELAY_QUERY_TIMEOUT_MS);
  if (answer.refusal === "auth" || answer.refusal === "permanent")
    throw new Error(
      `${relay} doesn't let you in. You may be no member of it any more: ask whoever runs it. Or your signer has yet to sign you in there.`,
    );
  if (!answer.complete)
    throw new Error(`Private repository relay ${relay} did not complete its response safely`);
  return answer.events;
}

export interface PrivateServices {
  readonly relays: readonly string[];
  /** Another relay didn't tell what it is. */
  readonly mayBeMore: boolean;
}

/** Those of the relays, besides the excluded ones, that say they belong to a private git service. */
export async function findPrivateServiceRelays(
  relays: Iterable<string>,
  excluded: readonly string[] = [],
): Promise<PrivateServices> {
  const candidates = without(sortedRelayUrlSet(relays), excluded);
  const answers = await Promise.all(
    candidates.map((relay) => isPrivateGitService(relay).catch(() => "unknown")),
  );
  return {
    relays: candidates.filter((_, i) => answers[i] === true),
    mayBeMore: answers.includes("unknown"),
  };
}
