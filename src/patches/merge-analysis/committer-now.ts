import { firstValueFrom, takeUntil, timer } from "rxjs";
import { PROFILE_KIND } from "@/events/event-kinds";
import { readProfile } from "@/events/profile";
import type { GitIdentity } from "@/git/objects/commit-objects";
import { displayNameOf } from "@/identity/people/use-display-name";
import { noReplyAddress } from "@/links/person-identifier";
import { eventStore } from "@/nostr/event-store";
import { addressLoader } from "@/nostr/loaders/address-loaders";
import { makeCommitterIdentity } from "../merge/merge-commit";

/** On a new device relays may not have told the profile yet, and what a commit calls its author stays. */
const PATIENCE_MS = 5_000;

/** The person as git knows who commits, at this moment: a merge must not be older than what it merges. */
export async function committerNow(pubkey: string): Promise<GitIdentity> {
  const findProfile = () => eventStore.getReplaceable(PROFILE_KIND, pubkey);
  if (!findProfile()) {
    const answer = addressLoader({ kind: PROFILE_KIND, pubkey }).pipe(takeUntil(timer(PATIENCE_MS)));
    await firstValueFrom(answer, { defaultValue: undefined });
  }
  const event = findProfile();
  const profile = event && readProfile(event);
  const { name, isPlaceholder } = displayNameOf(pubkey, profile);
  return makeCommitterIdentity(isPlaceholder ? "Anonymous" : name, profile?.nip05 ?? noReplyAddress(pubkey));
}
