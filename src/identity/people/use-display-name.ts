import type { Profile } from "@/events/profile";
import { beginningOf } from "@/lib/excerpt";
import { readableName } from "@/lib/readable-name";
import { shortNpub } from "@/links/person-identifier";
import { useProfile } from "./use-profile";

interface DisplayName {
  name: string;
  /** Nothing usable is known, so the name is a shortened key. */
  isPlaceholder: boolean;
}

/** Names stand in sentences too, where nothing cuts them. */
const LONGEST_NAME = 100;

export const PLACEHOLDER_NAME_CLASSES = "font-mono text-muted";

export function displayNameOf(pubkey: string, profile: Profile | undefined): DisplayName {
  const given = profile?.display_name ?? profile?.displayName ?? profile?.name ?? "";
  const name = beginningOf(readableName(given), LONGEST_NAME);
  return name ? { name, isPlaceholder: false } : { name: shortNpub(pubkey), isPlaceholder: true };
}

export function useDisplayName(pubkey: string): DisplayName {
  return displayNameOf(pubkey, useProfile(pubkey));
}
