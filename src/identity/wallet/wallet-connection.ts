/*
 * Keeps walletConnection in step with the stored text: the first read, the storage's watch and
 * setNwcConnection push into nwcConnectionSetting, and the pipe turns that into a wallet or
 * undefined.
 */
import { BehaviorSubject, distinctUntilChanged, map } from "rxjs";
import { secretStorage } from "@/device/secret-storage";
import { LightningWallet } from "./lightning-wallet";
import { nwcConnectionSetting, WALLET_STORAGE_KEY } from "./stored-wallet";

/** The wallet connected on this device. */
export const walletConnection = new BehaviorSubject<LightningWallet | undefined>(undefined);

// The same text may come both from setNwcConnection and from the watch; the second builds no new
// wallet.
nwcConnectionSetting.pipe(distinctUntilChanged(), map(connect)).subscribe(walletConnection);

function connect(text: string | undefined): LightningWallet | undefined {
  if (text === undefined) return undefined;
  // An error thrown inside map would end the stream, and later connections would go unnoticed.
  try {
    return LightningWallet.fromConnectionString(text);
  } catch (error) {
    console.warn("Failed to construct WalletConnect from URI:", error);
    return undefined;
  }
}

const take = (stored: string | null) => nwcConnectionSetting.next(stored || undefined);
secretStorage
  .read(WALLET_STORAGE_KEY)
  .then(take, (error: unknown) => console.warn("[wallet] The stored connection can't be opened:", error));
secretStorage.watch(WALLET_STORAGE_KEY, take);

/** Keeps a wallet for good. Fails, and changes nothing, when the text names none. */
export async function setNwcConnection(text: string): Promise<void> {
  // Built only to throw before anything is written.
  LightningWallet.fromConnectionString(text);
  await secretStorage.write(WALLET_STORAGE_KEY, text);
  nwcConnectionSetting.next(text);
}
