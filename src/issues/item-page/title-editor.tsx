/*
 * Shows an item's title as a heading and swaps it for a text field while it is being rewritten. A
 * three-valued state switches between the two, and the field reports back through onClose, whether
 * it saved or gave up. The field starts from the title as it was on opening, and keeps watching
 * the current one to warn of a change made meanwhile. Saving sends the trimmed text through the
 * action runner and closes the field afterwards.
 */
import { Check, Pencil, X } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { renameSubjectAction } from "@/conversation/actions/item-actions";
import type { RepoCoordinate } from "@/events/coordinates";
import type { ItemSummary } from "@/events/threads/current-item-state";
import { actionRunner } from "@/identity/accounts/action-runner";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { Button } from "@/ui/controls/button";
import { Input } from "@/ui/controls/input";
import { toast } from "@/ui/feedback/toast-store";
import { useAction } from "@/ui/feedback/use-action";
import { FoldedText } from "@/ui/folded-text";
import { belongsToInputMethod } from "@/ui/input-method";
import { takeFocusUnlessWriting } from "@/ui/is-writing";

/**
 * Limits what can be typed. Browsers don't cut a longer title that is already there when the field
 * opens.
 */
const MOST_CHARACTERS = 200;

interface TitleEditorProps {
  item: Pick<ItemSummary, "id" | "pubkey" | "currentSubject">;
  canEdit: boolean;
  repoCoords: readonly RepoCoordinate[];
}

/** The heading of an item's page, which whoever may can rewrite in place. */
export function IssueTitleEditor(props: TitleEditorProps) {
  // A new key makes React discard the old component with its open field and draft.
  return <TitleOfVisitor key={useActivePubkey()} {...props} />; // what one account typed isn't sent by another
}

function TitleOfVisitor({ item, canEdit, repoCoords }: TitleEditorProps) {
  // "done" differs from "not yet" in one thing: the pencil button takes the focus after editing,
  // but not when the page first shows.
  const [editing, setEditing] = useState<"not yet" | "now" | "done">("not yet");
  if (editing === "now")
    return <TitleField item={item} repoCoords={repoCoords} onClose={() => setEditing("done")} />;
  return (
    <div className="flex min-w-0 items-start gap-1">
      <div className="flex min-w-0 flex-col gap-1">
        <FoldedText text={item.currentSubject} rows={3}>
          {(shown) => (
            <h1 dir="auto" className="text-xl font-semibold wrap-anywhere">
              {shown}
            </h1>
          )}
        </FoldedText>
      </div>
      {canEdit && (
        <Button
          variant="ghost"
          size="icon"
          className="-my-0.5 text-muted max-md:-my-2"
          title="Edit issue title"
          aria-label="Edit issue title"
          ref={editing === "done" ? takeFocusUnlessWriting : undefined}
          onClick={() => setEditing("now")}
        >
          <Pencil aria-hidden />
        </Button>
      )}
    </div>
  );
}

function TitleField({
  item,
  repoCoords,
  onClose,
}: Omit<TitleEditorProps, "canEdit"> & { onClose: () => void }) {
  const { currentSubject } = item;
  const field = useRef<HTMLInputElement>(null);
  const [text, setText] = useState(currentSubject);
  // Without a setter, this keeps the title from the moment of opening, while currentSubject
  // follows the item. If it opened on "A" and somebody renames the item to "B", the two differ and
  // the notice below appears.
  const [replacedSubject] = useState(currentSubject);
  // Runs once, on opening. If it ran again on a new title, it would select what the visitor is
  // typing, and the next key would wipe it.
  useEffect(() => field.current?.select(), []);

  async function save() {
    // Spaces at the ends don't count, so adding one to the title is no change, and spaces alone
    // are an empty title.
    const subject = text.trim();
    if (subject === "") {
      toast({
        title: "Title required",
        description: "The issue title cannot be empty.",
        variant: "destructive",
      });
      return;
    }
    // Compares with the title as it is now, not as it was on opening. With "A" left in the field
    // after a change to "B", saving sends "A"; if somebody has already set the same text, nothing
    // is sent and the field just closes.
    if (subject !== currentSubject) {
      await actionRunner.run(renameSubjectAction, item, subject, repoCoords);
      toast({ title: "Issue renamed", description: `Title updated to "${subject}".` });
    }
    // A failed rename throws before this line, so the field stays open with its text.
    onClose();
  }
  const { busy, run } = useAction(save);
  const submit = () => void run("Failed to rename issue");

  function onKeyDown(event: KeyboardEvent) {
    // The input is read-only while saving, not disabled, so it still receives keys. Ignoring them
    // keeps Enter from sending twice and Escape from closing the field halfway.
    if (belongsToInputMethod(event.nativeEvent) || busy) return;
    if (event.key === "Escape") onClose();
    if (event.key !== "Enter") return;
    event.preventDefault(); // or it presses the button that gets the focus, which opens the field again
    submit();
  }

  return (
    <div className="min-w-0 flex-1">
      <div className="flex items-center gap-1">
        <Input
          ref={field}
          aria-label="Title"
          className="font-semibold"
          maxLength={MOST_CHARACTERS}
          value={text}
          readOnly={busy}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={onKeyDown}
        />
        <Button
          size="icon"
          title="Save title"
          aria-label="Save title"
          busy={busy}
          disabled={text.trim() === ""}
          onClick={submit}
        >
          <Check aria-hidden />
        </Button>
        <Button
          variant="ghost"
          size="icon"
          title="Cancel editing"
          aria-label="Cancel editing"
          disabled={busy}
          onClick={onClose}
        >
          <X aria-hidden />
        </Button>
      </div>
      {currentSubject !== replacedSubject && !busy && (
        <p role="status" className="mt-1 text-sm text-warning">
          Changed meanwhile to “{currentSubject}”. Saving replaces that.
        </p>
      )}
    </div>
  );
}
