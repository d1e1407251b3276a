/*
 * Offers two ways to pair with a remote signer on one screen: an address made here for the signer
 * to answer, and a bunker URI that the user enters. The first waits as soon as it is mounted, the
 * second runs when its form is submitted. The relays in use are read back from the address, and
 * changing them aborts the current wait and makes a new invitation. Both ways end in `onSignedIn`,
 * and unmounting aborts whichever is still waiting.
 */
import { Check, ChevronRight, Copy, ExternalLink, LoaderCircle, X } from "lucide-react";
import { type FormEvent, useEffect, useEffectEvent, useState } from "react";
import { isMobileDevice } from "@/device/device-kind";
import { messageOf } from "@/lib/error-message";
import { Button } from "@/ui/controls/button";
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from "@/ui/controls/collapsible";
import { Input } from "@/ui/controls/input";
import { Label } from "@/ui/controls/label";
import { RetryButton } from "@/ui/feedback/retry-controls";
import { useCopiedMark } from "@/ui/feedback/use-copied-mark";
import { useCopyWithRecovery } from "@/ui/feedback/use-copy-with-recovery";
import { useIsMobile } from "@/ui/mobile-layout";
import { QrCode } from "@/ui/pictures/qr-code";
import { APP_CLIENT_NAME, createNostrConnectSigner, loginActions } from "../accounts/login-actions";
import { isBunkerUri, nostrConnectUriRelays } from "./login-input-checks";
import { useLogin } from "./use-login";

export function RemoteSignerLogin({ onSignedIn }: { onSignedIn: () => void }) {
  return (
    <div className="flex flex-col gap-4">
      <SignerInvitation onSignedIn={onSignedIn} />
      <BunkerLogin onSignedIn={onSignedIn} />
    </div>
  );
}

/** Shows an address that the signer answers; leaving ends the wait for it. */
function SignerInvitation({ onSignedIn }: { onSignedIn: () => void }) {
  /** Each new one makes a new invitation; the old address no longer signs in. */
  const [request, setRequest] = useState<{ relays?: string[] }>({});
  const [uri, setUri] = useState<string>();
  const [error, setError] = useState<string>();
  // `LoginViews` passes a new function at each render. As an effect event it is read at its latest
  // without being a dependency, so a mere render doesn't throw away the address that somebody is
  // about to scan.
  const signedIn = useEffectEvent(onSignedIn);

  // Depends on the identity of `request`, not its content: `setRequest({})` starts anew even if
  // the last request was empty too. React runs the cleanup for the old request first, so its wait
  // is aborted before the next one begins.
  useEffect(() => {
    const wait = new AbortController();
    const device = isMobileDevice() ? "mobile" : "desktop";
    const pending = createNostrConnectSigner(`${APP_CLIENT_NAME} ${device}`, request.relays);
    setUri(pending.uri);
    setError(undefined);
    loginActions.nostrconnect(pending, wait.signal).then(
      () => signedIn(),
      (failure: unknown) => {
        // An aborted wait belongs to a screen that was left or an address that was replaced.
        // Reporting its failure would wipe the newer address, which may be on show by then.
        if (wait.signal.aborted) return;
        setUri(undefined);
        setError(messageOf(failure, "Connection failed"));
      },
    );
    return () => wait.abort();
  }, [request]);

  // Has to come before the test of `uri`: a failure clears the address too, so the spinner would
  // otherwise hide the message and its Retry. Retry passes no relays, so an edited list is not
  // carried over.
  if (error !== undefined) {
    return (
      <div className="flex flex-col items-center gap-3">
        <p role="alert" className="text-danger">
          {error}
        </p>
        <Button variant="outline" onClick={() => setRequest({})}>
          Retry
        </Button>
      </div>
    );
  }
  // The address is made in the effect, so the first render has none yet.
  if (uri === undefined)
    return <LoaderCircle className="mx-auto size-6 animate-spin" aria-label="Connecting" />;
  // The list is taken from the address, so it shows the relays that the signer is told. With the
  // address as key, a new one mounts a new editor, whose text field is empty again.
  return (
    <div className="flex flex-col items-center gap-3">
      <SignerAddress uri={uri} />
      <RelayEditor
        key={uri}
        relays={nostrConnectUriRelays(uri)}
        onChange={(relays) => setRequest({ relays })}
      />
    </div>
  );
}

function SignerAddress({ uri }: { uri: string }) {
  // The width of the layout decides here, not the kind of device. A narrow screen gets a button
  // that opens the address instead of a QR code, since a phone can't scan its own display.
  const isNarrow = useIsMobile();
  const copy = useCopyWithRecovery();
  const { copied, markCopied } = useCopiedMark();

  return (
    <>
      {!isNarrow && (
        <div className="rounded-md bg-white p-2">
          <QrCode value={uri} size={180} level="M" />
        </div>
      )}
      <p className="flex items-center gap-2 text-muted" role="status">
        <LoaderCircle className="size-4 animate-spin" aria-hidden />
        {isNarrow ? "Tap to open your signer app" : "Scan with your signer app"}
      </p>
      <div className="flex w-full flex-col gap-2">
        {isNarrow && (
          <Button onClick={() => window.location.assign(uri)}>
            <ExternalLink aria-hidden />
            Open Signer App
          </Button>
        )}
        <Button variant="outline" onClick={() => copy(uri, markCopied)}>
          {copied ? <Check aria-hidden /> : <Copy aria-hidden />}
          {copied ? "Copied!" : "Copy URI"}
        </Button>
      </div>
    </>
  );
}

/**
 * Keeps only the text being typed. The list is the caller's: adding and removing hand over a whole
 * new array, which returns as props by way of a new address. Removal goes by position, so of two
 * equal relays just the chosen row disappears.
 */
function RelayEditor({ relays, onChange }: { relays: string[]; onChange: (relays: string[]) => void }) {
  const [text, setText] = useState("");
  const add = () => {
    const relay = text.trim();
    if (relay !== "") onChange([...relays, /^wss?:\/\//.test(relay) ? relay : `wss://${relay}`]);
  };
  return (
    <Collapsible className="w-full">
      <CollapsibleTrigger className="group touch-target flex w-full items-center gap-1 text-left text-sm text-muted hover:text-ink">
        <ChevronRight
          className="size-4 shrink-0 transition-transform group-data-[state=open]:rotate-90"
          aria-hidden
        />
        <span className="truncate">
          Relays: {relays.map((relay) => relay.replace(/^wss:\/\//, "")).join(", ")}
        </span>
      </CollapsibleTrigger>
      <CollapsibleContent className="flex flex-col gap-2 pt-2">
        <ul className="flex flex-col">
          {relays.map((relay, index) => (
            <li
              // biome-ignore lint/suspicious/noArrayIndexKey: the same relay may stand here twice
              key={index}
              className="flex items-center justify-between gap-2 border-b py-1 font-mono text-sm"
            >
              <span className="min-w-0 truncate">{relay}</span>
              <Button
                variant="ghost"
                size="sm"
                disabled={relays.length === 1} // the signer has to answer somewhere
                aria-label={`Remove ${relay}`}
                onClick={() => onChange(relays.filter((_, other) => other !== index))}
              >
                <X aria-hidden />
              </Button>
            </li>
          ))}
        </ul>
        <div className="flex gap-2">
          <Input
            aria-label="Relay address"
            placeholder="relay.example.com"
            value={text}
            onChange={(event) => setText(event.target.value)}
            onKeyDown={(event) => event.key === "Enter" && add()}
          />
          <Button variant="outline" onClick={add}>
            Add relay
          </Button>
        </div>
      </CollapsibleContent>
    </Collapsible>
  );
}

function BunkerLogin({ onSignedIn }: { onSignedIn: () => void }) {
  const [uri, setUri] = useState("");
  // `useLogin` hands over the signal first and then what `run` was given, so the arguments are
  // swapped here. A failed login gets the same words whatever its cause.
  const login = useLogin(
    (abortSignal, uri: string) => loginActions.bunker(uri, abortSignal),
    () => "Failed to connect to bunker. Please check the URI.",
    onSignedIn,
  );
  const isMalformed = uri !== "" && !isBunkerUri(uri);
  // Retry comes through here as well as submit. The field stays editable during a login, so a
  // failure can arrive when the text has already changed; the checks and `run` then take the
  // current text, not the one that failed.
  const connect = async () => {
    if (uri.trim() === "") login.setError("Please enter a bunker URI");
    else if (isMalformed) login.setError("Invalid bunker URI format. Must start with bunker://");
    else await login.run(uri);
  };
  return (
    <Collapsible className="border-t pt-3">
      <CollapsibleTrigger className="group touch-target flex w-full items-center gap-1 text-left text-sm text-muted hover:text-ink">
        <ChevronRight
          className="size-4 shrink-0 transition-transform group-data-[state=open]:rotate-90"
          aria-hidden
        />
        Enter bunker URI manually
      </CollapsibleTrigger>
      <CollapsibleContent>
        <form
          className="flex flex-col gap-2 pt-2"
          onSubmit={(event: FormEvent) => {
            // Otherwise the browser would submit the form itself and load the page anew.
            event.preventDefault();
            void connect();
          }}
        >
          <Label htmlFor="connectBunkerUri" className="sr-only">
            Bunker URI
          </Label>
          <Input
            id="connectBunkerUri"
            placeholder="bunker://"
            autoComplete="off"
            value={uri}
            aria-invalid={isMalformed}
            onChange={(event) => {
              // An error speaks of the text that was tried, so an edit removes it.
              setUri(event.target.value);
              login.setError(undefined);
            }}
          />
          {isMalformed && <p className="text-sm text-danger">Invalid bunker URI format</p>}
          {login.error && (
            <>
              <p role="alert" className="text-danger">
                {login.error}
              </p>
              <RetryButton onRetry={connect} busy={login.busy} />
            </>
          )}
          <Button type="submit" busy={login.busy} disabled={login.busy || uri.trim() === "" || isMalformed}>
            {login.busy ? "Connecting..." : "Connect"}
          </Button>
        </form>
      </CollapsibleContent>
    </Collapsible>
  );
}
