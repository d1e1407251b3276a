/*
 * Lets people say which repository this one is a fork of, through a checkbox, a text field and a
 * chip that links to the repository once it is known. The text and its reading live in the field
 * that the caller passes in; only whether the input was opened, and whether it was left since the
 * last change, is kept here. Typing goes out through field.type, and its reading comes back with a
 * later render to decide the tick, the chip and the help text.
 */
import { X } from "lucide-react";
import { useId, useRef, useState } from "react";
import { PRODUCT_WEB_URL } from "@/device/built-in-services";
import { decodeRepoCoordinate } from "@/events/coordinates";
import { emptyUpstreamEntry, hasUpstreamValue } from "@/events/repository/upstreams";
import { AddressOrKey } from "@/identity/people/address-or-key";
import { repositoryLink } from "@/nostr/repository-link";
import { RepoChip } from "@/repo/chips/repository-chip";
import { Button } from "@/ui/controls/button";
import { Checkbox } from "@/ui/controls/checkbox";
import { Input } from "@/ui/controls/input";
import { Label } from "@/ui/controls/label";
import { RetryControls } from "@/ui/feedback/retry-controls";
import type { UpstreamField } from "./use-upstream-field";

interface UpstreamEditorProps {
  field: UpstreamField;
  /** The text names the very repository that is edited. */
  isOwnRepository: boolean;
}

/**
 * The order matters: the repository's own address reads well, so that case comes before those
 * about reading. A name that is still being looked up doesn't count as unreadable, so only its two
 * ways to fail need words of their own, and the rest shares the last message.
 */
function errorText({ pending, status }: UpstreamField, isOwnRepository: boolean): string {
  if (isOwnRepository) return "A repository cannot use itself as its upstream.";
  if (pending && status === "not-found") return `${pending.nip05} could not be resolved.`;
  if (pending && status === "error") return `Failed to resolve ${pending.nip05}.`;
  return "Invalid repository link or git URL.";
}

/** Of which repository this one is a fork. */
export function UpstreamEditor({ field, isOwnRepository }: UpstreamEditorProps) {
  const { text, upstream, pending, status, recovery, isUnreadable } = field;
  const id = useId();
  const input = useRef<HTMLInputElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  const [hasLeft, setHasLeft] = useState(false);
  // The tick follows the value and not the click: ticking only opens the field, and the box shows
  // as checked once the text names something other than this very repository.
  const hasValue = hasUpstreamValue(upstream) && !isOwnRepository;
  // The repository's own address gets no chip, so its text stays visible in the field, next to the
  // error.
  const repository = hasValue ? decodeRepoCoordinate(upstream.repository) : undefined;
  // A name that is still being typed reads as a repository from its first letter on: the field must outlast that.
  const showsField = isOpen || (text !== "" && !repository);
  // The repository's own address is readable, so isUnreadable alone would let it pass. Blank text
  // is no error in either case.
  const isInvalid = isUnreadable || (isOwnRepository && text.trim() !== "");
  // A half-typed link names nothing yet, so the error waits until the input has lost the focus.
  const showsError = isInvalid && hasLeft;
  const clear = () => {
    field.fill(emptyUpstreamEntry);
    setHasLeft(false);
  };
  const toggle = (isWanted: boolean) => {
    setIsOpen(isWanted);
    // When the field was closed, its input is drawn only after this state change, and the ref is
    // still null here; a frame later there is something to focus.
    if (isWanted) requestAnimationFrame(() => input.current?.focus());
    else clear();
  };
  return (
    <div className="space-y-2">
      <div className="flex min-h-8 flex-wrap items-center gap-x-2 gap-y-1">
        <Checkbox
          id={`${id}-fork`}
          checked={hasValue}
          aria-describedby={`${id}-fork-hint`}
          onCheckedChange={(checked) => toggle(checked === true)}
        />
        <Label htmlFor={`${id}-fork`}>subordinate fork</Label>
        <span id={`${id}-fork-hint`} className="text-sm text-muted">
          this is not the repo for the primary project
        </span>
        {repository && (
          <span className="flex min-w-0 flex-wrap items-center gap-x-2">
            <RepoChip
              pubkey={repository.pubkey}
              identifier={repository.identifier}
              to={repositoryLink(
                repository.pubkey,
                repository.identifier,
                upstream.relayHint ? [upstream.relayHint] : [],
              )}
            />
            <AddressOrKey pubkey={repository.pubkey} className="text-sm" />
            <Button
              variant="ghost"
              size="icon"
              aria-label="Clear subordinate fork"
              onClick={() => toggle(false)}
            >
              <X aria-hidden />
            </Button>
          </span>
        )}
      </div>
      {showsField && (
        <div className="space-y-1.5">
          <Label htmlFor={`${id}-text`}>Repository link or git URL</Label>
          <div className="flex gap-2">
            <Input
              ref={input}
              id={`${id}-text`}
              className="font-mono"
              autoCapitalize="off"
              spellCheck={false}
              placeholder="nostr://npub1…/repo or https://git.example.com/repo.git"
              value={text}
              aria-invalid={showsError}
              aria-describedby={`${id}-help`}
              onChange={(event) => {
                // A field that shows only because its stored text is no repository was never
                // opened. Without this it would vanish under the cursor as soon as the edited text
                // reads as one.
                setIsOpen(true);
                field.type(event.target.value);
                // Each change takes the error away until the input is left again.
                setHasLeft(false);
              }}
              onBlur={() => setHasLeft(true)}
            />
            <Button
              variant="outline"
              disabled={text === ""}
              onClick={() => {
                // Clearing alone would hide a field that was never opened, since its text is gone.
                // Opening it afterwards keeps it in place and returns the cursor to it.
                clear();
                toggle(true);
              }}
            >
              Clear
            </Button>
          </div>
          <div id={`${id}-help`} role="status" className="text-sm text-muted">
            {showsError ? (
              <div className="flex flex-wrap items-center gap-2 text-danger">
                {errorText(field, isOwnRepository)}
                {pending && status === "error" && <RetryControls recovery={recovery} />}
              </div>
            ) : pending && status === "loading" ? (
              `Resolving ${pending.nip05}…`
            ) : (
              <>
                Also accepts <code>naddr1…</code>, <code>nostr://npub1…/repo</code>,{" "}
                <code>nostr://nip05/relay/repo</code>, {new URL(PRODUCT_WEB_URL).host} repo URLs,{" "}
                <code>npub1…/repo</code>, and repository coordinates. The checkbox checks itself when a valid
                reference is detected.
              </>
            )}
          </div>
        </div>
      )}
    </div>
  );
}
