import { type Observable, Subject, type Subscription } from "rxjs";
import type { RelayProgress } from "../subscriptions/relay-progress";

interface Registration {
  pubkey: string;
  progress: RelayProgress;
}

/** What is being read for the signed-in person; whatever is registered anew takes the place of the old. */
class ActiveRegistration<R extends Registration> {
  #active: R | undefined;
  #following: Subscription | undefined;
  readonly changes$ = new Subject<void>();

  get(pubkey: string): R | undefined {
    return this.#active?.pubkey === pubkey ? this.#active : undefined;
  }

  activate(registration: R): () => void {
    this.#replace(registration);
    return () => {
      if (this.#active?.progress === registration.progress) this.#replace(undefined);
      else registration.progress.end(); // another one has taken its place
    };
  }

  #replace(registration: R | undefined): void {
    this.#following?.unsubscribe();
    this.#active?.progress.end();
    this.#active = registration;
    this.#following = registration?.progress.changes$.subscribe(() => this.changes$.next());
    this.changes$.next();
  }
}

/** How far the signed-in person's own lists have been read. */
export class OwnListsProgress {
  #registration = new ActiveRegistration();
  /** Signals every change of the registration and of each relay in it. */
  readonly changes$: Observable<void> = this.#registration.changes$.asObservable();

  /** Returns what takes the registration back. */
  activate(pubkey: string, progress: RelayProgress): () => void {
    return this.#registration.activate({ pubkey, progress });
  }

  get(pubkey: string): RelayProgress | undefined {
    return this.#registration.get(pubkey)?.progress;
  }
}

export interface DeletionsRead extends Registration {
  /** By kind, the list whose deletion is looked for. */
  candidateIds: ReadonlyMap<number, string>;
}

/** How far relays have been asked whether any of those lists was deleted. */
class OwnDeletionsProgress {
  #registration = new ActiveRegistration<DeletionsRead>();
  readonly changes$: Observable<void> = this.#registration.changes$.asObservable();

  activate(pubkey: string, candidateIds: ReadonlyMap<number, string>, progress: RelayProgress): () => void {
    return this.#registration.activate({ pubkey, candidateIds: new Map(candidateIds), progress });
  }

  get(pubkey: string): DeletionsRead | undefined {
    return this.#registration.get(pubkey);
  }
}

export const ownListsProgress = new OwnListsProgress();
export const ownDeletionsProgress = new OwnDeletionsProgress();
