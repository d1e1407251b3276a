import type { RefName } from "@/lib/ref-name";
/** The branches and tags of a repository as its maintainers last signed them. */
export interface RepositoryStateSnapshot {
  refs: readonly { name: RefName; commitId: string; tagId?: string }[];
  /** The ref that HEAD names, in full. It may be missing from the list. */
  headRef?: string;
  /** When the state event was made, in Unix seconds. */
  createdAt: number;
}

/** Null: the repository is known to have no state event. Undefined: nobody knows yet. */
export type KnownState = RepositoryStateSnapshot | null | undefined;

const FIRST_DELAY_MS = 2_000;
const LONGEST_DELAY_MS = 300_000;
const RECENT_SECONDS = 300;

export function repositoryStateSnapshotsEqual(a: KnownState, b: KnownState): boolean {
  if (a === b) return true;
  if (!a || !b) return false;
  const refs = new Map(a.refs.map((ref) => [ref.name, ref]));
  return (
    a.headRef === b.headRef &&
    a.createdAt === b.createdAt &&
    a.refs.length === b.refs.length &&
    b.refs.every(
      ({ name, commitId, tagId }) => refs.get(name)?.commitId === commitId && refs.get(name)?.tagId === tagId,
    )
  );
}

/**
 * Holds the signed state, and asks the servers again while they lag behind a new one: after 2 seconds, then
 * after twice as long each time.
 */
export class RepositoryStateTracker {
  currentState: KnownState;
  /** When the servers are asked again, in milliseconds since the epoch. */
  retryAt: number | undefined;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private delay = FIRST_DELAY_MS;

  isRecent(): boolean {
    const { currentState } = this;
    return (
      Boolean(currentState) &&
      Math.floor(Date.now() / 1000) - (currentState?.createdAt ?? 0) <= RECENT_SECONDS
    );
  }

  /** Does nothing but cancel what was planned when the state event is no longer recent. */
  scheduleBackoffFetch(fetch: () => void): void {
    this.cancelBackoff();
    if (!this.isRecent()) return;
    this.retryAt = Date.now() + this.delay;
    this.timer = setTimeout(() => {
      this.cancelBackoff();
      fetch();
    }, this.delay);
    this.delay = Math.min(this.delay * 2, LONGEST_DELAY_MS);
  }

  cancelBackoff(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.retryAt = undefined;
  }

  resetBackoff(): void {
    this.cancelBackoff();
    this.delay = FIRST_DELAY_MS;
  }
}
