/*
 * Shows a fresh connection offer as a code and a link, and waits over the named relay for a wallet
 * to answer it. The relay text, the app name and the attempt counter decide the offer; a new one
 * makes the effect abandon the old wait and begin another after a short rest. Once a wallet has
 * answered, pair stores the connection before the parent is told. A failure is shown with a button
 * that makes the next offer.
 */
import { ExternalLink, LoaderCircle } from "lucide-react";
import { generateSecretKey } from "nostr-tools/pure";
import { useEffect, useId, useMemo, useRef, useState } from "react";
import { DEFAULT_WALLET_AUTH_RELAY } from "@/device/built-in-services";
import { messageOf } from "@/lib/error-message";
import { unixNow } from "@/lib/newest-first";
import { isWebSocketUrl } from "@/lib/relay-url";
import { mergeClassNames } from "@/ui/class-names";
import { Input } from "@/ui/controls/input";
import { Label } from "@/ui/controls/label";
import { RetryButton } from "@/ui/feedback/retry-controls";
import { QrCode } from "@/ui/pictures/qr-code";
import { LightningWallet } from "./lightning-wallet";
import { setNwcConnection } from "./wallet-connection";

/**
 * Added to the present time in makeOffer, so an offer expires 7200 seconds after it is made.
 */
const OFFER_SECONDS = 2 * 60 * 60;
/** Half a relay's name is no relay to connect to. */
const TYPING_RESTS_MS = 400;

interface WalletPairingPanelProps {
  /**
   * Called once the connection has been stored.
   */
  onPaired: () => void;
  /** What the wallet calls this client. */
  appName?: string;
  qrSize?: number;
}

/** Offers a connection to whichever wallet reads the code, and keeps it once one has answered. */
export function WalletPairingPanel({
  onPaired,
  appName = "brambleport",
  qrSize = 224,
}: WalletPairingPanelProps) {
  const relayField = useId();
  const [relay, setRelay] = useState(DEFAULT_WALLET_AUTH_RELAY);
  // Nothing reads the number itself: raising it makes useMemo build another offer, with another
  // secret, for the same relay.
  const [attempt, setAttempt] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt makes an offer of its own
  const offer = useMemo(() => makeOffer(relay.trim(), appName), [relay, appName, attempt]);
  const [failure, setFailure] = useState<{ offer: object; message: string }>();
  // The failure is kept together with its offer, so a new offer hides the old message at once and
  // nothing has to reset it.
  const error = offer && failure?.offer === offer ? failure.message : undefined;

  // Holds the newest callback, so the effect depends on the offer alone; otherwise a parent
  // passing a new function on each render would restart the pairing.
  const tellPaired = useRef(onPaired);
  tellPaired.current = onPaired;
  useEffect(() => {
    if (!offer) return;
    const leaving = new AbortController();
    // Each change to the trimmed text makes another offer, whose effect first clears this timer,
    // so pair isn't called for an address that changes again within 400 ms.
    const timer = setTimeout(() => {
      pair(offer.wallet, leaving.signal).then(
        (paired) => paired && tellPaired.current(),
        (error: unknown) => {
          const message = messageOf(error, "Pairing failed");
          // pair turns an abort into false only up to the moment it starts storing. A failed write
          // can still arrive after the cleanup, for an offer that is no longer shown.
          if (!leaving.signal.aborted) setFailure({ offer, message });
        },
      );
    }, TYPING_RESTS_MS);
    return () => {
      clearTimeout(timer);
      leaving.abort();
    };
  }, [offer]);

  return (
    <div className="flex flex-col items-center gap-3">
      <p className="text-center text-sm text-muted">
        Scan with an NWC-compatible wallet, or open the link on the same device.
      </p>
      {/* Keeps its place, or the field below would move under whoever types into it. */}
      <div className={mergeClassNames("flex flex-col items-center gap-3", !offer && "invisible")}>
        <a
          href={offer?.uri}
          target="_blank"
          rel="noreferrer"
          title="Open in wallet app"
          className="rounded-md bg-white p-2"
        >
          <QrCode value={offer?.uri ?? ""} size={qrSize} level="M" />
        </a>
        <a
          href={offer?.uri}
          target="_blank"
          rel="noreferrer"
          className="touch-target inline-flex items-center gap-1.5 text-sm text-accent hover:underline"
        >
          <ExternalLink aria-hidden className="size-4" />
          Open in wallet app
        </a>
      </div>
      <div className="w-full space-y-1">
        <Label htmlFor={relayField}>Auth relay</Label>
        <Input
          id={relayField}
          value={relay}
          placeholder="wss://relay.example.com"
          autoCapitalize="off"
          spellCheck={false}
          aria-invalid={!offer}
          aria-describedby={`${relayField}-hint`}
          onChange={(event) => setRelay(event.target.value)}
        />
        <p id={`${relayField}-hint`} className="text-xs text-muted">
          Your wallet must pair via the same relay. The default works for most users.
        </p>
      </div>
      {error && (
        <div className="flex w-full flex-wrap items-center gap-2 text-sm text-danger">
          <p role="alert">{error}</p>
          <RetryButton onRetry={() => setAttempt((attempts) => attempts + 1)} />
        </div>
      )}
      {offer ? (
        <p role="status" className="flex items-center gap-2 text-sm text-muted">
          <LoaderCircle aria-hidden className="size-4 animate-spin" />
          Waiting for wallet to pair…
        </p>
      ) : (
        <p role="alert" className="text-sm text-danger">
          Enter a ws:// or wss:// relay URL
        </p>
      )}
    </div>
  );
}

/** Nothing while no relay is named over which the wallet could answer. */
function makeOffer(relay: string, name: string): { wallet: LightningWallet; uri: string } | undefined {
  if (!isWebSocketUrl(relay)) return undefined;
  // The service is left out because the wallet's key isn't known before it answers. The secret
  // belongs to this offer alone.
  const wallet = new LightningWallet({ relays: [relay], secret: generateSecretKey() });
  const uri = wallet.getAuthURI({ name, methods: ["pay_invoice"], expiresAt: unixNow() + OFFER_SECONDS });
  return { wallet, uri };
}

/** False when nobody waits for it any longer. */
async function pair(wallet: LightningWallet, signal: AbortSignal): Promise<boolean> {
  try {
    await wallet.waitForService(signal);
  } catch (error) {
    // Leaving makes the wait reject too, and that is no failure to show.
    if (signal.aborted) return false;
    throw error;
  }
  // The wallet may have answered just as the panel was left. Checked before storing, so an
  // abandoned offer doesn't replace the wallet in use.
  if (signal.aborted) return false;
  const connection = wallet.connectURI;
  if (!connection) throw new Error("Wallet paired but no connection URI was issued.");
  // By the time this resolves, walletConnection already holds the new wallet, so onPaired can rely
  // on it.
  await setNwcConnection(connection);
  return true;
}
