import Fuse from "fuse.js";
import type { ItemSummary } from "@/events/threads/current-item-state";

type Searched = Pick<ItemSummary, "currentSubject" | "originalSubject" | "content"> & {
  readonly targetBranch?: string | undefined;
};

/** As people type it: without accents and capitals. */
function plain(text: string): string {
  return text.normalize("NFD").replace(/\p{M}/gu, "").toLowerCase();
}

interface SearchTexts {
  readonly subject: string;
  readonly others: string;
  readonly content: string;
}

const textsOfItems = new WeakMap<Searched, SearchTexts>();

/** An item is another object whenever it changes, so that its texts are made once. */
function textsOf(item: Searched): SearchTexts {
  const known = textsOfItems.get(item);
  if (known) return known;
  const texts = {
    subject: plain(item.currentSubject),
    others: plain(`${item.originalSubject} ${item.targetBranch ?? ""}`),
    content: plain(item.content),
  };
  textsOfItems.set(item, texts);
  return texts;
}

/** How well the item holds every word; 0 when one is missing. A title counts more than what stands below it. */
function relevanceOf(item: Searched, words: readonly string[]): number {
  const { subject, others, content } = textsOf(item);
  let relevance = 0;
  for (const word of words) {
    const at = subject.indexOf(word);
    if (at >= 0) relevance += at === 0 || subject[at - 1] === " " ? 5 : 4;
    else if (others.includes(word)) relevance += 2;
    else if (content.includes(word)) relevance += 1;
    else return 0;
  }
  return relevance;
}

const TYPOS = { keys: ["subject"], threshold: 0.35, ignoreLocation: true };

/**
 * The items that hold every word of the query, most relevant first; then those whose titles are nearly so, for whoever
 * mistyped. All of them for a blank query.
 */
export function searchItems<Item extends Searched>(items: readonly Item[], query: string): readonly Item[] {
  const words = plain(query).split(/\s+/).filter(Boolean);
  if (words.length === 0) return items;
  const ranked = items
    .map((item) => ({ item, relevance: relevanceOf(item, words) }))
    .filter(({ relevance }) => relevance > 0)
    .sort((a, b) => b.relevance - a.relevance);
  const found = ranked.map(({ item }) => item);
  if (found.length > 0 || words.join("").length < 3) return found;
  const titles = items.map((item) => ({ item, subject: textsOf(item).subject }));
  return new Fuse(titles, TYPOS).search(words.join(" ")).map((match) => match.item.item);
}
