/** Runs what shares a key one after another, whatever became of the one before; other keys don't wait. */
export class InOrder {
  private readonly latest = new Map<string, Promise<unknown>>();

  run<T>(key: string, work: () => Promise<T>): Promise<T> {
    const result = (this.latest.get(key) ?? Promise.resolve()).then(work);
    const settled = result.then(
      () => {},
      () => {},
    );
    this.latest.set(key, settled);
    settled.then(() => {
      if (this.latest.get(key) === settled) this.latest.delete(key);
    });
    return result;
  }
}

const inThisWindow = new InOrder();

/** The same for all windows of the app on this device. Where the browser has no locks, it holds for this window alone. */
export function inOrderAcrossWindows<T>(key: string, work: () => Promise<T>): Promise<T> {
  const locks = globalThis.navigator?.locks;
  return locks ? locks.request(key, work) : inThisWindow.run(key, work);
}
