import type { BehaviorSubject } from "rxjs";
import {
  applyNotificationChanges,
  type PendingNotificationChange,
  queueNotificationChange,
  readPendingNotificationChanges,
  removePendingNotificationChanges,
} from "./queued-changes";
import { broughtBack, type NotificationReadState, readStatesEqual } from "./read-state";

/** A change is made to the state as it is at that moment: other windows may have changed it since it was shown. */
export type NotificationChange = (state: NotificationReadState) => NotificationReadState;

/** The read state as all windows of this device have changed it. What isn't published yet waits in the storage. */
export class LocalReadState {
  constructor(
    readonly pubkey: string,
    readonly state$: BehaviorSubject<NotificationReadState>,
    readonly storage: Storage,
  ) {}

  get state(): NotificationReadState {
    return this.state$.value;
  }

  /** Nothing where the storage can't be read: then nothing could be queued either. */
  get queue(): PendingNotificationChange[] {
    try {
      return readPendingNotificationChanges(this.storage, this.pubkey);
    } catch {
      return [];
    }
  }

  /** Makes the queued changes on top of a state, and shows that. */
  takeOver(state = this.state): void {
    const next = applyNotificationChanges(state, this.queue);
    if (!readStatesEqual(next, this.state)) this.state$.next(next);
  }

  /** Says whether anything is different now. Fails when the change can't be stored: it isn't made then. */
  change(change: NotificationChange, replace: boolean): boolean {
    this.takeOver();
    const current = this.state;
    const next = replace ? broughtBack(change(current), current) : change(current);
    if (!replace && readStatesEqual(current, next)) return false;
    queueNotificationChange(this.storage, this.pubkey, current, next, replace);
    this.state$.next(next);
    return true;
  }

  /** Once they are published. */
  forget(changes: readonly PendingNotificationChange[]): void {
    removePendingNotificationChanges(this.storage, this.pubkey, changes);
  }
}
