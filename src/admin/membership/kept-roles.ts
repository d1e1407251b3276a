import type { NostrEvent } from "nostr-tools/pure";
import { parseRoleRecord } from "@/events/authority/role-record";

/**
 * Whether a later version of an announcement was written by somebody who knew the earlier one: every role in it is still
 * there, as it was or with times added at its end. If not, the change that the earlier one made is gone.
 */
export function keepsRoles(earlier: NostrEvent, later: NostrEvent): boolean {
  const recordsOf = ({ pubkey, tags }: NostrEvent) =>
    tags.flatMap((tag) => parseRoleRecord(pubkey, tag) ?? []);
  const kept = recordsOf(later);
  return recordsOf(earlier).every(({ key, boundaries }) =>
    kept.some(
      (record) => record.key === key && boundaries.every((time, place) => record.boundaries[place] === time),
    ),
  );
}
