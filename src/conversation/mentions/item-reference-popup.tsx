/*
 * Shows a popover of suggestions for what is typed after a "#": labels first, then issues and pull
 * requests. The items from the repository's context are narrowed to those that name one of its
 * coordinates, then go with the query to suggestItemReferences, which picks and orders them. A
 * choice leaves through onSelect as finished text, and the caller puts it into the field.
 */
import { Hash } from "lucide-react";
import { neventEncode } from "nostr-tools/nip19";
import { useMemo } from "react";
import { repoQueryCoordinates } from "@/events/authority/repository-coordinates";
import type { ItemSummary } from "@/events/threads/current-item-state";
import { knownItems } from "@/nostr/subscriptions/relay-progress";
import { ITEM_STATUS_STYLES, ItemStatusIcon, PR_STATUS_OVERRIDES } from "@/repo/items/item-status";
import { useRepoItems } from "@/repo/items/repo-items-context";
import { useOptionalRepoContext } from "@/repo/repo-context";
import { Name } from "@/ui/name";
import { type SuggestionField, SuggestionPopover } from "@/ui/suggestion-popover";
import { SHOWN_ID_LENGTH, type SuggestedItem, suggestItemReferences } from "./item-suggestions";

/**
 * One shared list, because a new [] at each render would look like a change to the useMemo calls
 * below and make them run again.
 */
const NO_ITEMS: readonly ItemSummary[] = [];

/** Offers the labels, issues and pull requests of the repository while they are named after a "#". */
export function ItemReferencePopup({
  onSelect,
  ...fieldProps
}: SuggestionField & {
  /** Given what is to stand in the text. */
  onSelect: (text: string) => void;
}) {
  const { query } = fieldProps;
  const repo = useOptionalRepoContext()?.repo;
  const known = useRepoItems();
  const issues = knownItems(known.issues) ?? NO_ITEMS;
  const prs = knownItems(known.prs) ?? NO_ITEMS;
  const [ownIssues, ownPrs] = useMemo(() => {
    // Without a repository the set is empty, so that no item counts as its own and nothing is
    // suggested.
    const own = new Set(repo && repoQueryCoordinates(repo));
    // An item may name several repositories; one coordinate in common is enough.
    const isOwn = ({ repoCoords }: ItemSummary) => repoCoords.some((coordinate) => own.has(coordinate));
    return [issues.filter(isOwn), prs.filter(isOwn)];
  }, [repo, issues, prs]);
  const { labels, items } = useMemo(
    () => suggestItemReferences(query, ownIssues, ownPrs),
    [query, ownIssues, ownPrs],
  );
  return (
    <SuggestionPopover
      {...fieldProps}
      label="Labels, issues and pull requests"
      emptyText="No matches. Keep typing to use a hashtag."
      className="w-80"
      groups={[
        {
          heading: { text: "Labels", name: "Labels" },
          suggestions: labels.map((label) => ({
            key: `label-${label}`,
            shown: (
              <>
                <Hash className="size-3.5 shrink-0 text-muted" aria-hidden />
                <Name>{label}</Name>
              </>
            ),
            // The space behind the label ends the word: findMentionTrigger finds no trigger across
            // a space, so the suggestions do not come back at once.
            choose: () => onSelect(`#${label} `),
          })),
        },
        {
          heading: { text: "Issues & PRs", name: "Issues and pull requests" },
          suggestions: items.map((item) => ({
            key: item.id,
            shown: <FoundItem item={item} />,
            choose() {
              const { id, pubkey: author, kind } = item.event;
              // The same form that rewriteIssueShorthands gives to a typed id, so chosen and typed
              // references read alike.
              onSelect(`nostr:${neventEncode({ id, author, kind })} `);
            },
          })),
        },
      ]}
    />
  );
}

function FoundItem({ item: { id, referenceType, status, currentSubject } }: { item: SuggestedItem }) {
  const isIssue = referenceType === "issue";
  // The overrides are for pull requests alone; a status without one falls back to the wording that
  // issues use.
  const { label } = (isIssue ? undefined : PR_STATUS_OVERRIDES[status]) ?? ITEM_STATUS_STYLES[status];
  return (
    <>
      <ItemStatusIcon status={status} variant={referenceType} />
      <span className="min-w-0 flex-1">
        <Name dir="auto" className="block text-left">
          {currentSubject || "Untitled"}
        </Name>
        <span className="block text-xs text-muted">
          {isIssue ? "Issue" : "PR"} #{id.slice(0, SHOWN_ID_LENGTH)} · {label}
        </span>
      </span>
    </>
  );
}
