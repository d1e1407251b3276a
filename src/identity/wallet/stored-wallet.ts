import { BehaviorSubject } from "rxjs";
import { secretStorage } from "@/device/secret-storage";

export const WALLET_STORAGE_KEY = "nwcConnection";

/** The connection string, which holds the right to pay: never show or log it. Undefined while there is none. */
export const nwcConnectionSetting = new BehaviorSubject<string | undefined>(undefined);

export async function clearNwcConnection(): Promise<void> {
  await secretStorage.remove(WALLET_STORAGE_KEY);
  nwcConnectionSetting.next(undefined);
}
