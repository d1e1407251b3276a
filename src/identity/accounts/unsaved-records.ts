import type { IAccount, SerializedAccount } from "applesauce-accounts";
import { isAccountRecord, parseRecords } from "./account-records";

// Sealing the list of accounts may take seconds, and people leave the page meanwhile. Where a signer keeps the key itself,
// the record of its account is no secret: it lies in the open until the list has it.

const UNSAVED_ACCOUNTS_KEY = "unsaved-accounts";
const TYPES_WITHOUT_SECRET = ["extension", "android-native", "amber-clipboard"];

export function isKeptAtOnce({ type }: IAccount): boolean {
  return TYPES_WITHOUT_SECRET.includes(type);
}

export function readUnsavedRecords(): SerializedAccount[] {
  try {
    return parseRecords(localStorage.getItem(UNSAVED_ACCOUNTS_KEY)).filter(isAccountRecord);
  } catch {
    return [];
  }
}

/** Keeps who has signed in, and forgets who is saved by now, or has left. */
export function updateUnsavedRecords(added: readonly IAccount[], settledIds: readonly string[]): void {
  const before = readUnsavedRecords();
  const kept = before.filter(({ id }) => !settledIds.includes(id));
  const records = [...kept, ...added.filter(isKeptAtOnce).map((account) => account.toJSON())];
  if (records.length === 0 && before.length === 0) return;
  try {
    if (records.length === 0) localStorage.removeItem(UNSAVED_ACCOUNTS_KEY);
    else localStorage.setItem(UNSAVED_ACCOUNTS_KEY, JSON.stringify(records));
  } catch {
    // The storage is full: they are kept once the list is saved.
  }
}
