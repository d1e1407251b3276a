/*
 * Shows an item's labels, with a form for adding one and a remove button on those the visitor
 * gave. The editor holds two states: whether the form is open, and which removal is being asked
 * about. A remove button sets the removal, which opens the dialog; the dialog clears it again
 * through the same setter. A new label goes from the form's field through normalising and a
 * duplicate check to the action runner. The list itself is drawn from the item passed in, so
 * nothing here adds a label to it directly.
 */
import { Plus, Tag, X } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { addLabelsAction } from "@/conversation/actions/item-actions";
import type { RepoCoordinate } from "@/events/coordinates";
import { normaliseLabel } from "@/events/items/label-words";
import type { ItemSummary } from "@/events/threads/current-item-state";
import { actionRunner } from "@/identity/accounts/action-runner";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { mergeClassNames } from "@/ui/class-names";
import { badgeVariants } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { Input } from "@/ui/controls/input";
import { toast } from "@/ui/feedback/toast-store";
import { useAction } from "@/ui/feedback/use-action";
import { belongsToInputMethod } from "@/ui/input-method";
import { isWriting } from "@/ui/is-writing";
import { LabelBadge, labelColorClass } from "@/ui/label-badge";
import { Name } from "@/ui/name";
import type { LabelOrigin } from "./item-facts";
import { LabelList } from "./label-list";
import { type LabelRemoval, RemoveLabelDialog } from "./remove-label-dialog";

/**
 * Looks like a plain badge but ends in a button. It deletes nothing itself: onDelete merely asks,
 * and the dialog does the rest.
 */
function RemovableLabelChip({ label, onDelete }: { label: string; onDelete: () => void }) {
  return (
    <span
      className={mergeClassNames(badgeVariants({ variant: "outline" }), "gap-0 pr-0", labelColorClass(label))}
    >
      <Tag className="mr-1" aria-hidden />
      <Name>{label}</Name>
      <button
        type="button"
        aria-label={`Remove label ${label}`}
        title={`Remove label ${label}`}
        className="touch-target ml-0.5 inline-flex size-4.5 shrink-0 items-center justify-center rounded-full opacity-70 transition-opacity hover:bg-current/15 hover:opacity-100 focus-visible:opacity-100"
        onClick={onDelete}
      >
        <X className="size-3" aria-hidden />
      </button>
    </span>
  );
}

interface LabelEditorProps {
  item: Pick<ItemSummary, "id" | "pubkey" | "labels">;
  canEdit: boolean;
  repoCoords: readonly RepoCoordinate[];
  /** Where the labels come from that can be taken back. */
  labelOrigins: ReadonlyMap<string, LabelOrigin>;
}

/** The labels of an item. Those that the visitor gave can be taken back. */
export function LabelEditor({ item, canEdit, repoCoords, labelOrigins }: LabelEditorProps) {
  const { labels } = item;
  const visitor = useActivePubkey();
  const toggle = useRef<HTMLButtonElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  // Undefined means that no dialog is open. The setter is handed to the dialog whole, so the
  // dialog can put a removal back as well as clear it.
  const [removal, setRemoval] = useState<LabelRemoval>();
  // Stands below the hooks, because React needs them called in the same order on every render.
  // Somebody who may edit still gets the section when it is empty, or there would be no button for
  // the first label.
  if (!canEdit && labels.length === 0) return null;
  // Somebody who loses the right to edit while the form is open loses the form too, although
  // isOpen stays true.
  const isAdding = canEdit && isOpen;
  return (
    <section aria-label="Labels">
      <div className="flex items-center justify-between">
        <h3 className="text-sm text-muted">Labels</h3>
        {canEdit && (
          <Button
            ref={toggle}
            variant="ghost"
            size="icon"
            className="-my-1.5 -mr-2 text-muted"
            aria-expanded={isOpen}
            aria-label={isOpen ? "Close label editor" : "Add label"}
            title={isOpen ? "Close label editor" : "Add label"}
            onClick={() => setIsOpen(!isOpen)}
          >
            {isOpen ? <X aria-hidden /> : <Plus aria-hidden />}
          </Button>
        )}
      </div>
      {labels.length > 0 && (
        <LabelList labels={labels} className="mt-1.5">
          {(label) => {
            // Without the right to edit no origin is looked up, so every label falls through to
            // the plain badge.
            const origin = canEdit ? labelOrigins.get(label) : undefined;
            // A label without a known origin, or whose event another account signed, gets no
            // remove button: the removal is a deletion request, and in Nostr those count for the
            // requester's own events.
            return origin && origin.event.pubkey === visitor ? (
              <RemovableLabelChip label={label} onDelete={() => setRemoval({ label, origin })} />
            ) : (
              <LabelBadge label={label} />
            );
          }}
        </LabelList>
      )}
      {labels.length === 0 && !isAdding && <p className="mt-1 text-sm text-muted">None yet</p>}
      {isAdding && (
        <NewLabelField
          key={visitor}
          item={item}
          repoCoords={repoCoords}
          onClose={() => {
            // Closing unmounts the field that has the focus, so the focus goes back to the button
            // that opened it; otherwise keyboard users would have to start from the top of the
            // page.
            setIsOpen(false);
            toggle.current?.focus();
          }}
        />
      )}
      <RemoveLabelDialog item={item} repoCoords={repoCoords} removal={removal} onChange={setRemoval} />
    </section>
  );
}

function NewLabelField({
  item,
  repoCoords,
  onClose,
}: Pick<LabelEditorProps, "item" | "repoCoords"> & { onClose: () => void }) {
  const field = useRef<HTMLInputElement>(null);
  const [text, setText] = useState("");
  const { busy, run } = useAction(add);
  // Depends on busy because the input is disabled while a label is being sent, and a disabled
  // input loses the focus. Once busy ends, after a failure too, the cursor returns, unless the
  // visitor has begun to write elsewhere.
  useEffect(() => {
    if (!busy && !isWriting()) field.current?.focus(); // when it opens, and for the next label
  }, [busy]);

  async function add() {
    const label = normaliseLabel(text);
    // Enter gets here with an empty field as well, since the check on the button doesn't cover the
    // keyboard.
    if (label === "") return;
    // Compares the normalised form, so another spelling that normalises to a label already there
    // counts as a duplicate. The text stays in the field to be corrected.
    if (item.labels.includes(label)) {
      toast({
        title: "Label already exists",
        description: `"${label}" is already applied.`,
        variant: "destructive",
      });
      return;
    }
    await actionRunner.run(addLabelsAction, item, [label], repoCoords);
    // Reached when the action has succeeded. If it throws, this line is skipped and the typed text
    // is still there for another attempt.
    setText("");
  }
  const submit = () => void run("Failed to add label");

  function onKeyDown(event: KeyboardEvent) {
    // While an input method is composing, Enter accepts a word and Escape drops it; neither may
    // send the label or close the form.
    if (belongsToInputMethod(event.nativeEvent)) return;
    if (event.key === "Enter") submit();
    if (event.key === "Escape") onClose();
  }

  return (
    <div className="mt-2 flex gap-1.5">
      <Input
        ref={field}
        aria-label="New label"
        placeholder="label-name"
        autoCapitalize="none"
        value={text}
        disabled={busy}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <Button
        variant="outline"
        size="icon"
        aria-label="Add label"
        title="Add label"
        busy={busy}
        disabled={text.trim() === ""}
        onClick={submit}
      >
        <Plus aria-hidden />
      </Button>
    </div>
  );
}
