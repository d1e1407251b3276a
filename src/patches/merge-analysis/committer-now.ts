import { PROFILE_KIND } from "@/events/event-kinds";
import { readProfile } from "@/events/profile";
import type { GitIdentity } from "@/git/objects/commit-objects";
import { noReplyAddress } from "@/links/person-identifier";
import { eventStore } from "@/nostr/event-store";
import { makeCommitterIdentity } from "../merge/merge-commit";

/** The person as git knows who commits, at this moment: a merge must not be older than what it merges. */
export function committerNow(pubkey: string): GitIdentity {
  const event = eventStore.getReplaceable(PROFILE_KIND, pubkey);
  const profile = event && readProfile(event);
  const name = profile?.display_name ?? profile?.name ?? "Anonymous";
  return makeCommitterIdentity(name, profile?.nip05 ?? noReplyAddress(pubkey));
}
