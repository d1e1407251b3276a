import type { AccountManager, IAccount, SerializedAccount } from "applesauce-accounts";
import { AmberClipboardAccount, NostrConnectAccount } from "applesauce-accounts/accounts";
import { skip } from "rxjs";
import type { SecretStorage } from "@/device/secret-storage";
import { attachSignerNudges } from "./signer-prompts";

const ACCOUNTS_KEY = "accounts";
const ACTIVE_ACCOUNT_KEY = "active-account";
/** Ids only. Writing the sealed list takes a moment, and who logs out may close the page in the same one. */
const REMOVED_ACCOUNTS_KEY = "removed-accounts";

let settleRestoration: () => void;
/** Settles once the saved accounts are listed, or could not be read. Nobody signs in before that. */
export const accountsRestored = new Promise<void>((resolve) => {
  settleRestoration = resolve;
});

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
  }
  settleRestoration();
}

class SavedAccounts {
  /**
   * What this window changed since its last write. Only that is merged into the stored list: an account that another
   * window removed stays removed, and a record that cannot be restored here stays stored.
   */
  private readonly added = new Set<string>();
  private readonly removed = new Set<string>();
  private listed: readonly IAccount[] = [];
  private loaded = false;
  private applyingOtherWindow = false;
  /** Made active in another window before its record arrived here. */
  private awaitedActiveId: string | undefined;
  private writes: Promise<void> = Promise.resolve();

  constructor(
    private readonly manager: AccountManager,
    private readonly secrets: SecretStorage,
  ) {}

  async start(): Promise<void> {
    for (const id of readRemovedIds()) this.removed.add(id);
    try {
      const stored = parseRecords(await this.secrets.read(ACCOUNTS_KEY));
      this.load(stored, "Failed to re-open NostrConnect session:");
      this.restoreActive();
    } catch (error) {
      console.warn("Failed to restore accounts from localStorage:", error);
    }
    if (this.removed.size > 0) this.save();
    this.listed = this.manager.accounts;
    this.manager.accounts$.subscribe((accounts) => this.onListChange(accounts));
    // While the saved list is unread, nobody being active says nothing about who was.
    this.manager.active$.pipe(skip(this.loaded ? 0 : 1)).subscribe((account) => this.onActiveChange(account));
    this.secrets.watch(ACCOUNTS_KEY, (text) => this.onStoredListChange(text));
    window.addEventListener("storage", (event) => {
      if (event.storageArea === localStorage && event.key === ACTIVE_ACCOUNT_KEY) {
        this.onStoredActiveChange(event.newValue ?? "");
      }
    });
  }

  private load(records: readonly unknown[], reopenFailure: string): void {
    const before = new Set(this.manager.accounts);
    const unlisted = records
      .filter(isAccountRecord)
      .filter(({ id }) => this.manager.getAccount(id) === undefined && !this.removed.has(id));
    this.manager.fromJSON(unlisted, true);
    for (const account of this.manager.accounts) {
      if (!before.has(account)) reopenSigner(account, reopenFailure);
    }
    this.loaded = true;
  }

  private restoreActive(): void {
    const id = localStorage.getItem(ACTIVE_ACCOUNT_KEY);
    if (!id) return;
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
    const added = accounts.filter((account) => !before.includes(account));
    const removed = before.filter((account) => !accounts.includes(account));
    for (const { id } of added) {
      this.added.add(id);
      this.removed.delete(id);
    }
    for (const account of removed) {
      this.removed.add(account.id);
      this.added.delete(account.id);
      closeSigner(account);
    }
    updateRemovedIds(removed, added);
    if (added.length > 0 || removed.length > 0) this.save();
  }

  private onActiveChange(account: IAccount | undefined): void {
    if (this.applyingOtherWindow) return;
    this.awaitedActiveId = undefined;
    localStorage.setItem(ACTIVE_ACCOUNT_KEY, account?.id ?? "");
    if (account === undefined) return;
    // Should another window have removed it, being used again brings it back.
    this.added.add(account.id);
    this.save();
  }

  private save(): void {
    this.writes = this.writes
      .then(() => this.writeChanges())
      .catch((error: unknown) => console.warn("Failed to persist accounts:", error));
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
    // The first read failed; whoever was signed in then is listed now.
    if (!this.loaded)
      this.applyOtherWindow(() => this.load(stored, "Failed to re-open NostrConnect session:"));

    const added = [...this.added];
    const removed = [...this.removed];
    const current = new Map(this.manager.toJSON(true).map((record) => [record.id, record]));
    const kept = stored.flatMap((record) => {
      if (!isAccountRecord(record)) return [record];
      return removed.includes(record.id) ? [] : [current.get(record.id) ?? record];
    });
    const storedIds = new Set(stored.filter(isAccountRecord).map(({ id }) => id));
    const news = added.filter((id) => !storedIds.has(id)).flatMap((id) => current.get(id) ?? []);
    const next = JSON.stringify([...kept, ...news]);
    if (next !== text) await this.secrets.write(ACCOUNTS_KEY, next);
    for (const id of added) this.added.delete(id);
    for (const id of removed) this.removed.delete(id);
    updateRemovedIds(
      [],
      removed.map((id) => ({ id })),
    );
  }

  private onStoredListChange(text: string | null): void {
    this.applyOtherWindow(() => {
      this.load(parseRecords(text), "Cross-tab sync: failed to open NostrConnect session:");
      if (this.awaitedActiveId !== undefined && this.manager.getAccount(this.awaitedActiveId)) {
        this.manager.setActive(this.awaitedActiveId);
        this.awaitedActiveId = undefined;
      }
    });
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

function readRemovedIds(): string[] {
  return localStorage.getItem(REMOVED_ACCOUNTS_KEY)?.split(" ") ?? [];
}

function updateRemovedIds(removed: readonly { id: string }[], settled: readonly { id: string }[]): void {
  const ids = new Set([...readRemovedIds(), ...removed.map(({ id }) => id)]);
  for (const { id } of settled) ids.delete(id);
  if (ids.size === 0) localStorage.removeItem(REMOVED_ACCOUNTS_KEY);
  else localStorage.setItem(REMOVED_ACCOUNTS_KEY, [...ids].join(" "));
}

function parseRecords(text: string | null): unknown[] {
  if (text === null) return [];
  const records: unknown = JSON.parse(text);
  if (!Array.isArray(records)) throw new Error("The stored value is not a list of accounts");
  return records;
}

function isAccountRecord(value: unknown): value is SerializedAccount {
  if (typeof value !== "object" || value === null) return false;
  return ["id", "type", "pubkey"].every((field) => typeof Reflect.get(value, field) === "string");
}

/** A remote signer knows this client from its first log-in: listening is enough, no new connect request. */
function reopenSigner(account: IAccount, failureText: string): void {
  if (account instanceof NostrConnectAccount) {
    account.signer.open().catch((error: unknown) => console.warn(failureText, error));
    account.signer.isConnected = true;
  }
  attachSignerNudges(account);
}

function closeSigner(account: IAccount): void {
  if (account instanceof NostrConnectAccount) void account.signer.close();
  if (account instanceof AmberClipboardAccount) account.signer.destroy();
}
