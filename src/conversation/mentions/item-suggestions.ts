/*
 * Picks what to suggest for the word behind a "#". The query is folded by plainLetters once,
 * deleted items are dropped, and the rest serve two separate searches: one counts and ranks the
 * labels they carry, the other ranks the items themselves. Both sort before they cut to their
 * limit, so the limit drops the weakest matches.
 */
import { isSingleWordLabel } from "@/events/items/label-words";
import type { ItemSummary } from "@/events/threads/current-item-state";
import { compareNames } from "@/lib/name-order";
import { plainLetters } from "@/lib/plain-letters";

const MOST_LABELS = 3;
const MOST_ITEMS = 6;

/** As many digits of an id as people see of it. */
export const SHOWN_ID_LENGTH = 8;

export type SuggestedItem = ItemSummary & { referenceType: "issue" | "pr" };

/** What somebody may mean who has typed "#" and the query. */
export function suggestItemReferences(
  query: string,
  issues: readonly ItemSummary[],
  prs: readonly ItemSummary[],
): { labels: string[]; items: SuggestedItem[] } {
  const wanted = plainLetters(query);
  const isThere = ({ status }: ItemSummary) => status !== "deleted";
  return {
    labels: suggestLabels(wanted, [...issues, ...prs].filter(isThere)),
    items: suggestItems(wanted, issues.filter(isThere), prs.filter(isThere)),
  };
}

function suggestLabels(wanted: string, items: readonly ItemSummary[]): string[] {
  // Counts how many times the items list each label: one on two open issues and a deleted one
  // counts 2, as deleted items are gone by now.
  const uses = new Map<string, number>();
  for (const { labels } of items) for (const label of labels) uses.set(label, (uses.get(label) ?? 0) + 1);
  const isExact = (label: string) => Number(plainLetters(label) === wanted);
  return [...uses.keys()]
    .filter((label) => plainLetters(label).includes(wanted) && isSingleWordLabel(label))
    .sort((a, b) => isExact(b) - isExact(a) || (uses.get(b) ?? 0) - (uses.get(a) ?? 0) || compareNames(a, b))
    .slice(0, MOST_LABELS);
}

function suggestItems(
  wanted: string,
  issues: readonly ItemSummary[],
  prs: readonly ItemSummary[],
): SuggestedItem[] {
  // An empty query matches every item, since any text starts with and includes "".
  const isMeant = ({ id, currentSubject }: ItemSummary) =>
    id.startsWith(wanted) || plainLetters(currentSubject).includes(wanted);
  // Only a whole id or exactly its first eight digits lifts an item to the top. "9a7e" still finds
  // an item by its id, but gives it no precedence.
  const isNamed = ({ id }: ItemSummary) => Number(id === wanted || id.slice(0, SHOWN_ID_LENGTH) === wanted);
  const isOpen = ({ status }: ItemSummary) => Number(status === "open");
  return [
    ...issues.filter(isMeant).map((item) => ({ item, referenceType: "issue" as const })),
    ...prs.filter(isMeant).map((item) => ({ item, referenceType: "pr" as const })),
  ]
    .sort(
      ({ item: a }, { item: b }) =>
        isNamed(b) - isNamed(a) ||
        isOpen(b) - isOpen(a) ||
        b.lastActivityAt - a.lastActivityAt ||
        (a.id < b.id ? -1 : 1),
    )
    .slice(0, MOST_ITEMS)
    .map(({ item, referenceType }) => ({ ...item, referenceType }));
}
