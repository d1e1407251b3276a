import { BehaviorSubject, distinctUntilChanged, map } from "rxjs";
import { secretStorage } from "@/device/secret-storage";
import { LightningWallet } from "./lightning-wallet";

const STORAGE_KEY = "nwcConnection";

/** The connection string, which holds the right to pay: never show or log it. Undefined while there is none. */
export const nwcConnectionSetting = new BehaviorSubject<string | undefined>(undefined);

/** The wallet connected on this device. */
export const walletConnection = new BehaviorSubject<LightningWallet | undefined>(undefined);

nwcConnectionSetting.pipe(distinctUntilChanged(), map(connect)).subscribe(walletConnection);

function connect(text: string | undefined): LightningWallet | undefined {
  if (text === undefined) return undefined;
  try {
    return LightningWallet.fromConnectionString(text);
  } catch (error) {
    console.warn("Failed to construct WalletConnect from URI:", error);
    return undefined;
  }
}

const take = (stored: string | null) => nwcConnectionSetting.next(stored || undefined);
secretStorage
  .read(STORAGE_KEY)
  .then(take, (error: unknown) => console.warn("[wallet] The stored connection can't be opened:", error));
secretStorage.watch(STORAGE_KEY, take);

/** Keeps a wallet for good. Fails, and changes nothing, when the text names none. */
export async function setNwcConnection(text: string): Promise<void> {
  LightningWallet.fromConnectionString(text);
  await secretStorage.write(STORAGE_KEY, text);
  nwcConnectionSetting.next(text);
}

export async function clearNwcConnection(): Promise<void> {
  await secretStorage.remove(STORAGE_KEY);
  nwcConnectionSetting.next(undefined);
}
