import type { Profile } from "@/events/profile";
import { shortNpub } from "@/links/person-identifier";
import { useProfile } from "./use-profile";

export interface DisplayName {
  name: string;
  /** Nothing usable is known, so the name is a shortened key. */
  isPlaceholder: boolean;
}

export const PLACEHOLDER_NAME_CLASSES = "font-mono text-muted";

export function displayNameOf(pubkey: string, profile: Profile | undefined): DisplayName {
  const name = (profile?.display_name ?? profile?.displayName ?? profile?.name)?.trim();
  return name ? { name, isPlaceholder: false } : { name: shortNpub(pubkey), isPlaceholder: true };
}

export function useDisplayName(pubkey: string): DisplayName {
  return displayNameOf(pubkey, useProfile(pubkey));
}
