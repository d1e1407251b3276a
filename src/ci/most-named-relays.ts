import type { RepositoryView } from "@/events/authority/repository-view";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";

/** Many repositories name hundreds of relays, and a browser opens some 250 connections in all. */
const MOST_RELAYS = 30;

/** The relays that most of the repositories name. */
export function mostNamedRelays(repositories: readonly Pick<RepositoryView, "relays">[]): string[] {
  const uses = new Map<string, number>();
  for (const { relays } of repositories)
    for (const relay of uniqueWebSocketRelayUrls(relays)) uses.set(relay, (uses.get(relay) ?? 0) + 1);
  return [...uses]
    .sort((a, b) => b[1] - a[1])
    .slice(0, MOST_RELAYS)
    .map(([relay]) => relay);
}
