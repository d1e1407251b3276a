/*
 * Lets a person view and edit an encrypted list of private Git relays. The list hook's status
 * decides what is shown: a login hint, a progress note, a read-only fallback or the editor. The
 * editor stages additions and removals locally, and nothing is published until Save hands the
 * whole list to the hook's save, along with the id of the event it was based on. Addresses typed
 * into the form are normalised before they reach the staged list.
 */
import { LoaderCircle, LockKeyhole, Plus } from "lucide-react";
import { type FormEvent, useState } from "react";
import { normalizePrivateGitServiceAddress } from "@/events/lists/private-git-relay-list";
import type { PrivateGitRelayListState } from "@/git/access/private-relay-session";
import { usePrivateGitServiceList } from "@/git/access/use-private-git-service-list";
import { sameStringList, sortedUnique } from "@/lib/sets";
import { Alert, AlertDescription, AlertTitle } from "@/ui/controls/alert";
import { Button } from "@/ui/controls/button";
import { Input } from "@/ui/controls/input";
import { toast } from "@/ui/feedback/toast-store";
import { useAction } from "@/ui/feedback/use-action";
import { SettingsSection } from "@/ui/settings-section";
import { useKeptFocus } from "@/ui/use-kept-focus";
import { ServerList } from "./server-list";

export function PrivateGitServicesSection() {
  const { state, retry, save } = usePrivateGitServiceList();
  // The editor's key joins the generation and the source event's id. When either changes, React
  // mounts a fresh editor, so a draft made against an older list is dropped and not carried over
  // to the new one.
  return (
    <SettingsSection
      id="private-git-services"
      icon={LockKeyhole}
      title="Private Git services"
      description="GRASP-08, Buzz, and other private repository relays. This list is encrypted to your active Nostr account and its entries are never published as public tags."
    >
      {state.status === "logged-out" && (
        <p className="text-muted">Log in to decrypt and manage your private Git service list.</p>
      )}
      {state.status === "loading" && (
        <p role="status" className="flex items-center gap-2 text-muted">
          <LoaderCircle aria-hidden className="size-4 animate-spin" />
          Checking and decrypting your private service list...
        </p>
      )}
      {state.status === "unavailable" && <UnavailableList state={state} onRetry={retry} />}
      {state.status === "ready" && (
        <PrivateServicesEditor
          key={`${state.generation} ${state.sourceEvent?.id}`}
          relayUrls={state.relayUrls}
          sourceId={state.sourceEvent?.id}
          onSave={save}
        />
      )}
    </SettingsSection>
  );
}

/**
 * Even without a readable current list, state.relayUrls may hold entries from an earlier
 * decryption. They are shown through ServerList without onRemove, which leaves them without remove
 * buttons.
 */
function UnavailableList({ state, onRetry }: { state: PrivateGitRelayListState; onRetry: () => void }) {
  return (
    <>
      <Alert>
        <AlertTitle>Private list unavailable</AlertTitle>
        <AlertDescription>
          {state.error ||
            "The list could not be read safely. Editing is disabled so an unknown list is never replaced with an empty one."}
        </AlertDescription>
        <Button variant="outline" onClick={onRetry} className="mt-3">
          Retry now
        </Button>
      </Alert>
      {state.relayUrls.length > 0 && (
        <>
          <p className="text-sm text-muted">
            Continuing to use the last successfully decrypted services for private repository reads. Editing
            stays disabled until the current list can be decrypted.
          </p>
          <ServerList
            label="Private Git services"
            addresses={state.relayUrls}
            badgeOf={() => "last decrypted"}
          />
        </>
      )}
    </>
  );
}

interface PrivateServicesEditorProps {
  /**
   * The list as last loaded: the baseline for the "new" badges and for deciding whether there is
   * anything to save.
   */
  relayUrls: readonly string[];
  /** The event that holds the list; a person may have none. */
  sourceId: string | undefined;
  /**
   * Takes the complete list, not a difference. The second argument is the id of the event the edit
   * started from, or undefined when there was none.
   */
  onSave: (relayUrls: readonly string[], expectedEventId: string | undefined) => Promise<void>;
}

function PrivateServicesEditor({ relayUrls, sourceId, onSave }: PrivateServicesEditorProps) {
  // Undefined means nothing has been edited, while [] is a deliberate empty list. The two must
  // stay distinct, as an empty list can be published too.
  const [staged, setStaged] = useState<readonly string[]>();
  const frame = useKeptFocus();
  const shown = staged ?? relayUrls;
  // Without a source event any staged list counts as a change, even [] against an empty relayUrls:
  // that is how "Publish encrypted empty list" brings up the Save button. With a source event, a
  // draft equal to the loaded list has nothing to save, as after adding an entry and removing it
  // again.
  const isDirty = staged !== undefined && (!sourceId || !sameStringList(staged, relayUrls));

  const save = async () => {
    // Awaited before the draft is cleared: if saving fails, the staged list stays on screen and
    // can be saved again.
    await onSave(shown, sourceId);
    setStaged(undefined);
    toast({ title: "Private Git service list updated", variant: "success" });
  };
  const { busy: isSaving, run } = useAction(save, { unexplained: "An unexpected error occurred." });
  return (
    <>
      <div {...frame} className="space-y-4 outline-none">
        {shown.length > 0 ? (
          <ServerList
            label="Private Git services"
            addresses={shown}
            badgeOf={(url) => (relayUrls.includes(url) ? undefined : "new")}
            disabled={isSaving}
            onRemove={(url) => setStaged(shown.filter((listed) => listed !== url))}
          />
        ) : (
          <div className="flex flex-col items-center gap-3 rounded-md border border-dashed px-4 py-6 text-center text-muted">
            <p>Your encrypted private Git service list is empty.</p>
            {!sourceId && !staged && (
              <Button variant="outline" disabled={isSaving} onClick={() => setStaged([])}>
                Publish encrypted empty list
              </Button>
            )}
          </div>
        )}
        <AddPrivateService
          listed={shown}
          disabled={isSaving}
          onAdd={(url) => setStaged(sortedUnique([...shown, url]))}
        />
      </div>
      {shown.length === 0 && (
        <p className="text-sm text-muted">Saving an empty list publishes an encrypted [] replacement.</p>
      )}
      {isDirty && (
        <div className="flex justify-end gap-2">
          <Button variant="outline" disabled={isSaving} onClick={() => setStaged(undefined)}>
            Discard
          </Button>
          <Button busy={isSaving} onClick={() => void run("Failed to update private Git services")}>
            Save encrypted list
          </Button>
        </div>
      )}
    </>
  );
}

/**
 * Ties the input to its error message through aria-describedby. Being a constant, it suits a page
 * with one such form, since ids must be unique in a document.
 */
const ERROR_ID = "private-git-relay-input-error";

interface AddPrivateServiceProps {
  listed: readonly string[];
  disabled: boolean;
  onAdd: (relayUrl: string) => void;
}

/**
 * Checks one address and passes it up; it stores nothing but the typed text and the error. Both
 * refusals return before the text is cleared, so the entry can be corrected in place.
 */
function AddPrivateService({ listed, disabled, onAdd }: AddPrivateServiceProps) {
  const [text, setText] = useState("");
  const [error, setError] = useState<string>();
  const add = (event: FormEvent) => {
    event.preventDefault();
    const relayUrl = relayUrlOf(text);
    if (!relayUrl) return setError("Enter a ws:// or wss:// relay URL, or a Git service address");
    // `listed` is the shown list, staged entries included, so an address added but not yet saved
    // is refused as well. The comparison uses the normalised URL, not the text as typed.
    if (listed.includes(relayUrl)) return setError("Already in the list");
    onAdd(relayUrl);
    setText("");
  };
  return (
    <form onSubmit={add}>
      <div className="flex flex-wrap gap-2 *:first:flex-1 *:first:basis-40">
        <Input
          aria-label="Private Git service address"
          aria-invalid={error !== undefined}
          aria-describedby={error && ERROR_ID}
          placeholder="wss://git.example.com/relay"
          autoCapitalize="off"
          spellCheck={false}
          disabled={disabled}
          value={text}
          onChange={(event) => {
            // Any edit withdraws the old message, which was about the text before it.
            setText(event.target.value);
            setError(undefined);
          }}
        />
        <Button
          type="submit"
          variant="outline"
          size="icon"
          aria-label="Add private Git service"
          disabled={disabled || text.trim() === ""}
        >
          <Plus aria-hidden />
        </Button>
      </div>
      {error && (
        <p id={ERROR_ID} role="alert" aria-live="polite" className="mt-1 text-sm text-danger">
          {error}
        </p>
      )}
    </form>
  );
}

/**
 * The normaliser reports an unusable address by throwing. Turning that into undefined lets `add`
 * show its own hint beside the field.
 */
function relayUrlOf(text: string): string | undefined {
  try {
    return normalizePrivateGitServiceAddress(text);
  } catch {
    return undefined;
  }
}
