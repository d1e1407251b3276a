import type { AccountManager, IAccount } from "applesauce-accounts";
import {
  AmberClipboardAccount,
  ExtensionAccount,
  NostrConnectAccount,
  PrivateKeyAccount,
} from "applesauce-accounts/accounts";
import {
  AmberClipboardSigner,
  ExtensionSigner,
  NostrConnectSigner,
  PrivateKeySigner,
} from "applesauce-signers";
import { decode } from "nostr-tools/nip19";
import { nativeShell } from "@/device/native-shell";
import { DEFAULT_NOSTR_CONNECT_RELAYS, defaultNostrConnectRelaysSetting } from "@/device/settings";
import { raceWithAbort } from "@/lib/abort-signals";
import { isDoneWithin } from "@/lib/done-within";
import { accounts } from "./accounts";
import { AndroidNativeAccount, AndroidNativeSigner } from "./android-signer";
import { NewRemoteSigner } from "./remote-signer";
import {
  accountChangesSaved,
  accountsRestored,
  isSomebodyRemembered,
  LONGEST_SAVING_MS,
  tellStillSaving,
} from "./saved-accounts";
import { withdrawSignerPage } from "./signer-page";
import { attachSignerNudges, SIGNER_TIMEOUT_MS } from "./signer-prompts";
import { isKeptAtOnce } from "./unsaved-records";

const AMBER_PACKAGE_NAME = "com.greenart7c3.nostrsigner";
export const APP_CLIENT_NAME = "brambleport";

const REMOTE_SIGNER_PERMISSIONS = [
  "get_public_key",
  ...[0, 1, 3, 10002, 10318, 22242, 27235].map((kind) => `sign_event:${kind}`),
  "nip44_encrypt",
  "nip44_decrypt",
];

/** A remote signer that has not answered yet, and the address it is invited with. */
interface PendingRemoteSigner {
  signer: NostrConnectSigner;
  uri: string;
}

/**
 * Every way to sign in. Each ends with exactly one account active: the one already known for that person and way, or a
 * new one. Once its signal has aborted, an answer comes too late to change who is signed in.
 */
export interface LoginActions {
  nsec(text: string, abortSignal?: AbortSignal): Promise<void>;
  bunker(uri: string, abortSignal?: AbortSignal): Promise<void>;
  nostrconnect(pending: PendingRemoteSigner, abortSignal: AbortSignal): Promise<void>;
  extension(abortSignal?: AbortSignal): Promise<void>;
  amber(abortSignal?: AbortSignal): Promise<void>;
}

/** Somebody may have removed all relays from the settings, but the signer has to answer somewhere. */
function relaysToMeetOn(): string[] {
  const chosen = defaultNostrConnectRelaysSetting.value;
  return chosen.length > 0 ? chosen : DEFAULT_NOSTR_CONNECT_RELAYS;
}

export function createNostrConnectSigner(
  name = APP_CLIENT_NAME,
  relays = relaysToMeetOn(),
): PendingRemoteSigner {
  const signer = new NewRemoteSigner({ relays });
  const uri = signer.getNostrConnectURI({
    name,
    url: location.origin,
    permissions: REMOTE_SIGNER_PERMISSIONS,
  });
  return { signer, uri };
}

export function createLoginActions(manager: AccountManager, restored: Promise<void>): LoginActions {
  /** The saved accounts come first, or somebody already known would be added a second time. */
  async function activate(found: IAccount, abortSignal?: AbortSignal): Promise<void> {
    await restored;
    abortSignal?.throwIfAborted();
    makeActive(found);
    // Who is told that they are signed in may leave the page at once.
    if (isKeptAtOnce(found) && isSomebodyRemembered()) return;
    if (!(await isDoneWithin(LONGEST_SAVING_MS, accountChangesSaved()))) tellStillSaving();
  }

  function makeActive(found: IAccount): void {
    const known = manager
      .getAccountsForPubkey(found.pubkey)
      .find((account) => account.type === found.type && packageOf(account) === packageOf(found));
    if (known === undefined) {
      manager.addAccount(attachSignerNudges(found));
      manager.setActive(found);
      return;
    }
    if (found instanceof NostrConnectAccount) {
      // Often the reason to connect again is that the signer forgot the earlier connection.
      found.id = known.id;
      manager.removeAccount(known);
      manager.addAccount(attachSignerNudges(found));
    } else if (found instanceof AmberClipboardAccount) {
      found.signer.destroy();
    }
    manager.setActive(known.id);
  }

  return {
    async nsec(text, abortSignal) {
      try {
        const decoded = decode(text);
        if (decoded.type !== "nsec") throw new Error(`Expected a secret key, got ${decoded.type}`);
        const signer = new PrivateKeySigner(decoded.data);
        await activate(new PrivateKeyAccount(await signer.getPublicKey(), signer), abortSignal);
      } catch {
        // The decoder's own message quotes the text, which may be a key with one letter wrong.
        console.warn("Failed to login with nsec: the text is no secret key");
        throw new Error("Invalid secret key");
      }
    },

    async bunker(uri, abortSignal) {
      let signer: NostrConnectSigner | undefined;
      try {
        const { remote, relays, bunkerSecret } = NostrConnectSigner.parseBunkerURI(uri);
        signer = new NewRemoteSigner({
          remote,
          relays,
          ...(bunkerSecret === undefined ? {} : { bunkerSecret }),
        });
        const connected = signer;
        const pubkey = await raceWithAbort(
          connected.connect(bunkerSecret, REMOTE_SIGNER_PERMISSIONS).then(() => connected.getPublicKey()),
          AbortSignal.timeout(SIGNER_TIMEOUT_MS),
        );
        await activate(new NostrConnectAccount(pubkey, signer), abortSignal);
      } catch (error) {
        void signer?.close();
        console.warn("Failed to login with bunker:", error);
        throw new Error("Failed to connect to remote signer");
      } finally {
        withdrawSignerPage();
      }
    },

    async nostrconnect({ signer }, abortSignal) {
      // The signer closes itself whenever its signal aborts, so it must not keep the caller's once it is signed in.
      const wait = new AbortController();
      const abort = () => wait.abort(new Error("Aborted"));
      abortSignal.addEventListener("abort", abort);
      if (abortSignal.aborted) abort();
      try {
        const pubkey = await raceWithAbort(
          signer.waitForSigner(wait.signal).then(() => signer.getPublicKey()),
          wait.signal,
        );
        await activate(new NostrConnectAccount(pubkey, signer));
      } catch (error) {
        void signer.close();
        if (!wait.signal.aborted) console.warn("Failed to login with nostrconnect:", error);
        throw error;
      } finally {
        abortSignal.removeEventListener("abort", abort);
        withdrawSignerPage();
      }
    },

    async extension(abortSignal) {
      try {
        if (!hasSignerExtension()) {
          throw new Error("Nostr extension not found. Please install a NIP-07 extension.");
        }
        const signer = new ExtensionSigner();
        await activate(new ExtensionAccount(await signer.getPublicKey(), signer), abortSignal);
      } catch (error) {
        console.warn("Failed to login with extension:", error);
        throw error;
      }
    },

    async amber(abortSignal) {
      try {
        await activate(nativeShell() ? await amberAppAccount() : await amberWebAccount(), abortSignal);
      } catch (error) {
        console.warn("Failed to login with Amber:", error);
        throw error;
      }
    },
  };
}

export const loginActions = createLoginActions(accounts, accountsRestored);

/** Whether the page has a signer extension (NIP-07). Extensions may arrive late, so ask whenever it matters. */
export function hasSignerExtension(): boolean {
  return Reflect.get(window, "nostr") !== undefined;
}

async function amberAppAccount(): Promise<IAccount> {
  const apps = await AndroidNativeSigner.getSignerApps();
  const amber = apps.find((app) => app.packageName === AMBER_PACKAGE_NAME);
  if (amber === undefined) throw new Error("Amber is not installed on this device.");
  return AndroidNativeAccount.fromApp(amber);
}

async function amberWebAccount(): Promise<IAccount> {
  const signer = new AmberClipboardSigner();
  try {
    return new AmberClipboardAccount(await signer.getPublicKey(), signer);
  } catch (error) {
    signer.destroy();
    throw error;
  }
}

function packageOf(account: IAccount): string | undefined {
  return account instanceof AndroidNativeAccount ? account.signer.packageName : undefined;
}
