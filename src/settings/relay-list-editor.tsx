/*
 * Shows a list of relays with their live connection state and lets a person add or remove one at a
 * time. The editor keeps no copy of the list: rows come from `relays`, and changes go out through
 * the two async callbacks, so a row appears or vanishes when the parent passes a new list. Rows
 * read connection and icon from the shared relay pool. The form turns typed text into a relay URL
 * first and restores the text when adding fails.
 */
import { use$ } from "applesauce-react/hooks/use-$";
import { Server, Trash2, Wifi, WifiOff } from "lucide-react";
import { type FormEvent, useId, useRef, useState } from "react";
import { relayUrlFromText } from "@/lib/relay-url";
import { isHttpUrl } from "@/lib/safe-url";
import { relayPool } from "@/nostr/relay-pool";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { Input } from "@/ui/controls/input";
import { useAction } from "@/ui/feedback/use-action";
import { useKeptFocus } from "@/ui/use-kept-focus";
import { addressRow, addressText } from "./address-row";

/**
 * Must reject when the change fails: the form takes a resolved promise as success and may clear
 * its field.
 */
type ChangeList = (relay: string) => Promise<void>;

const FAILURE_TITLE = "Failed to update relay list";
const UNEXPLAINED = "An unexpected error occurred.";

interface RelayListEditorProps {
  /** What the list is, for those who can't see where it stands. */
  label: string;
  /**
   * Each URL also serves as its row's React key, so the list should hold no duplicates.
   */
  relays: readonly string[];
  onAdd: ChangeList;
  onRemove: ChangeList;
}

export function RelayListEditor({ label, relays, onAdd, onRemove }: RelayListEditorProps) {
  const frame = useKeptFocus();
  return (
    <div {...frame} className="space-y-3 outline-none">
      {relays.length > 0 && (
        <ul aria-label={label} className="@container divide-y rounded-md border">
          {relays.map((relay) => (
            <RelayListRow key={relay} relay={relay} onRemove={onRemove} />
          ))}
        </ul>
      )}
      <AddRelayForm label={`Add to ${label}`} onAdd={onAdd} />
    </div>
  );
}

interface RelayListRowProps {
  relay: string;
  onRemove: ChangeList;
}

function RelayListRow({ relay, onRemove }: RelayListRowProps) {
  // Before the pool has reported a state the value is not true, so the row reads as disconnected.
  const isConnected = use$(relayPool.relay(relay).connected$);
  // Each row has its own action state: removing one relay leaves the buttons of the others usable.
  const { busy: isRemoving, run } = useAction(() => onRemove(relay), { unexplained: UNEXPLAINED });
  const connection = isConnected ? "Connected" : "Disconnected";
  return (
    <li className={addressRow}>
      <a
        href={relay.replace(/^ws/i, "http")}
        target="_blank"
        rel="noreferrer"
        title="Open in new tab"
        aria-label={`Open ${relay} in a new tab`}
        className="touch-target shrink-0"
      >
        <RelayIcon relay={relay} />
      </a>
      <code title={relay} className={addressText}>
        {relay}
      </code>
      <span title={connection} className="ml-auto max-md:hidden">
        {isConnected ? (
          <Wifi aria-hidden className="size-4 text-open" />
        ) : (
          <WifiOff aria-hidden className="size-4 text-muted" />
        )}
        <span className="sr-only">{connection}</span>
      </span>
      <Button
        variant="ghost"
        size="sm"
        aria-label={`Remove ${relay}`}
        busy={isRemoving}
        onClick={() => void run(FAILURE_TITLE)}
        className="text-danger max-md:ml-auto"
      >
        <Trash2 aria-hidden />
        <span className="max-md:hidden">Remove</span>
      </Button>
    </li>
  );
}

function RelayIcon({ relay }: { relay: string }) {
  const icon = use$(relayPool.relay(relay).icon$);
  // Holds the URL of the icon that finished loading, not a mere flag. If the relay's icon changes
  // from one URL to another, the two no longer match and the server symbol returns until the new
  // image has loaded.
  const [shown, setShown] = useState<string>();
  // The check for undefined matters at the start, when both values are undefined and would count
  // as equal. Until this is true the image is in the page but transparent, because it has to be
  // there for onLoad to fire.
  const isShown = icon !== undefined && shown === icon;
  return (
    <span className="relative block size-5">
      {!isShown && <Server aria-hidden className="size-5 text-muted" />}
      {icon && isHttpUrl(icon) && (
        <img
          src={icon}
          alt=""
          loading="lazy"
          className={mergeClassNames("absolute inset-0 size-5 rounded-sm", !isShown && "opacity-0")}
          onLoad={() => setShown(icon)}
        />
      )}
    </span>
  );
}

function AddRelayForm({ label, onAdd }: { label: string; onAdd: ChangeList }) {
  const errorId = useId();
  const field = useRef<HTMLInputElement>(null);
  const [text, setText] = useState("");
  const [isNoRelay, setNoRelay] = useState(false);
  const add = async (relay: string) => {
    await onAdd(relay);
    // Clears the field only if its text still means the relay just added, for instance when it was
    // typed again meanwhile. An address for another relay, begun during the wait, is kept.
    setText((typed) => (relayUrlFromText(typed) === relay ? "" : typed));
  };
  const { busy: isAdding, run } = useAction(add, { unexplained: UNEXPLAINED });
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    const relay = relayUrlFromText(text);
    // Set on every submit, so a valid address also takes away an earlier error.
    setNoRelay(!relay);
    if (!relay) return;
    field.current?.focus(); // the next relay can be typed at once
    // Emptied before the request ends, so that the next address can be typed during the wait.
    setText("");
    // `text` is still the value from the time of submitting, despite the clearing above. After a
    // failure it returns to the field only if that is empty; anything typed since then wins.
    if (!(await run(FAILURE_TITLE, relay))) setText((typed) => typed || text);
  };
  return (
    <form onSubmit={submit}>
      <div className="flex flex-wrap gap-2 *:first:flex-1 *:first:basis-40">
        <Input
          ref={field}
          aria-label={label}
          aria-invalid={isNoRelay}
          aria-describedby={isNoRelay ? errorId : undefined}
          placeholder="wss://relay.example.com"
          autoCapitalize="off"
          spellCheck={false}
          value={text}
          onChange={(event) => {
            setText(event.target.value);
            setNoRelay(false);
          }}
        />
        <Button type="submit" variant="outline" busy={isAdding} disabled={text.trim() === ""}>
          Add
        </Button>
      </div>
      {isNoRelay && (
        <p id={errorId} role="alert" className="mt-1 text-sm text-danger">
          That is no relay address.
        </p>
      )}
    </form>
  );
}
