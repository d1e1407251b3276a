/** Something that a page is about to ask for. */
interface WantedSoon {
  /** "diff" stands for the trees of a commit and of its parent. */
  what: "tree" | "history" | "diff" | "blob";
  /** That of the commit or file. */
  id: string;
  /** How many levels of a tree, or how many commits of a history. */
  extent?: number;
}

interface Reading extends WantedSoon {
  answer: Promise<unknown>;
}

/** What was begun before the page that shows it asks; its own read then waits for that. There are only ever a few. */
export class ReadsAhead {
  private readings: readonly Reading[] = [];

  private get({ what, id, extent }: WantedSoon): Reading | undefined {
    return this.readings.find((one) => one.what === what && one.id === id && one.extent === extent);
  }

  /** Never fails, and doesn't read again what is being read already. */
  begin(wanted: WantedSoon, read: () => Promise<unknown>): Promise<unknown> {
    const known = this.get(wanted);
    if (known) return known.answer;
    // What it reads first looks here, and must not wait for itself.
    const answer = read().catch(() => undefined);
    const reading = { ...wanted, answer };
    this.readings = [...this.readings, reading];
    return answer.finally(() => {
      this.readings = this.readings.filter((one) => one !== reading);
    });
  }

  /** What is being read of that kind, to whatever extent. */
  find(what: WantedSoon["what"], id: string): Promise<unknown> | undefined {
    return this.readings.find((one) => one.what === what && one.id === id)?.answer;
  }

  /** Waits for what was begun ahead. When no server gave it, only further ones are worth asking. */
  async hasFailed(wanted: WantedSoon, fallbackUrls: readonly string[] = []): Promise<boolean> {
    const reading = this.get(wanted);
    return reading !== undefined && (await reading.answer) === undefined && fallbackUrls.length === 0;
  }
}
