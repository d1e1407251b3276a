import { useMemo } from "react";
import { unique } from "@/lib/sets";
import { useRelayGroupUrls } from "@/nostr/use-relay-group-urls";
import type { ResolvedRepository } from "@/repo/finding/repository-resolution";

/** The repository's relays, and those where its maintainers publish. */
export function useMaintainerRelays(resolved: ResolvedRepository | undefined): readonly string[] {
  const relays = useRelayGroupUrls(resolved?.repoRelayGroup);
  const mailboxes = useRelayGroupUrls(resolved?.extraRelaysForMaintainerMailboxCoverage);
  return useMemo(() => unique([...relays, ...mailboxes]), [relays, mailboxes]);
}
