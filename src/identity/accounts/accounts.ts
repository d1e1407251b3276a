import { AccountManager } from "applesauce-accounts";
import { AmberClipboardAccount, registerCommonAccountTypes } from "applesauce-accounts/accounts";
import { AndroidNativeAccount } from "./android-signer";

export function registerAccountTypes(manager: AccountManager): void {
  registerCommonAccountTypes(manager);
  manager.registerType(AndroidNativeAccount);
}

/** Everyone signed in on this device, and who of them is active. */
export const accounts = new AccountManager();
registerAccountTypes(accounts);
accounts.registerType(AmberClipboardAccount);
