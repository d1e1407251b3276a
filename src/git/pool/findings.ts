/**
 * What was found out by reading, by key. What could not be read is tried again whenever somebody asks for it, and so is
 * all else once it is in doubt.
 */
export class Findings<T> {
  /** With the round of doubt in which it began to be read. */
  private readonly found = new Map<string, { finding: T | "unavailable"; round: number }>();
  private readonly attempts = new Map<string, { end: Promise<void>; round: number }>();
  private round = 0;
  /** Grows with everything new, so that what rests on it can be worked out again. */
  revision = 0;

  get(key: string): T | "unavailable" | undefined {
    return this.found.get(key)?.finding;
  }

  /** Whoever was asked may say something else by now. What they said stands until then, or what rests on it would flicker. */
  doubt(): void {
    this.round++;
  }

  /** Completes once the thing is known, or this attempt to read it has failed. */
  async ensure(key: string, read: () => Promise<T | undefined>): Promise<void> {
    const { round } = this;
    const known = this.found.get(key);
    if (known && known.finding !== "unavailable" && known.round === round) return;
    const underway = this.attempts.get(key);
    const attempt = underway ?? { end: this.attempt(key, read), round };
    this.attempts.set(key, attempt);
    await attempt.end;
    if (attempt.round < round) await this.ensure(key, read);
  }

  private async attempt(key: string, read: () => Promise<T | undefined>): Promise<void> {
    const { round } = this;
    const before = this.get(key);
    const finding = await read().catch(() => undefined);
    this.attempts.delete(key);
    // Who fails says nothing against what was found before.
    if (finding === undefined && before !== undefined) return;
    if (finding !== before) this.revision++;
    this.found.set(key, { finding: finding ?? "unavailable", round });
  }
}
