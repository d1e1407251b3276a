interface TurnResult<T> {
  url: string;
  answer: T;
  /** Those that were asked before and are still silent. */
  overtaken: readonly string[];
}

/**
 * Asks one server after the other until one has an answer. The next one's turn comes when the last has nothing to
 * give, or when `ask` calls `hurry` because it takes too long: from then on whoever answers first
 * counts. Servers may become known meanwhile. `ask` must not fail.
 */
export function askInTurn<T>(
  urls: () => readonly string[],
  ask: (url: string, hurry: () => void) => Promise<T | undefined>,
): Promise<TurnResult<T> | undefined> {
  return new Promise((resolve) => {
    /** Those that have yet to answer, in the order of their turns. */
    const waiting = new Set<string>();
    const asked: string[] = [];
    let isOver = false;
    const takeTurn = () => {
      const url = isOver ? undefined : urls().find((other) => !asked.includes(other));
      if (url === undefined) return;
      const turn = asked.push(url);
      waiting.add(url);
      const passOn = () => {
        if (asked.length === turn) takeTurn();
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
