const MOST_IDS = 200;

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

  constructor(private readonly read: (ids: readonly string[]) => Promise<unknown>) {}

  /** Gives whether the id was read together with others. A lone one is left to the caller. */
  join(id: string): Promise<boolean> {
    const batch = this.open ?? this.begin();
    batch.ids.add(id);
    if (batch.ids.size >= MOST_IDS) this.open = undefined;
    return batch.isRead;
  }

  private begin(): Batch {
    const ids = new Set<string>();
    const read = async () => {
      await new Promise((resolve) => setTimeout(resolve));
      if (this.open === batch) this.open = undefined;
      if (ids.size > 1) await this.read([...ids]);
      return ids.size > 1;
    };
    const batch: Batch = { ids, isRead: read() };
    this.open = batch;
    return batch;
  }
}
