/*
 * Shows whether a WebLN provider is present and manages the stored Nostr Wallet Connect string.
 * The stored setting decides what is drawn: with one, a connected box that offers Edit and
 * Disconnect; without one, or while editing, an entry with two ways to connect. Pairing by QR code
 * and pasting a string both end in the same callback, which closes the editor. The new connection
 * itself reaches the section through the observed settings, not through that callback.
 */
import { use$ } from "applesauce-react/hooks/use-$";
import { Zap } from "lucide-react";
import { type FormEvent, useState } from "react";
import { clearNwcConnection, nwcConnectionSetting } from "@/identity/wallet/stored-wallet";
import { setNwcConnection, walletConnection } from "@/identity/wallet/wallet-connection";
import { WalletPairingPanel } from "@/identity/wallet/wallet-pairing-panel";
import { hasWebLnProvider } from "@/identity/wallet/web-ln";
import { messageOf } from "@/lib/error-message";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { Textarea } from "@/ui/controls/textarea";
import { ToggleGroup, ToggleGroupItem } from "@/ui/controls/toggle-group";
import { SettingsSection } from "@/ui/settings-section";

export function LightningWalletSection() {
  const stored = use$(nwcConnectionSetting);
  // Used only for the shortened service text. Whether the connected box appears depends on the
  // stored string alone, so this may be missing.
  const wallet = use$(walletConnection);
  // Matters only while a connection is stored; without one the entry is shown whatever this says.
  // Opening the editor leaves the stored connection alone, so Cancel has nothing to restore.
  const [isEditing, setEditing] = useState(false);
  return (
    <SettingsSection
      icon={Zap}
      title="Lightning Wallet"
      description="Configure a wallet to zap PRs, issues, and other users. WebLN is detected automatically; Nostr Wallet Connect (NIP-47) requires a connection string from your wallet."
    >
      <WebLnBox />
      <div className="space-y-3">
        <div className="flex flex-wrap items-center gap-2">
          <h3 className="mr-auto font-semibold">Nostr Wallet Connect</h3>
          {stored && !isEditing && (
            <>
              <Button variant="outline" onClick={() => setEditing(true)}>
                Edit
              </Button>
              <Button variant="outline" onClick={clearNwcConnection}>
                Disconnect
              </Button>
            </>
          )}
          {stored && isEditing && (
            <Button variant="outline" onClick={() => setEditing(false)}>
              Cancel
            </Button>
          )}
        </div>
        {stored && !isEditing ? (
          <div className="rounded-md border p-3">
            <p className="flex items-center gap-2">
              <Badge variant="secondary">Connected</Badge>
              {wallet?.service && <code className="font-mono text-xs">{wallet.service.slice(0, 12)}…</code>}
            </p>
            <p className="mt-2 text-sm text-muted">
              A wallet connection string is saved. Click Edit to replace it or Disconnect to remove it.
            </p>
          </div>
        ) : (
          <WalletEntry onSaved={() => setEditing(false)} />
        )}
      </div>
    </SettingsSection>
  );
}

function WebLnBox() {
  // Asked again on each render; nothing here subscribes to a provider coming or going.
  const isDetected = hasWebLnProvider();
  return (
    <div className="rounded-md border p-3">
      <p className="flex flex-wrap items-center gap-2 font-medium">
        WebLN browser extension
        <Badge variant={isDetected ? "secondary" : "outline"}>
          {isDetected ? "Detected" : "Not detected"}
        </Badge>
      </p>
      <p className="mt-1 text-sm text-muted">
        {isDetected
          ? "Zap dialogs will offer one-tap payment via your extension (e.g. Alby)."
          : "Install a WebLN provider (Alby, Bitcoin Connect, etc.) to enable one-tap zaps."}
      </p>
    </div>
  );
}

function WalletEntry({ onSaved }: { onSaved: () => void }) {
  // Pressing the active item of a single toggle group reports an empty choice. The handler below
  // ignores that, so one of the two ways stays selected.
  const [way, setWay] = useState("scan");
  return (
    <div className="space-y-4">
      <ToggleGroup
        type="single"
        variant="outline"
        aria-label="How to connect"
        value={way}
        onValueChange={(chosen) => chosen && setWay(chosen)}
      >
        <ToggleGroupItem value="scan">Scan QR</ToggleGroupItem>
        <ToggleGroupItem value="paste">Paste URI</ToggleGroupItem>
      </ToggleGroup>
      {way === "scan" ? (
        <WalletPairingPanel onPaired={onSaved} />
      ) : (
        <ConnectionStringForm onSaved={onSaved} />
      )}
    </div>
  );
}

/**
 * The typed text lives only in this form: switching to the QR code or closing the editor unmounts
 * it and drops the text.
 */
function ConnectionStringForm({ onSaved }: { onSaved: () => void }) {
  const [text, setText] = useState("");
  const [error, setError] = useState<string>();
  // Without preventDefault the browser would submit the form itself and load a page. The old error
  // is cleared first, so that it doesn't stand beside a new attempt. If the connection is refused,
  // onSaved isn't reached: the editor stays open with the text as typed, and the message appears
  // below it.
  const save = async (event: FormEvent) => {
    event.preventDefault();
    setError(undefined);
    try {
      // Spaces and line breaks picked up while copying are cut off here. The Save button trims as
      // well, so text made of blanks alone can't be submitted with it.
      await setNwcConnection(text.trim());
      onSaved();
    } catch (error) {
      setError(messageOf(error, "Invalid connection string"));
    }
  };
  return (
    <form onSubmit={save} className="space-y-2">
      <Textarea
        rows={3}
        aria-label="Connection string"
        placeholder="nostr+walletconnect://..."
        autoComplete="off"
        spellCheck={false}
        className="font-mono text-xs"
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      {error && (
        <p role="alert" className="text-sm text-danger">
          {error}
        </p>
      )}
      <Button type="submit" disabled={text.trim() === ""}>
        Save
      </Button>
      <p className="text-xs text-muted">
        Get a connection string from your wallet (Alby, Mutiny, ZBD, Coinos, etc.).
      </p>
    </form>
  );
}
