import { Paperclip } from "lucide-react";
import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { UserAvatar } from "@/identity/people/user-avatar";
import { Button } from "@/ui/controls/button";
import { DraftSaveWarning } from "../drafts/draft-save-warning";
import type { Draft } from "../drafts/use-draft";
import { type ComposerMode, ComposerModeTabs } from "./composer-mode-tabs";
import { MarkdownComposer, type MarkdownComposerHandle } from "./markdown-composer";
import { isSendable } from "./text-to-send";

interface WritingFormProps {
  /** What is written here, for screen readers. */
  label: string;
  placeholder: string;
  draft: Draft;
  /** What the field says, where that isn't just the draft. */
  text?: string;
  onText?: (text: string) => void;
  autoFocus?: boolean;
  isSending: boolean;
  onSend: () => void;
  /** The people whom "@" offers first. */
  priorityPubkeys?: readonly string[] | undefined;
  /** The buttons that send the text or drop it. */
  buttons: (state: { isReady: boolean; isBusy: boolean }) => ReactNode;
}

/** A text under its writer's picture, kept as a draft, with files to attach and a preview. */
export function WritingForm({
  label,
  placeholder,
  draft: { key, draft, update, saved },
  text = draft.body,
  onText = (body) => update("body", body),
  autoFocus = false,
  isSending,
  onSend,
  priorityPubkeys,
  buttons,
}: WritingFormProps) {
  const composer = useRef<MarkdownComposerHandle>(null);
  const [mode, setMode] = useState<ComposerMode>("write");
  const [isFocused, setFocused] = useState(false);
  const [isUploading, setUploading] = useState(false);
  const isBlank = text.trim() === "";
  if (isBlank && mode === "preview") setMode("write"); // it was sent, or dropped
  useLayoutEffect(() => {
    // "Discard" is gone along with the text, and nothing is left to send: whoever pressed either goes on in the field.
    const isIdle = document.activeElement?.matches("body, form, :disabled, [aria-disabled]");
    if (isBlank && isFocused && isIdle) composer.current?.focus();
  }, [isBlank, isFocused]);
  const isBusy = isUploading || isSending;
  const isReady = !isBusy && isSendable(text);

  return (
    <div className="flex gap-3">
      <UserAvatar
        pubkey={useActivePubkey()}
        noHoverCard
        showFollowIndicator={false}
        className="max-sm:hidden"
      />
      <form
        // Safari doesn't focus buttons that are pressed, but what they stand in.
        tabIndex={-1}
        className="flex min-w-0 flex-1 flex-col gap-2 outline-none"
        onFocus={() => setFocused(true)}
        onBlur={({ currentTarget, relatedTarget }) => {
          if (!currentTarget.contains(relatedTarget)) setFocused(false);
        }}
        onKeyDown={(event) => {
          if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey)) return;
          event.preventDefault();
          if (isReady) onSend();
        }}
        onSubmit={(event) => {
          event.preventDefault();
          if (isReady) onSend();
        }}
      >
        <MarkdownComposer
          key={key}
          ref={composer}
          label={label}
          placeholder={placeholder}
          rows={4}
          autoFocus={autoFocus}
          value={text}
          onChange={onText}
          disabled={isSending}
          activeTab={mode}
          onTabChange={setMode}
          priorityPubkeys={priorityPubkeys}
          onUploadedTags={(tags) => update("uploadedTagGroups", (groups) => [...groups, tags])}
          onUploadingChange={setUploading}
        />
        <DraftSaveWarning saved={saved} />
        <div className="flex flex-wrap items-center gap-2">
          {(isFocused || !isBlank) && (
            <Button
              variant="ghost"
              size="icon"
              aria-label="Attach image or video (Blossom)"
              title="Attach image or video (Blossom)"
              disabled={isBusy}
              // The field keeps the focus: without it this button would be gone before it is clicked.
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => composer.current?.triggerAttach()}
            >
              <Paperclip aria-hidden />
            </Button>
          )}
          <ComposerModeTabs value={text} activeTab={mode} onTabChange={setMode} />
          <div className="ml-auto flex flex-wrap items-center justify-end gap-2">
            {buttons({ isReady, isBusy })}
          </div>
        </div>
      </form>
    </div>
  );
}
