/*
 * Lets people write a release and publish it, in a form that is mounted only while the dialog is
 * open. The form joins two hooks: useReleaseEditing holds the fields and files, and
 * useReleasePublishing gets that state and tells whether it may be published and which step is
 * running. Submitting and retrying both call the same publishRelease. While it is busy the
 * release's fields are disabled and people can't close the dialog. An application that is added or
 * linked in a nested dialog is selected at once.
 */
import { LoaderCircle } from "lucide-react";
import { type FormEvent, useState } from "react";
import { DraftSaveWarning } from "@/conversation/drafts/draft-save-warning";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { containsSecretKey, SECRET_KEY_WARNING } from "@/lib/identifier-patterns";
import { Button } from "@/ui/controls/button";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "@/ui/controls/dialog";
import { Field } from "@/ui/controls/field";
import { ProgressBar } from "@/ui/controls/progress-bar";
import { Textarea } from "@/ui/controls/textarea";
import { useUnsavedWork } from "@/ui/use-unsaved-work";
import { ApplicationEditorDialog } from "../applications/application-editor-dialog";
import { LinkApplicationDialog } from "../applications/link-application-dialog";
import { SubmissionFailure } from "../applications/submission-failure";
import { ApplicationField, NoOwnApplication } from "./application-choice";
import { RELEASE_CHANNELS } from "./asset-choices";
import { ChoiceOrOwnField } from "./choice-or-own-field";
import { releaseStepLabel } from "./publish-release";
import { ReleaseFiles } from "./release-files";
import { type ReleasableSoftware, useReleaseEditing } from "./use-release-editing";
import { type ReleaseDestination, useReleasePublishing } from "./use-release-publishing";
import { VersionFields } from "./version-fields";

/**
 * The props are handed whole to both hooks, so what either interface requires has to come from the
 * parent.
 */
interface ReleasePublishDialogProps extends ReleasableSoftware, ReleaseDestination {
  open: boolean;
  /**
   * Called only with false here; opening is up to the parent.
   */
  onOpenChange: (open: boolean) => void;
}

/** Publishes a new version of software, with its files. */
export function ReleasePublishDialog(props: ReleasePublishDialogProps) {
  /** The coordinate of an application. The next release is of the same one, as long as nothing else is chosen. */
  const [lastSelected, setLastSelected] = useState("");
  // Serves as the key of OpenPublisher: going from 0 to 1 makes React drop the mounted form with
  // all its state and mount a new one. The last selected application is held out here, so it
  // outlives that.
  const [attempt, setAttempt] = useState(0);
  // Has to come after the state above, since hooks must run in the same order on each render.
  // Closing unmounts the form, but the state here stays for as long as the parent keeps this
  // component mounted.
  if (!props.open) return null;
  return (
    <OpenPublisher
      key={attempt}
      {...props}
      lastSelected={lastSelected}
      onSelect={setLastSelected}
      onStartOver={() => setAttempt(attempt + 1)}
    />
  );
}

interface OpenPublisherProps extends ReleasePublishDialogProps {
  /**
   * Empty as long as nothing was selected since the outer component was mounted.
   */
  lastSelected: string;
  onSelect: (coordinate: string) => void;
  onStartOver: () => void;
}

/**
 * Holds the state of one opening or one attempt. It relies on being mounted anew for each, and has
 * no code of its own to reset the fields.
 */
function OpenPublisher(props: OpenPublisherProps) {
  const { onOpenChange, repoCoordinates, relayHint, publisherPreflight, gitTags } = props;
  const pubkey = useActivePubkey();
  const release = useReleaseEditing(props, props.lastSelected);
  const { applications, application, chosen, notes, uploads, drafts } = release;
  // Gets the same release object that the fields below show and change. The callback goes straight
  // to the parent, past the check that keeps people from closing a busy dialog.
  const { submission, step, mayPublish, publishRelease } = useReleasePublishing(props, release, () =>
    onOpenChange(false),
  );
  const { busy } = submission;
  const unsavedWork = useUnsavedWork(!release.isBlank);
  // One value for both nested dialogs, so that they can't be open together; undefined closes
  // either.
  const [nested, setNested] = useState<"editor" | "link">();
  // Both have to be told: the release for the form that is open now, the parent for the next one.
  // The application field and both nested dialogs go through here, so that the two stay in step.
  const select = (coordinate: string) => {
    release.select(coordinate);
    props.onSelect(coordinate);
  };
  // The dialog is open for as long as this is mounted, so any change it asks for is taken as a
  // wish to close, and ignored while publishing runs.
  return (
    <Dialog open onOpenChange={() => !busy && onOpenChange(false)}>
      <DialogContent className="max-w-3xl" {...unsavedWork}>
        <DialogHeader>
          <DialogTitle>Publish a software release</DialogTitle>
          <DialogDescription>
            Each release belongs to an application—the product this repository builds. This keeps releases
            separate when a repository contains more than one product. Files upload to Blossom as soon as you
            select them.
          </DialogDescription>
        </DialogHeader>
        <form
          // What the fields suggest has to fit on a phone, too.
          className="space-y-5 **:placeholder:font-sans max-md:**:placeholder:text-sm"
          noValidate
          onSubmit={(event: FormEvent) => {
            // Otherwise the browser would send the form itself and load the page anew.
            event.preventDefault();
            // The button is disabled under the same conditions, but the check is repeated for a
            // submit event that comes without it, so that no second publishing starts beside a
            // running one.
            if (mayPublish && !busy) void publishRelease();
          }}
        >
          {release.wasBegunEarlier && (
            <BegunEarlier
              onStartOver={() => {
                // Has to come before starting over: the new form looks for a kept release as it
                // mounts, and would bring back the one that was to be dropped.
                release.forget();
                props.onStartOver();
              }}
              disabled={busy}
            />
          )}
          <DraftSaveWarning saved={release.isKept} />
          {application ? (
            <>
              <div className="grid gap-4 sm:grid-cols-2">
                <ApplicationField
                  applications={applications}
                  selected={application}
                  pubkey={pubkey}
                  onSelect={select}
                  onAdd={() => setNested("editor")}
                  disabled={busy}
                />
                <VersionFields
                  chosen={chosen}
                  onChoose={release.choose}
                  build={release.build}
                  choices={release.choices}
                  gitTags={gitTags}
                  existingVersions={release.existingVersions}
                  disabled={busy}
                />
                <ChoiceOrOwnField
                  label="Channel"
                  choices={RELEASE_CHANNELS}
                  ownLabel="Custom channel"
                  placeholder="Enter a channel"
                  value={release.channel}
                  onChange={release.setChannel}
                  disabled={busy}
                />
              </div>
              <Field
                label="Release notes"
                problem={containsSecretKey(notes) ? SECRET_KEY_WARNING : undefined}
              >
                {(field) => (
                  <Textarea
                    {...field}
                    rows={5}
                    value={notes}
                    disabled={busy}
                    placeholder="What changed? Markdown is supported."
                    onChange={(event) => release.setNotes(event.target.value)}
                  />
                )}
              </Field>
              <ReleaseFiles
                uploads={uploads}
                drafts={drafts}
                disabled={busy}
                showCommitInput={chosen?.from === "text"}
                commitDisabled={release.build.version === ""}
                showsProblems={submission.problem !== undefined}
              />
            </>
          ) : (
            <NoOwnApplication
              settled={props.accountApplicationsSettled}
              onAdd={() => setNested("editor")}
              onLink={() => setNested("link")}
            />
          )}
          {busy && step && (
            <div role="status" className="space-y-2 rounded-md border bg-raised px-3 py-2.5 text-sm">
              <p className="flex items-center gap-2">
                <LoaderCircle aria-hidden className="size-4 animate-spin text-accent" />
                {releaseStepLabel(step)}
              </p>
              <ProgressBar value={100} aria-label={releaseStepLabel(step)} />
            </div>
          )}
          <SubmissionFailure submission={submission} onRetry={publishRelease} busy={busy || !mayPublish} />
          <DialogFooter>
            <Button variant="outline" disabled={busy} onClick={() => onOpenChange(false)}>
              Cancel
            </Button>
            <Button type="submit" busy={busy} disabled={!mayPublish}>
              Publish release
            </Button>
          </DialogFooter>
        </form>
        <ApplicationEditorDialog
          open={nested === "editor"}
          onOpenChange={() => setNested(undefined)}
          existingApplications={applications}
          repoCoordinates={repoCoordinates}
          relayHint={relayHint}
          publisherPreflight={publisherPreflight}
          onPublished={({ coordinate }) => select(coordinate)}
        />
        <LinkApplicationDialog
          open={nested === "link"}
          onOpenChange={() => setNested(undefined)}
          applications={props.accountApplications}
          settled={props.accountApplicationsSettled}
          repoCoordinates={repoCoordinates}
          relayHint={relayHint}
          publisherPreflight={publisherPreflight}
          onLinked={({ coordinate }) => select(coordinate)}
        />
      </DialogContent>
    </Dialog>
  );
}

/**
 * Tells people why the fields are already filled in. It only reports the wish to start over;
 * forgetting the kept release and mounting a new form is left to the caller. The status role lets
 * screen readers announce the text without moving the focus.
 */
function BegunEarlier({ onStartOver, disabled }: { onStartOver: () => void; disabled: boolean }) {
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-2 rounded-md border bg-raised px-3 py-2 text-sm">
      <p role="status" className="min-w-0 flex-1 basis-60">
        Here is the release you began earlier.
      </p>
      <Button variant="outline" size="sm" disabled={disabled} onClick={onStartOver}>
        Start over
      </Button>
    </div>
  );
}
