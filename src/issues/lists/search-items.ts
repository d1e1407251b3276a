import type { ItemSummary } from "@/events/threads/current-item-state";
import { idleTime, workInSlices } from "@/lib/hand-back-thread";
import { isNearlyWord } from "@/lib/mistyped-words";
import { plainLetters } from "@/lib/plain-letters";

type Searched = Pick<ItemSummary, "currentSubject" | "originalSubject" | "content"> & {
  readonly targetBranch?: string | undefined;
};

/** What is searched of an item, most telling first. */
class SearchTexts {
  readonly subject: string;
  readonly others: string;
  readonly #item: Searched;
  #content: string | undefined;

  constructor(item: Searched) {
    this.subject = plainLetters(item.currentSubject);
    this.others = plainLetters(`${item.originalSubject} ${item.targetBranch ?? ""}`);
    this.#item = item;
  }

  /** Long; most words stand in a title. */
  get content(): string {
    this.#content ??= plainLetters(this.#item.content);
    return this.#content;
  }
}

const textsOfItems = new WeakMap<Searched, SearchTexts>();

/** An item is another object whenever it changes, so that its texts are made once. */
function textsOf(item: Searched): SearchTexts {
  const known = textsOfItems.get(item);
  if (known) return known;
  const texts = new SearchTexts(item);
  textsOfItems.set(item, texts);
  return texts;
}

/** Makes the texts of thousands of items before somebody types the first letter, in time that nobody else needs. */
export async function prepareSearch(items: readonly Searched[], signal: AbortSignal): Promise<void> {
  await idleTime();
  await workInSlices(
    (function* () {
      for (const item of items) yield void textsOf(item).content;
    })(),
    signal,
  );
}

/** How well an item holds a word; 0 when it doesn't. A title counts more than what stands below it. */
function relevanceOf(word: string, texts: SearchTexts): number {
  const at = texts.subject.indexOf(word);
  if (at >= 0) return at === 0 || texts.subject[at - 1] === " " ? 5 : 4;
  if (texts.others.includes(word)) return 2;
  return texts.content.includes(word) ? 1 : 0;
}

/** The items that hold every word in some way, most relevant first. */
function rank<Item extends Searched>(
  items: readonly Item[],
  words: readonly string[],
  relevance: (word: string, texts: SearchTexts) => number,
): Item[] {
  const ranked: { item: Item; total: number }[] = [];
  for (const item of items) {
    const texts = textsOf(item);
    let total = 0;
    const holdsAll = words.every((word) => {
      const found = relevance(word, texts);
      total += found;
      return found > 0;
    });
    if (holdsAll) ranked.push({ item, total });
  }
  return ranked.sort((a, b) => b.total - a.total).map(({ item }) => item);
}

const wordsOf = (text: string) => text.split(/\s+/).filter(Boolean);

/** Takes words of titles that are nearly those of the query for the same. */
function forgivingRelevance(items: readonly Searched[], words: readonly string[]): typeof relevanceOf {
  const titleWords = [...new Set(items.flatMap((item) => wordsOf(textsOf(item).subject)))];
  const meant = new Map(
    words.map((word) => [word, new Set(titleWords.filter((titleWord) => isNearlyWord(word, titleWord)))]),
  );
  return (word, texts) => {
    const isMeant =
      !texts.subject.includes(word) &&
      wordsOf(texts.subject).some((titleWord) => meant.get(word)?.has(titleWord));
    return isMeant ? 3 : relevanceOf(word, texts);
  };
}

/**
 * The items that hold every word of the query, most relevant first. If there are none, those whose titles nearly do, for
 * whoever mistyped. All of them for a blank query.
 */
export function searchItems<Item extends Searched>(items: readonly Item[], query: string): readonly Item[] {
  const words = wordsOf(plainLetters(query));
  if (words.length === 0) return items;
  const found = rank(items, words, relevanceOf);
  if (found.length > 0 || words.join("").length < 3) return found;
  return rank(items, words, forgivingRelevance(items, words));
}
