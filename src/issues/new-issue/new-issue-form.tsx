/*
 * Lets somebody write an issue and sends it. What is typed goes into the draft of draftScope; this
 * component itself holds only the tab, the upload flag and the anonymous choice. The submit event
 * and Ctrl or Cmd+Enter both lead to send, which checks the text and picks a runner. From there
 * run publishes through sendOnce, clears the draft and closes the form, in that order, so a failed
 * attempt does not cost the text.
 */
import { Paperclip } from "lucide-react";
import { useId, useRef, useState } from "react";
import { createIssueAction } from "@/conversation/actions/item-actions";
import { type ComposerMode, ComposerModeTabs } from "@/conversation/composer/composer-mode-tabs";
import { MarkdownComposer, type MarkdownComposerHandle } from "@/conversation/composer/markdown-composer";
import { textToSend } from "@/conversation/composer/text-to-send";
import { useSending } from "@/conversation/composer/use-sending";
import { DraftSaveWarning } from "@/conversation/drafts/draft-save-warning";
import { clearDraft } from "@/conversation/drafts/draft-store";
import { useDraft } from "@/conversation/drafts/use-draft";
import type { RepoCoordinate } from "@/events/coordinates";
import {
  imetaTagsForContent,
  linkReferences,
  referenceTagsFromContent,
} from "@/events/discussion/content-tags";
import { type ActionRunner, actionRunner } from "@/identity/accounts/action-runner";
import { createAnonymousActionHub } from "@/identity/accounts/anonymous-action-runner";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { containsSecretKey, SECRET_KEY_WARNING } from "@/lib/identifier-patterns";
import { Button } from "@/ui/controls/button";
import { Checkbox } from "@/ui/controls/checkbox";
import { Input } from "@/ui/controls/input";
import { Label } from "@/ui/controls/label";
import { toast } from "@/ui/feedback/toast-store";
import { useAction } from "@/ui/feedback/use-action";
import { IssueLabelsField, type IssueLabelsHandle } from "./issue-labels-field";
import { useHashtags } from "./use-hashtags";

interface NewIssueFormProps {
  repoCoords: readonly RepoCoordinate[];
  draftScope: string;
  priorityPubkeys: readonly string[];
  /** Shows or closes the form of whoever writes under this key. By the time that a text is sent, that may be somebody else. */
  setOpen: (writerKey: string, isOpen: boolean) => void;
}

export function NewIssueForm({ repoCoords, draftScope, priorityPubkeys, setOpen }: NewIssueFormProps) {
  const { isSending, sendOnce, signInToSend } = useSending(draftScope);
  const id = useId();
  const pubkey = useActivePubkey();
  // The key belongs to whoever writes now, and changes when they sign in. The composer below takes
  // it as its React key and so is mounted anew for another writer's draft.
  const { key, draft, update, clear, discard, hasDraft, saved } = useDraft(draftScope);
  const composer = useRef<MarkdownComposerHandle>(null);
  const labelsField = useRef<IssueLabelsHandle>(null);
  const [mode, setMode] = useState<ComposerMode>("write");
  const [isUploading, setUploading] = useState(false);
  // Counts only while nobody is signed in: send looks at pubkey first, and the checkbox is not
  // drawn for a signed-in writer.
  const [isAnonymous, setAnonymous] = useState(false);
  // Up to 5,000 characters the list follows each change. From 5,001 on it keeps its last value
  // until a worker has read the text, which starts 500 ms after the last change.
  const hashtags = useHashtags(draft.body);
  const isBusy = isUploading || isSending;
  const hasSecret = containsSecretKey(draft.body) || containsSecretKey(draft.subject);

  // More than a question, since it calls addTyped on the label field. Only an explicit false holds
  // the issue back; with no field mounted the result is undefined and sending goes on.
  const lacksLabel = () => labelsField.current?.addTyped() === false;
  const { run } = useAction(async (runner: ActionRunner) => {
    if (lacksLabel()) return;
    // Works with sent and sentKey, not with draft and key: those belong to the render that made
    // this closure and may be another writer's by the time a sign-in is through.
    await sendOnce(async (sent, sentKey) => {
      const subject = textToSend(sent.subject);
      // A body of nothing but blanks becomes an empty string and skips linkReferences. The tags
      // below are taken from this finished body, so they fit the text that is published.
      const body = sent.body.trim() && linkReferences(textToSend(sent.body));
      await runner.run(createIssueAction, repoCoords, subject, body, {
        labels: sent.labels.map(textToSend),
        contentTags: referenceTagsFromContent(body),
        extraTags: imetaTagsForContent(sent.uploadedTagGroups, body),
      });
      // Reached only once the runner has resolved. If it rejects, the draft is not cleared and the
      // form stays open.
      clearDraft(sent);
      toast({ title: "Issue created", description: subject });
      setOpen(sentKey, false);
    });
  });
  const submit = (runner: ActionRunner) => void run("Failed to create issue", runner);
  const send = () => {
    // Repeats what disables the submit button, because Ctrl+Enter calls send directly and passes
    // by both the button and the title's required attribute. A title of three blanks would satisfy
    // required, yet it trims to nothing and stops here.
    if (isBusy || hasSecret || draft.subject.trim() === "") return;
    // An account comes first, then the anonymous choice, then signing in. On that last way the
    // labels are checked beforehand, so that nobody is asked to sign in for an issue that would be
    // held back anyway.
    if (pubkey !== undefined) submit(actionRunner);
    else if (isAnonymous) submit(createAnonymousActionHub());
    else if (!lacksLabel()) signInToSend(() => submit(actionRunner));
  };
  return (
    <form
      className="space-y-4"
      onSubmit={(event) => {
        event.preventDefault();
        send();
      }}
      onKeyDown={(event) => {
        if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey)) return;
        // Ctrl+Enter in the title may also make the browser submit the form, which would call send
        // a second time.
        event.preventDefault();
        send();
      }}
    >
      <DraftSaveWarning saved={saved} />
      <div className="space-y-1.5">
        <Label htmlFor={`${id}-title`}>
          Title <span className="text-danger">*</span>
        </Label>
        <Input
          id={`${id}-title`}
          autoFocus
          autoComplete="off"
          required
          maxLength={200}
          placeholder="Short, descriptive title for the issue"
          disabled={isSending}
          value={draft.subject}
          onChange={(event) => update("subject", event.target.value)}
        />
        {containsSecretKey(draft.subject) && (
          <p role="alert" className="text-sm text-danger">
            {SECRET_KEY_WARNING}
          </p>
        )}
      </div>
      <div className="space-y-1.5">
        <p className="text-sm font-medium">Description</p>
        <MarkdownComposer
          key={key}
          ref={composer}
          label="Description"
          placeholder="Describe the issue in detail. Markdown is supported."
          rows={8}
          maxHeight="40vh"
          disabled={isSending}
          value={draft.body}
          onChange={(body) => update("body", body)}
          activeTab={mode}
          onTabChange={setMode}
          priorityPubkeys={priorityPubkeys}
          onUploadedTags={(tags) => update("uploadedTagGroups", (groups) => [...groups, tags])}
          onUploadingChange={setUploading}
        />
        <div className="flex flex-wrap items-center gap-2">
          <Button
            variant="ghost"
            size="icon"
            aria-label="Attach image or video (Blossom)"
            title="Attach image or video (Blossom)"
            disabled={isBusy}
            onClick={() => composer.current?.triggerAttach()}
          >
            <Paperclip aria-hidden />
          </Button>
          <ComposerModeTabs value={draft.body} activeTab={mode} onTabChange={setMode} />
          <span className="min-w-0 flex-1 basis-44 text-sm text-muted">
            Markdown supported — code blocks, links, lists, etc.
          </span>
        </div>
      </div>
      <IssueLabelsField
        ref={labelsField}
        hashtags={hashtags}
        labels={draft.labels}
        onChange={(labels) => update("labels", labels)}
        disabled={isSending}
      />
      <div className="flex flex-wrap items-center justify-end gap-2">
        {pubkey === undefined && (
          <span className="mr-auto flex items-center gap-2">
            <Checkbox
              id={`${id}-anonymous`}
              checked={isAnonymous}
              disabled={isSending}
              onCheckedChange={(checked) => setAnonymous(checked === true)}
            />
            <Label htmlFor={`${id}-anonymous`}>Anonymous</Label>
          </span>
        )}
        <span className="flex gap-2">
          <Button
            variant="outline"
            disabled={isBusy}
            onClick={() => {
              // The callback for discard opens this form again under the same key. Closing comes
              // last, so the form is shut whether or not there was a draft.
              if (hasDraft) discard(() => setOpen(key, true));
              else clear();
              setOpen(key, false);
            }}
          >
            {hasDraft ? "Discard" : "Cancel"}
          </Button>
          <Button
            type="submit"
            busy={isSending}
            disabled={isUploading || hasSecret || draft.subject.trim() === ""}
          >
            {isSending ? "Signing..." : "Submit issue"}
          </Button>
        </span>
      </div>
    </form>
  );
}
