import type { Filter } from "applesauce-core/helpers/filter";
import { repoCoordinate } from "@/events/coordinates";
import { DELETION_KIND, REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import { unixNow } from "@/lib/newest-first";
import { deletionTombstones } from "@/nostr/event-store";
import { waitForMailboxes } from "@/nostr/loaders/find-mailboxes";
import { fetchReplaceableIfMissing } from "@/nostr/loaders/stored-replaceable";
import {
  assertRepositoryIdentifierFree,
  checkRepositoryCollisions,
  type PendingCreation,
} from "@/repo/write-preflight/repository-collisions";

/** The name as it stands in addresses, one character for each: people see it grow while they type. */
export function repositoryIdentifierFromName(name: string): string {
  return name.replace(/[^a-z0-9/]/gi, "-");
}

/** Why the identifier can't be used; nothing when it can. */
export function validateRepositoryIdentifier(identifier: string): string | undefined {
  if (identifier === "") return "Repository name is required";
  if (identifier.length > 100) return "Identifier must be 100 characters or fewer";
  if (!/[a-z0-9]/i.test(identifier)) return "Identifier must contain at least one alphanumeric character";
  // Servers keep repositories in folders, and refuse the push.
  if (identifier.split("/").includes("")) return "Put something before and after each slash";
  return undefined;
}

/** Refuses an identifier under which the person has another repository, wherever that was announced. */
export async function checkRepositoryIdentifierAvailable(
  pubkey: string,
  identifier: string,
  cloneUrls: readonly string[],
  relayUrls: readonly string[],
  pending?: PendingCreation,
): Promise<void> {
  const kinds = [REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND];
  // Somebody who has just signed in may be quicker than their own relay list.
  const [mailboxes] = await Promise.all([
    waitForMailboxes(pubkey),
    ...kinds.map((kind) => fetchReplaceableIfMissing(kind, pubkey, identifier)),
  ]);
  const filters: Filter[] = [
    { kinds, authors: [pubkey], "#d": [identifier] },
    {
      kinds: [DELETION_KIND],
      authors: [pubkey],
      "#a": kinds.map((kind) => `${kind}:${pubkey}:${identifier}`),
    },
  ];
  await checkRepositoryCollisions(filters, [
    { name: "current NIP-65 outbox relays", relays: mailboxes?.outboxes ?? [] },
    { name: "proposed repository relays", relays: relayUrls },
  ]);
  // Not before: the device may remember a repository that was deleted elsewhere.
  assertRepositoryIdentifierFree(pubkey, identifier, cloneUrls, relayUrls, pending);
  // What was written by a device whose clock runs ahead is deleted until then, with all that this one would date earlier.
  if (deletionTombstones.isAddressDeleted(repoCoordinate(pubkey, identifier), unixNow()))
    throw new Error("You have just deleted a repository of this name. Try again in a few minutes.");
}
