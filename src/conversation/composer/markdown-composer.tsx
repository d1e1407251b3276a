import { LoaderCircle } from "lucide-react";
import {
  type ChangeEvent,
  type DragEvent,
  type Ref,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useRef,
  useState,
} from "react";
import type { UploadTags } from "@/events/discussion/content-tags";
import { containsSecretKey, NOSTR_MENTION_PATTERN, SECRET_KEY_WARNING } from "@/lib/identifier-patterns";
import { CompactMarkdown } from "@/markdown/compact-markdown";
import { NostrReferenceChip } from "@/markdown/nostr-reference";
import { Button } from "@/ui/controls/button";
import { RetryButton } from "@/ui/feedback/retry-controls";
import { toast } from "@/ui/feedback/toast-store";
import type { ComposerMode } from "./composer-mode-tabs";
import { MentionTextarea } from "./mention-textarea";
import { pastedPicture } from "./pasted-picture";
import {
  firstChange,
  prefixBareReferences,
  type Replacement,
  replaceInText,
  rewriteField,
} from "./text-edits";
import { useAfterPress } from "./use-after-press";
import { type AttachmentDoubt, useAttachments } from "./use-attachments";
import { useIssueShorthands } from "./use-issue-shorthands";

const DOUBTS: Record<AttachmentDoubt, string> = {
  private:
    "Attached files go to public media servers, though the repository is private: anybody with their address can see them.",
  place: "This file may show where it was taken. Once it is uploaded, it can't be taken back.",
};

export interface MarkdownComposerHandle {
  /** Lets people choose a file to upload. */
  triggerAttach: () => void;
  focus: () => void;
}

interface MarkdownComposerProps {
  ref?: Ref<MarkdownComposerHandle>;
  /** What is written here, for screen readers. */
  label: string;
  value: string;
  onChange: (text: string) => void;
  placeholder?: string;
  disabled?: boolean;
  autoFocus?: boolean;
  /** How many lines it has room for at least. */
  rows?: number;
  /** How high it grows with its text, as a length in CSS. */
  maxHeight?: string;
  activeTab: ComposerMode;
  onTabChange: (mode: ComposerMode) => void;
  /** The people whom "@" offers first. */
  priorityPubkeys?: readonly string[];
  /** Describes an uploaded file whose address now stands in the text. */
  onUploadedTags: (tags: UploadTags) => void;
  /** Nothing should be sent while files are on their way. */
  onUploadingChange: (isUploading: boolean) => void;
}

/**
 * The editor of every discussion text. Give it the key of its draft as key, and let nobody send what
 * `containsSecretKey` says holds one.
 */
export function MarkdownComposer({
  ref,
  label,
  value,
  onChange,
  placeholder,
  disabled = false,
  autoFocus,
  rows = 6,
  maxHeight = "60vh",
  activeTab,
  onTabChange,
  priorityPubkeys,
  onUploadedTags,
  onUploadingChange,
}: MarkdownComposerProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  const picker = useRef<HTMLInputElement>(null);
  useImperativeHandle(
    ref,
    () => ({ triggerAttach: () => picker.current?.click(), focus: () => field.current?.focus() }),
    [],
  );
  const { attach, question, isUploading, failure } = useAttachments(field, value, onUploadedTags);
  const isClosed = disabled || isUploading;

  const reportUploading = useEffectEvent(onUploadingChange);
  useEffect(() => {
    if (!isUploading) return;
    reportUploading(true);
    return () => reportUploading(false);
  }, [isUploading]);

  const [isComposing, setComposing] = useState(false);
  /** The text after an automatic change was undone: it is wanted as it is. */
  const undone = useRef<string>(undefined);

  const findReferences = useIssueShorthands(value, !isClosed && !isComposing, (references, isComplete) => {
    if (value === undone.current) return;
    const { current } = field;
    if (!current || document.activeElement !== current) {
      onChange(replaceInText(value, references).value);
      return;
    }
    // More digits may follow where somebody is typing, however slowly.
    const isTyped = ({ end }: Replacement) => !isComplete && end === current.selectionEnd;
    rewriteField(
      current,
      references.filter((reference) => !isTyped(reference)),
    );
  });

  const leaveField = useAfterPress(findReferences);

  function changeText({ target, nativeEvent }: ChangeEvent<HTMLTextAreaElement>) {
    const text = target.value;
    const input = nativeEvent instanceof InputEvent ? nativeEvent : undefined;
    if (input?.inputType.startsWith("history")) undone.current = text;
    else if (!input?.isComposing) {
      const replacements = prefixBareReferences(text, firstChange(value, text), target.selectionEnd);
      if (replacements.length > 0) {
        rewriteField(target, replacements); // which is a change of its own
        return;
      }
    }
    onChange(text);
    if (text === "") onTabChange("write");
  }

  async function attachDropped(files: readonly File[]) {
    const pictures = files.filter(({ type }) => /^(image|video)\//.test(type));
    if (pictures.length === 0) toast({ title: "Only images and videos can be attached" });
    for (const file of pictures) if (field.current) await attach(file);
  }

  const minHeight = `${rows * 1.5}rem`;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: without a mouse, people choose files by the button below
    <div
      className="flex min-w-0 flex-col gap-2"
      onDragOver={(event) => {
        if (!hasFiles(event)) return;
        event.preventDefault(); // or the browser leaves the page to show the file
        event.dataTransfer.dropEffect = isClosed ? "none" : "copy";
      }}
      onDrop={(event) => {
        if (!hasFiles(event)) return;
        event.preventDefault();
        if (!isClosed) void attachDropped([...event.dataTransfer.files]);
      }}
    >
      <input
        ref={picker}
        type="file"
        accept="image/*,video/*"
        hidden
        disabled={isClosed}
        onChange={({ target }) => {
          const file = target.files?.[0];
          target.value = ""; // so that the same file may be chosen again
          if (file) void attach(file);
        }}
      />
      <MentionTextarea
        field={field}
        aria-label={label}
        value={value}
        onChange={changeText}
        onCompositionStart={() => setComposing(true)}
        onCompositionEnd={({ currentTarget: target, data }) => {
          setComposing(false);
          const end = target.selectionEnd;
          rewriteField(target, prefixBareReferences(target.value, end - data.length, end));
        }}
        onBlur={leaveField}
        onKeyDown={({ key }) => {
          // Whoever sends the text with Ctrl+Enter doesn't leave the field first.
          if (key === "Control" || key === "Meta") findReferences();
        }}
        onPaste={(event) => {
          const picture = pastedPicture(event.clipboardData);
          if (!picture || isClosed) return; // read-only fields are told of pasting as well
          event.preventDefault();
          void attach(picture);
        }}
        placeholder={placeholder}
        readOnly={isClosed} // unlike a disabled field it keeps the focus
        hidden={activeTab === "preview"}
        autoFocus={autoFocus}
        priorityPubkeys={priorityPubkeys}
        rows={rows}
        style={{ minHeight, maxHeight }}
        className="field-sizing-content resize-y read-only:bg-raised read-only:opacity-60"
      />
      {activeTab === "preview" && (
        <section
          aria-label="Preview"
          // biome-ignore lint/a11y/noNoninteractiveTabindex: a long text is scrolled by keyboard
          tabIndex={0}
          className="overflow-y-auto rounded-md border px-2.5 py-1.5"
          style={{ minHeight, maxHeight }}
        >
          <CompactMarkdown content={value} />
        </section>
      )}
      {question && (
        <div className="flex flex-wrap items-center gap-2 text-sm">
          <p role="alert">{question.doubts.map((doubt) => DOUBTS[doubt]).join(" ")}</p>
          <div className="flex gap-2">
            <Button variant="outline" size="sm" onClick={question.attach}>
              Attach
            </Button>
            <Button variant="ghost" size="sm" onClick={question.drop}>
              Don't attach
            </Button>
          </div>
        </div>
      )}
      {isUploading && (
        <p role="status" className="flex items-center gap-2 text-xs text-muted">
          <LoaderCircle className="size-3.5 animate-spin" aria-hidden />
          Uploading attachment…
        </p>
      )}
      {failure && (
        <div className="flex flex-wrap items-center gap-2 text-sm text-danger">
          <p role="alert">{failure.message}</p>
          <RetryButton onRetry={failure.retry} busy={isUploading} />
        </div>
      )}
      {containsSecretKey(value) && (
        <p role="alert" className="text-sm text-danger">
          {SECRET_KEY_WARNING}
        </p>
      )}
      {activeTab === "write" && <ReferenceChips text={value} />}
    </div>
  );
}

/** Texts and links are dropped as well, and browsers know what to do with them. */
const hasFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes("Files");

const MOST_CHIPS = 5;

/** Whom and what the text names: its references can't be read by people. */
function ReferenceChips({ text }: { text: string }) {
  const references = new Set<string>();
  for (const [reference] of text.matchAll(NOSTR_MENTION_PATTERN)) {
    references.add(reference);
    if (references.size === MOST_CHIPS) break;
  }
  if (references.size === 0) return null;
  return (
    <div className="flex flex-wrap gap-1.5">
      {[...references].map((reference) => (
        <NostrReferenceChip key={reference} identifier={reference} />
      ))}
    </div>
  );
}
