/**
 * What the native Android shell offers to the page it holds. The shell puts one object of this shape on the
 * window before the page loads; in a browser there is none, and everything native stays off.
 */
interface NativeShell {
  readonly platform: "android";
  /** The address the app was launched with, if the system launched it for one. */
  launchUrl(): Promise<string | undefined>;
  /** Each `on…` call returns what ends it. */
  onOpenUrl(listener: (url: string) => void): () => void;
  onBackButton(listener: (canGoBack: boolean) => void): () => void;
  onResume(listener: () => void): () => void;
  exitApp(): void;
  readonly signer: NativeSignerPlugin;
  /** The device's protected store for secrets. */
  readonly keyStore?: NativeKeyStore;
}

interface NativeKeyStore {
  read(key: string): Promise<string | null>;
  write(key: string, text: string): Promise<void>;
  remove(key: string): Promise<void>;
}

/** The shell's road to the signer apps installed on the device (NIP-55). */
export interface NativeSignerPlugin {
  listSignerApps(): Promise<{ apps: { packageName: string; name?: string }[] }>;
  setPackageName(packageName: string): Promise<void>;
  getPublicKey(packageName: string, permissions: string[]): Promise<{ npub: string }>;
  signEvent(
    packageName: string,
    eventJson: string,
    eventId: string,
    userNpub: string,
  ): Promise<{ id: string; signature: string }>;
  nip04Encrypt: NativeCipher;
  nip04Decrypt: NativeCipher;
  nip44Encrypt: NativeCipher;
  nip44Decrypt: NativeCipher;
}

type NativeCipher = (
  packageName: string,
  text: string,
  requestId: string,
  peerPubkey: string,
  userNpub: string,
) => Promise<{ result: string }>;

declare global {
  interface Window {
    brambleportShell?: NativeShell;
  }
}

/** The shell that holds this page, or nothing in a browser. */
export function nativeShell(): NativeShell | undefined {
  return typeof window === "undefined" ? undefined : window.brambleportShell;
}
