/** What was found out by reading, by key. What could not be read is tried again whenever somebody asks for it. */
export class Findings<T> {
  private readonly found = new Map<string, T | "unavailable">();
  private readonly attempts = new Map<string, Promise<void>>();
  /** Grows with everything new, so that what rests on it can be worked out again. */
  revision = 0;

  get(key: string): T | "unavailable" | undefined {
    return this.found.get(key);
  }

  /** Completes once the thing is known, or this attempt to read it has failed. */
  async ensure(key: string, read: () => Promise<T | undefined>): Promise<void> {
    // While it is tried again the earlier finding stands, or what rests on it would flicker.
    const known = this.found.get(key);
    if (known !== undefined && known !== "unavailable") return;
    const attempt = this.attempts.get(key) ?? this.attempt(key, read);
    this.attempts.set(key, attempt);
    await attempt;
  }

  private async attempt(key: string, read: () => Promise<T | undefined>): Promise<void> {
    const finding = (await read().catch(() => undefined)) ?? "unavailable";
    if (finding !== this.found.get(key)) this.revision++;
    this.found.set(key, finding);
    this.attempts.delete(key);
  }
}
