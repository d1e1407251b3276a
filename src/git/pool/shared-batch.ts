const MOST_IDS = 500;

interface Batch {
  ids: Set<string>;
  /** Whether there were several ids, which have been read together. */
  isRead: Promise<boolean>;
}

/**
 * Joins what is asked for at the same moment: the rows of a list each want their own commit, and a request for
 * each of a thousand would take minutes.
 */
export class SharedBatch {
  private open: Batch | undefined;
  /** By id, until it was read: whoever wants the same one waits for it. */
  private readonly underway = new Map<string, Batch>();

  constructor(private readonly read: (ids: readonly string[]) => Promise<unknown>) {}

  /** Gives whether the id was read together with others. A lone one is left to the caller. */
  join(id: string): Promise<boolean> {
    const batch = this.underway.get(id) ?? this.open ?? this.begin();
    batch.ids.add(id);
    this.underway.set(id, batch);
    if (batch.ids.size >= MOST_IDS && batch === this.open) this.open = undefined;
    return batch.isRead;
  }

  private begin(): Batch {
    const ids = new Set<string>();
    const read = async () => {
      await new Promise((resolve) => setTimeout(resolve));
      if (this.open === batch) this.open = undefined;
      try {
        if (ids.size > 1) await this.read([...ids]);
      } finally {
        for (const id of ids) this.underway.delete(id);
      }
      return ids.size > 1;
    };
    const batch: Batch = { ids, isRead: read() };
    this.open = batch;
    return batch;
  }
}
