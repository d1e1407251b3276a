/*
 * Turns the query of a text field into a popover of people: the search gives results,
 * useSteadyRows hands them on as rows, excluded keys are dropped, and what remains becomes
 * suggestions drawn by FoundUser. Choosing one reports its key first and then closes the popover.
 * Whether a search is running goes out separately through onLoadingChange.
 */
import { useEffect, useEffectEvent } from "react";
import { AddressOrKey } from "@/identity/people/address-or-key";
import { AvatarFollowBadges } from "@/identity/people/profile-picture";
import { useDisplayName } from "@/identity/people/use-display-name";
import { useProfilesBatch } from "@/identity/people/use-profile";
import { UserAvatar } from "@/identity/people/user-avatar";
import { Badge } from "@/ui/controls/badge";
import { type SuggestionField, SuggestionPopover } from "@/ui/suggestion-popover";
import { useSteadyRows } from "@/ui/use-steady-rows";
import type { UserSearchResult } from "./offered-users";
import { useUserSearch } from "./use-user-search";

/**
 * One shared array, so an omitted prop keeps its identity from render to render; a literal default
 * would hand useUserSearch a new list each time.
 */
const NOBODY: readonly string[] = [];

/** Offers people while their name is typed in a text field. Mounted as long as it may show. */
export function UserSearchPopup({
  priorityPubkeys = NOBODY,
  excludePubkeys = NOBODY,
  onSelectPubkey,
  onLoadingChange,
  ...fieldProps
}: SuggestionField & {
  /** Offered before everybody else. */
  priorityPubkeys?: readonly string[] | undefined;
  excludePubkeys?: readonly string[];
  onSelectPubkey: (pubkey: string) => void;
  onLoadingChange?: (isLoading: boolean) => void;
}) {
  const { query, onClose } = fieldProps;
  const { results, isSearching } = useUserSearch(query, priorityPubkeys);
  const { rows, handlers } = useSteadyRows(results, ({ pubkey }) => pubkey, query);
  // Filtered after the rows are steadied, so a key that becomes excluded is gone at the next
  // render, whichever rows the hook returns.
  const shown = rows.filter(({ pubkey }) => !excludePubkeys.includes(pubkey));
  useProfilesBatch(shown.map(({ pubkey }) => pubkey));

  // Calls the newest onLoadingChange without being a dependency, so a parent that passes a new
  // function on each render doesn't set off the effect again.
  const reportLoading = useEffectEvent((isLoading: boolean) => onLoadingChange?.(isLoading));
  useEffect(() => {
    reportLoading(isSearching);
    // Also runs on unmount, so a popup that goes away in the middle of a search doesn't leave its
    // parent loading.
    return () => reportLoading(false);
  }, [isSearching]);

  const suggestions = shown.map((user) => ({
    key: `option-${user.pubkey}`,
    shown: <FoundUser {...user} />,
    choose() {
      onSelectPubkey(user.pubkey);
      onClose();
    },
  }));
  return (
    <div className="contents" {...handlers}>
      <SuggestionPopover {...fieldProps} label="People" groups={[{ suggestions }]} className="w-80" />
    </div>
  );
}

function FoundUser({ pubkey, isGitFollow, isSocialFollow }: UserSearchResult) {
  const { name, isPlaceholder } = useDisplayName(pubkey);
  return (
    <>
      <span aria-hidden className="contents">
        <AvatarFollowBadges size="md" showSocial={isSocialFollow} showGit={isGitFollow}>
          <UserAvatar pubkey={pubkey} noHoverCard showFollowIndicator={false} />
        </AvatarFollowBadges>
      </span>
      <span className="min-w-0 flex-1">
        {!isPlaceholder && <span className="block truncate font-medium">{name}</span>}
        <span className="flex items-center gap-1 text-xs">
          <AddressOrKey pubkey={pubkey} />
          {isSocialFollow && <Badge variant="secondary">Social follow</Badge>}
          {isGitFollow && <Badge variant="secondary">Git follow</Badge>}
        </span>
      </span>
    </>
  );
}
