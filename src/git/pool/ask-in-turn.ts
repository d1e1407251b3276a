export interface TurnResult<T> {
  url: string;
  answer: T;
  /** Those that were asked before and are still silent. */
  overtaken: readonly string[];
}

/**
 * Asks one server after the other until one has an answer. The next one's turn comes when the last has nothing to
 * give, or when `ask` calls `hurry` because it takes too long: from then on whoever answers first counts. `ask` must
 * not fail.
 */
export function askInTurn<T>(
  urls: readonly string[],
  ask: (url: string, hurry: () => void) => Promise<T | undefined>,
): Promise<TurnResult<T> | undefined> {
  return new Promise((resolve) => {
    /** Those that have yet to answer, in the order of their turns. */
    const waiting = new Set<string>();
    let nextTurn = 0;
    let isOver = false;
    const takeTurn = () => {
      const turn = nextTurn;
      const url = urls[turn];
      if (isOver || url === undefined) return;
      nextTurn += 1;
      waiting.add(url);
      const passOn = () => {
        if (nextTurn === turn + 1) takeTurn();
      };
      ask(url, passOn).then((answer) => {
        if (answer !== undefined) {
          isOver = true;
          const before = [...waiting];
          resolve({ url, answer, overtaken: before.slice(0, before.indexOf(url)) });
          return;
        }
        waiting.delete(url);
        passOn();
        if (waiting.size === 0) resolve(undefined);
      });
    };
    takeTurn();
    if (waiting.size === 0) resolve(undefined);
  });
}
