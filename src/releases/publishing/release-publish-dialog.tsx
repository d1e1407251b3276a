import { LoaderCircle } from "lucide-react";
import { type FormEvent, useState } from "react";
import { DraftSaveWarning } from "@/conversation/drafts/draft-save-warning";
import type { RepoCoordinate } from "@/events/coordinates";
import type { SoftwareApplication, SoftwareRelease } from "@/events/software/software-records";
import { accounts } from "@/identity/accounts/accounts";
import { runnerOf } from "@/identity/accounts/action-runner";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { containsSecretKey, SECRET_KEY_WARNING } from "@/lib/identifier-patterns";
import { isBlobLost } from "@/nostr/blossom/blossom-servers";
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
import { toast } from "@/ui/feedback/toast-store";
import { ApplicationEditorDialog } from "../applications/application-editor-dialog";
import { LinkApplicationDialog } from "../applications/link-application-dialog";
import { SubmissionFailure } from "../applications/submission-failure";
import { useSubmission } from "../applications/use-submission";
import { useUnsavedWork } from "../applications/use-unsaved-work";
import type { KnownGitTags } from "../release-versions";
import { ApplicationField, NoOwnApplication } from "./application-choice";
import { RELEASE_CHANNELS } from "./asset-choices";
import { ChoiceOrOwnField } from "./choice-or-own-field";
import type { SoftwarePublicationPreflight } from "./publication-preflight";
import { createReleasePublisher, type ReleaseStep, releaseStepLabel } from "./publish-release";
import { isBlankRelease } from "./release-draft";
import { ReleaseFiles } from "./release-files";
import {
  chosenBuild,
  isWrongCommitId,
  releasedVersions,
  releaseProblem,
  versionChoices,
} from "./release-form";
import { useAssetUploads } from "./use-asset-uploads";
import { openKeptRelease, useKeptRelease } from "./use-kept-release";
import { useReleaseVersionAvailability } from "./use-release-version-availability";
import { VersionFields } from "./version-fields";

interface ReleasePublishDialogProps {
  /** Where the device keeps a release of this repository that this account hasn't finished. */
  keptAs: string;
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** Those of the repository. */
  applications: readonly SoftwareApplication[];
  /** All that the signed-in person publishes, and whether that list is complete. */
  accountApplications: readonly SoftwareApplication[];
  accountApplicationsSettled: boolean;
  existingReleases: readonly SoftwareRelease[];
  /** The newest first. */
  gitTags: KnownGitTags;
  /** Those of the confirmed maintainers. */
  repoCoordinates: readonly RepoCoordinate[];
  relayHint: string | undefined;
  publisherPreflight: SoftwarePublicationPreflight | undefined;
}

/** Publishes a new version of software, with its files. */
export function ReleasePublishDialog(props: ReleasePublishDialogProps) {
  /** The coordinate of an application. The next release is of the same one, as long as nothing else is chosen. */
  const [lastSelected, setLastSelected] = useState("");
  const [attempt, setAttempt] = useState(0);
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
  lastSelected: string;
  onSelect: (coordinate: string) => void;
  onStartOver: () => void;
}

function OpenPublisher(props: OpenPublisherProps) {
  const { onOpenChange, repoCoordinates, relayHint, publisherPreflight } = props;
  const pubkey = useActivePubkey();
  const [kept] = useState(() => openKeptRelease(props.keptAs));
  const { begun } = kept;
  const [selected, setSelected] = useState(begun.application || props.lastSelected);
  const select = (coordinate: string) => {
    setSelected(coordinate);
    props.onSelect(coordinate);
  };
  // One that was just created or linked may not have reached the repository's list yet.
  const added = props.accountApplications.filter(
    ({ coordinate }) =>
      coordinate === selected && !props.applications.some((listed) => listed.coordinate === coordinate),
  );
  const applications = [...props.applications, ...added];
  const own = applications.filter((application) => application.pubkey === pubkey);
  const application = own.find(({ coordinate }) => coordinate === selected) ?? own[0];
  // It stays the one that is shown, whatever else is found meanwhile.
  if (selected === "" && application) setSelected(application.coordinate);
  /** The one that was chosen earlier may still be found: nothing is released as another until then. */
  const isChoiceKnown = application?.coordinate === selected || props.accountApplicationsSettled;

  const [chosen, setChosen] = useState(begun.chosen);
  const [channel, setChannel] = useState(begun.channel);
  const [notes, setNotes] = useState(begun.notes);
  const { uploads, drafts } = useAssetUploads(begun.files);
  const written = {
    application: selected || (application?.coordinate ?? ""),
    chosen,
    channel,
    notes,
    files: drafts,
  };
  const isKept = useKeptRelease(kept, written);
  const [publish] = useState(createReleasePublisher);
  const [step, setStep] = useState<ReleaseStep>();
  const [nested, setNested] = useState<"editor" | "link">();

  const { gitTags } = props;
  const choices = versionChoices(typeof gitTags === "string" ? [] : gitTags);
  const build = chosenBuild(chosen, choices);
  const { version, commit } = build;
  const existingVersions = releasedVersions(props.existingReleases, application);
  const { candidateReady, publishIfNew } = useReleaseVersionAvailability(
    publisherPreflight,
    application?.appId,
    version,
  );

  const submission = useSubmission("Failed to publish release", () =>
    releaseProblem({
      pubkey,
      application,
      existingVersions,
      tagOfTypedVersion:
        chosen?.from === "text" ? choices.find((choice) => choice.version === version) : undefined,
      version,
      commit,
      channel,
      notes,
      drafts,
    }),
  );
  const { busy, submit } = submission;
  const publishRelease = () =>
    submit(async () => {
      const runner = runnerOf(accounts.active);
      if (!application) return;
      if (!publisherPreflight) throw new Error("Software publication checks are not ready yet.");
      await uploads.refuseLost(isBlobLost);
      const files = drafts.flatMap(({ upload, file, id, ...details }) =>
        upload.status === "uploaded" ? { ...details, ...upload.uploaded } : [],
      );
      await publish(
        { application, version, channel, commit, notes, files, repoCoordinates, relayHint },
        runner,
        (write) =>
          publisherPreflight.executeApplication(application.appId, application.event.id, () =>
            publishIfNew(write),
          ),
        setStep,
      );
      kept.forget();
      toast({
        title: "Release published",
        description: `${application.name} ${version} is now available.`,
      });
      onOpenChange(false);
    });

  const unsavedWork = useUnsavedWork(!isBlankRelease(written));
  const mayPublish =
    application !== undefined &&
    isChoiceKnown &&
    candidateReady &&
    !existingVersions.includes(version) &&
    !isWrongCommitId(commit) &&
    drafts.every((draft) => draft.upload.status === "uploaded" && !isWrongCommitId(draft.commit));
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
            event.preventDefault();
            if (mayPublish && !busy) void publishRelease();
          }}
        >
          {!isBlankRelease(begun) && (
            <BegunEarlier
              onStartOver={() => {
                kept.forget();
                props.onStartOver();
              }}
              disabled={busy}
            />
          )}
          <DraftSaveWarning saved={isKept} />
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
                  onChoose={(next) => {
                    if (next.from === "tag") for (const { id } of drafts) uploads.change(id, { commit: "" });
                    setChosen(next);
                  }}
                  build={build}
                  choices={choices}
                  gitTags={gitTags}
                  existingVersions={existingVersions}
                  disabled={busy}
                />
                <ChoiceOrOwnField
                  label="Channel"
                  choices={RELEASE_CHANNELS}
                  ownLabel="Custom channel"
                  placeholder="Enter a channel"
                  value={channel}
                  onChange={setChannel}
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
                    onChange={(event) => setNotes(event.target.value)}
                  />
                )}
              </Field>
              <ReleaseFiles
                uploads={uploads}
                drafts={drafts}
                disabled={busy}
                showCommitInput={chosen?.from === "text"}
                commitDisabled={version === ""}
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
