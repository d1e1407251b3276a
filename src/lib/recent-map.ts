/**
 * A map with a limit: once its values weigh too much together, those that were not used for the longest time go. The
 * newest one stays, however heavy it is.
 */
export class RecentMap<Value> {
  /** In the order of their last use. */
  private readonly values = new Map<string, Value>();
  private weight = 0;

  constructor(
    private readonly mostWeight: number,
    private readonly weigh: (value: Value) => number = () => 1,
  ) {}

  get size(): number {
    return this.values.size;
  }

  keys(): IterableIterator<string> {
    return this.values.keys();
  }

  get(key: string): Value | undefined {
    const value = this.values.get(key);
    if (value === undefined) return undefined;
    this.values.delete(key);
    this.values.set(key, value);
    return value;
  }

  set(key: string, value: Value): void {
    if (this.get(key) === value) return; // large values take a while to weigh
    this.delete(key);
    this.values.set(key, value);
    this.weight += this.weigh(value);
    for (const oldest of this.values.keys()) {
      if (this.weight <= this.mostWeight || oldest === key) break;
      this.delete(oldest);
    }
  }

  delete(key: string): void {
    const value = this.values.get(key);
    if (value === undefined) return;
    this.values.delete(key);
    this.weight -= this.weigh(value);
  }

  clear(): void {
    this.values.clear();
    this.weight = 0;
  }
}
