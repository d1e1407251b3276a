import type { AccountManager, IAccount, SerializedAccount } from "applesauce-accounts";
import { AmberClipboardAccount, NostrConnectAccount } from "applesauce-accounts/accounts";
import { skip, take } from "rxjs";
import { DatabaseNotOpenYetError } from "@/device/object-database";
import type { SecretStorage } from "@/device/secret-storage";
import { isDoneWithin } from "@/lib/done-within";
import { inOrderAcrossWindows } from "@/lib/in-order";
import { without } from "@/lib/sets";
import { toast } from "@/ui/feedback/toast-store";
import { isAccountRecord, mergeRecords, parseRecords, type RecordWish } from "./account-records";
import { openSignerPage } from "./signer-page";
import { attachSignerNudges, endSignerRequests } from "./signer-prompts";
import { readUnsavedRecords, updateUnsavedRecords } from "./unsaved-records";

const ACCOUNTS_KEY = "accounts";
const ACTIVE_ACCOUNT_KEY = "active-account";
/** Ids only. Writing the sealed list takes a moment, and who logs out may close the page in the same one. */
const REMOVED_ACCOUNTS_KEY = "removed-accounts";

/** Whether somebody was signed in last: known at once, while reading the accounts takes a moment. */
export function isSomebodyRemembered(): boolean {
  try {
    return Boolean(localStorage.getItem(ACTIVE_ACCOUNT_KEY));
  } catch {
    return false;
  }
}

/** For a visitor who was remembered, but can't be told by this device, and doesn't want to sign in. */
export function forgetWhoWasActive(): void {
  store(ACTIVE_ACCOUNT_KEY, "");
}

let settleRestoration: () => void;
/** Settles once the saved accounts are listed, or could not be read. Nobody signs in before that. */
export const accountsRestored = new Promise<void>((resolve) => {
  settleRestoration = resolve;
});

const CHANGES_IN_TURN = "brambleport:accounts";
/** Some browsers never finish what they store. */
export const LONGEST_SAVING_MS = 8_000;

/** Settles once every change of the accounts up to now is saved, or couldn't be. */
export function accountChangesSaved(): Promise<void> {
  return inOrderAcrossWindows(CHANGES_IN_TURN, async () => {}).catch(() => {});
}

/**
 * Lists the accounts saved on this device, then keeps the saved list and the app's other windows in step with every
 * later change. Never fails: what cannot be read stays stored as it is.
 */
export async function restoreAndPersistAccounts(
  manager: AccountManager,
  secrets: SecretStorage,
): Promise<void> {
  try {
    await new SavedAccounts(manager, secrets).start();
  } catch (error) {
    console.warn("This browser keeps nothing, so accounts last until the page closes:", error);
    manager.accounts$.pipe(skip(1), take(1)).subscribe(tellNotKept);
  }
  settleRestoration();
}

function tellNotKept(): void {
  toast({
    title: "This device can't keep who is signed in",
    description: "You will have to sign in again after closing or reloading the page.",
    variant: "destructive",
  });
}

export function tellStillSaving(): void {
  toast({
    title: "This device is still saving who signed in",
    description: "Keep this page open for a moment, or you may have to sign in again.",
  });
}

function tellSavedAtLast(): void {
  toast({ title: "This device has saved who signed in", variant: "success" });
}

/** Some browsers show what one window wrote to another a little late, which then writes its own list over it. */
const LATE_LIST_MS = 2_000;

class SavedAccounts {
  /** What this window changed since its last write, by account. */
  private readonly wishes = new Map<string, { wish: RecordWish }>();
  /** When this window last saved an account for good. */
  private readonly savedAt = new Map<string, number>();
  /** Logged out in another window. A signer that is connected anew is, too, for a moment: the next list tells. */
  private readonly removedElsewhere = new Set<string>();
  private listed: readonly IAccount[] = [];
  private loaded = false;
  private applyingOtherWindow = false;
  /** Made active in another window before its record arrived here. */
  private awaitedActiveId: string | undefined;

  constructor(
    private readonly manager: AccountManager,
    private readonly secrets: SecretStorage,
  ) {}

  async start(): Promise<void> {
    for (const id of readRemovedIds()) this.wishes.set(id, { wish: "removed" });
    try {
      await this.restore();
      // Another window may still be saving who signed in there.
      if (this.awaitedActiveId !== undefined) {
        await isDoneWithin(LONGEST_SAVING_MS, accountChangesSaved());
        await this.restore();
      }
    } catch (error) {
      console.warn("Failed to restore accounts from localStorage:", error);
      if (error instanceof DatabaseNotOpenYetError) void error.answered.then(() => this.save());
    }
    if (this.wishes.size > 0) this.save();
    this.listed = this.manager.accounts;
    this.manager.accounts$.subscribe((accounts) => this.onListChange(accounts));
    // While the saved list is unread or lacks who was active, nobody being active says nothing about who was.
    const isActiveKnown = this.loaded && this.awaitedActiveId === undefined;
    this.manager.active$
      .pipe(skip(isActiveKnown ? 0 : 1))
      .subscribe((account) => this.onActiveChange(account));
    this.secrets.watch(ACCOUNTS_KEY, (text) => this.onStoredListChange(text));
    window.addEventListener("storage", ({ storageArea, key, newValue }) => {
      if (storageArea !== localStorage) return;
      if (key === ACTIVE_ACCOUNT_KEY) this.onStoredActiveChange(newValue ?? "");
      if (key !== REMOVED_ACCOUNTS_KEY) return;
      for (const id of parseIds(newValue)) {
        this.savedAt.delete(id); // now the list will lack it for a good reason
        this.removedElsewhere.add(id);
      }
    });
  }

  private async restore(): Promise<void> {
    this.takeOver(parseRecords(await this.secrets.read(ACCOUNTS_KEY)));
  }

  /** Lists who is saved, and who signed in on a page that was gone before it had saved them. */
  private takeOver(stored: readonly unknown[]): void {
    const storedIds = idsOf(stored);
    const unsaved = readUnsavedRecords().filter(({ id }) => !storedIds.has(id) && !this.wishes.has(id));
    const records = [...stored, ...unsaved];
    this.load(records, "Failed to re-open NostrConnect session:");
    for (const { id } of unsaved) this.wishes.set(id, { wish: "saved" });
    if (!this.manager.active) this.restoreActive(idsOf(records));
  }

  private load(records: readonly unknown[], reopenFailure: string): void {
    const before = new Set(this.manager.accounts);
    // What this window is about to write is newer than what is stored.
    const news = records.filter(isAccountRecord).filter(({ id }) => !this.wishes.has(id));
    this.manager.fromJSON(
      news.filter(({ id }) => this.manager.getAccount(id) === undefined),
      true,
    );
    for (const account of this.manager.accounts) {
      if (!before.has(account)) reopenSigner(account, reopenFailure);
    }
    for (const record of news) renewConnection(this.manager.getAccount(record.id), record, reopenFailure);
    this.loaded = true;
  }

  private restoreActive(recordedIds: ReadonlySet<string>): void {
    const id = localStorage.getItem(ACTIVE_ACCOUNT_KEY);
    this.awaitedActiveId = id && !recordedIds.has(id) ? id : undefined;
    if (!id || this.awaitedActiveId !== undefined) return;
    try {
      this.manager.setActive(id);
    } catch (error) {
      console.warn("Failed to restore last active account:", error);
    }
  }

  private onListChange(accounts: readonly IAccount[]): void {
    const before = this.listed;
    this.listed = accounts;
    if (this.applyingOtherWindow) return;
    const added = without(accounts, before);
    const removed = without(before, accounts);
    for (const { id } of added) this.wishes.set(id, { wish: "saved" });
    for (const account of removed) {
      this.wishes.set(account.id, { wish: "removed" });
      closeSigner(account);
    }
    updateRemovedIds(removed, added);
    updateUnsavedRecords(
      added,
      removed.map(({ id }) => id),
    );
    if (added.length > 0 || removed.length > 0) this.save();
  }

  private onActiveChange(account: IAccount | undefined): void {
    if (this.applyingOtherWindow) return;
    this.awaitedActiveId = undefined;
    store(ACTIVE_ACCOUNT_KEY, account?.id ?? "");
    if (account === undefined) return;
    // Should another window have removed it, being used again brings it back.
    if (!this.wishes.has(account.id)) this.wishes.set(account.id, { wish: "listed" });
    this.save();
  }

  private save(onSaved = () => {}): void {
    const isSigningIn = () => [...this.wishes.values()].some(({ wish }) => wish === "saved");
    // Windows read, merge and write the list one after another.
    inOrderAcrossWindows(CHANGES_IN_TURN, () => this.writeChanges()).then(onSaved, (error: unknown) => {
      console.warn("Failed to persist accounts:", error);
      if (error instanceof DatabaseNotOpenYetError)
        void error.answered.then(() => this.save(isSigningIn() ? tellSavedAtLast : undefined));
      else if (isSigningIn()) tellNotKept();
    });
  }

  private async writeChanges(): Promise<void> {
    const text = await this.secrets.read(ACCOUNTS_KEY);
    let stored: unknown[];
    try {
      stored = parseRecords(text);
    } catch {
      await this.secrets.write(`${ACCOUNTS_KEY}:unreadable:${Date.now()}`, text ?? "");
      stored = [];
    }
    // The first read failed; whoever was signed in then is listed now, and goes on unless somebody else signed in.
    if (!this.loaded) this.applyOtherWindow(() => this.takeOver(stored));

    const written = [...this.wishes];
    const own = new Map(this.manager.toJSON(true).map((record) => [record.id, record]));
    const merged = mergeRecords(stored, new Map(written.map(([id, { wish }]) => [id, wish])), own);
    const next = JSON.stringify(merged);
    if (next !== text) await this.secrets.write(ACCOUNTS_KEY, next);
    const removed: { id: string }[] = [];
    const settledIds: string[] = [];
    for (const [id, change] of written) {
      if (this.wishes.get(id) === change) {
        this.wishes.delete(id);
        settledIds.push(id);
      }
      if (change.wish === "removed") removed.push({ id });
      else if (change.wish === "saved") this.savedAt.set(id, Date.now());
    }
    updateRemovedIds([], removed);
    updateUnsavedRecords([], settledIds);
  }

  private onStoredListChange(text: string | null): void {
    this.applyOtherWindow(() => {
      const records = parseRecords(text);
      this.forgetRemoved(records);
      this.load(records, "Cross-tab sync: failed to open NostrConnect session:");
      this.saveAgainIfLost(records);
      if (this.awaitedActiveId !== undefined && this.manager.getAccount(this.awaitedActiveId)) {
        this.manager.setActive(this.awaitedActiveId);
        this.awaitedActiveId = undefined;
      }
    });
  }

  /** Whoever has logged out must not be a click away from being signed in again, in any window. */
  private forgetRemoved(records: readonly unknown[]): void {
    const storedIds = idsOf(records);
    for (const id of this.removedElsewhere) {
      const account = this.manager.getAccount(id);
      if (!account || storedIds.has(id) || this.wishes.has(id)) continue;
      this.manager.removeAccount(account);
      closeSigner(account);
    }
    this.removedElsewhere.clear();
  }

  private saveAgainIfLost(records: readonly unknown[]): void {
    const storedIds = idsOf(records);
    const lost = [...this.savedAt].filter(
      ([id, time]) =>
        Date.now() - time < LATE_LIST_MS && !storedIds.has(id) && this.manager.getAccount(id) !== undefined,
    );
    this.savedAt.clear();
    if (lost.length === 0) return;
    for (const [id] of lost) this.wishes.set(id, { wish: "saved" });
    this.save();
  }

  private onStoredActiveChange(id: string): void {
    this.awaitedActiveId = undefined;
    this.applyOtherWindow(() => {
      if (id === "") this.manager.clearActive();
      else if (this.manager.getAccount(id)) this.manager.setActive(id);
      else this.awaitedActiveId = id;
    });
  }

  /** Nothing that happens in here is written back. */
  private applyOtherWindow(change: () => void): void {
    this.applyingOtherWindow = true;
    try {
      change();
    } catch (error) {
      console.warn("Cross-tab accounts sync failed:", error);
    } finally {
      this.applyingOtherWindow = false;
    }
  }
}

const idsOf = (records: readonly unknown[]) => new Set(records.filter(isAccountRecord).map(({ id }) => id));
const parseIds = (text: string | null) => text?.split(" ") ?? [];
const readRemovedIds = () => parseIds(localStorage.getItem(REMOVED_ACCOUNTS_KEY));

function updateRemovedIds(removed: readonly { id: string }[], settled: readonly { id: string }[]): void {
  const ids = new Set([...readRemovedIds(), ...removed.map(({ id }) => id)]);
  for (const { id } of settled) ids.delete(id);
  if (ids.size === 0) localStorage.removeItem(REMOVED_ACCOUNTS_KEY);
  else store(REMOVED_ACCOUNTS_KEY, [...ids].join(" "));
}

/** On a full device people still sign in for now, and are still forgotten when they log out. */
function store(key: string, text: string): void {
  try {
    localStorage.setItem(key, text);
  } catch (error) {
    console.warn(`Failed to save ${key} to localStorage:`, error);
  }
}

/** A remote signer knows this client from its first log-in: listening is enough, no new connect request. */
function reopenSigner(account: IAccount, failureText: string): void {
  if (account instanceof NostrConnectAccount) {
    account.signer.onAuth = openSignerPage;
    account.signer.open().catch((error: unknown) => console.warn(failureText, error));
    account.signer.isConnected = true;
  }
  attachSignerNudges(account);
}

/** Another window connected this remote signer anew, often because it had forgotten the earlier connection. */
function renewConnection(
  account: IAccount | undefined,
  record: SerializedAccount,
  reopenFailure: string,
): void {
  if (!(account instanceof NostrConnectAccount) || record.type !== account.type) return;
  if (JSON.stringify(account.toJSON().signer) === JSON.stringify(record.signer)) return;
  const renewed = NostrConnectAccount.fromJSON(record);
  closeSigner(account);
  account.signer = renewed.signer;
  reopenSigner(account, reopenFailure);
}

function closeSigner(account: IAccount): void {
  endSignerRequests(account);
  if (account instanceof NostrConnectAccount) void account.signer.close();
  if (account instanceof AmberClipboardAccount) account.signer.destroy();
}
