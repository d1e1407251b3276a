/*
 * Turns the state of the release form into one publish call, and tells whether that call may be
 * offered. The version is looked for on relays while the form is open, and the guard that comes of
 * it wraps the final write. A press checks the uploaded files first, then publishes, and only
 * after that forgets the draft and reports success.
 */
import { useState } from "react";
import type { RepoCoordinate } from "@/events/coordinates";
import { accounts } from "@/identity/accounts/accounts";
import { runnerOf } from "@/identity/accounts/action-runner";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { isBlobLost } from "@/nostr/blossom/blossom-servers";
import { toast } from "@/ui/feedback/toast-store";
import { useSubmission } from "../applications/use-submission";
import type { SoftwarePublicationPreflight } from "./publication-preflight";
import { createReleasePublisher, type ReleaseStep } from "./publish-release";
import { isWrongCommitId, releaseProblem } from "./release-form";
import type { useReleaseEditing } from "./use-release-editing";
import { useReleaseVersionAvailability } from "./use-release-version-availability";

export interface ReleaseDestination {
  /** Those of the confirmed maintainers. */
  repoCoordinates: readonly RepoCoordinate[];
  relayHint: string | undefined;
  publisherPreflight: SoftwarePublicationPreflight | undefined;
}

/** Publishes what was written, once nothing speaks against it. */
export function useReleasePublishing(
  { repoCoordinates, relayHint, publisherPreflight }: ReleaseDestination,
  release: ReturnType<typeof useReleaseEditing>,
  onPublished: () => void,
) {
  const pubkey = useActivePubkey();
  const { application, existingVersions, chosen, choices, channel, notes, uploads, drafts } = release;
  const { version, commit } = release.build;
  // Created once by the initialiser, so a second attempt after a failure meets the same publisher.
  const [publish] = useState(createReleasePublisher);
  const [step, setStep] = useState<ReleaseStep>();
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
  const publishRelease = () =>
    submission.submit(async () => {
      // Taken before anything is awaited, so switching accounts during the checks below doesn't
      // change the runner.
      const runner = runnerOf(accounts.active);
      if (!application) return;
      if (!publisherPreflight) throw new Error("Software publication checks are not ready yet.");
      // Stands before `publish`, so a rejection here ends the attempt with nothing published.
      await uploads.refuseLost(isBlobLost);
      // A draft that isn't uploaded gives an empty array, which flatMap leaves out; `mayPublish`
      // is true only when there is no such draft.
      const files = drafts.flatMap(({ upload, file, id, ...details }) =>
        upload.status === "uploaded" ? { ...details, ...upload.uploaded } : [],
      );
      // The guards are nested: executeApplication gets a function that calls `publishIfNew`, which
      // in turn gets the write itself.
      await publish(
        { application, version, channel, commit, notes, files, repoCoordinates, relayHint },
        runner,
        (write) =>
          publisherPreflight.executeApplication(application.appId, application.event.id, () =>
            publishIfNew(write),
          ),
        setStep,
      );
      // Reached only when `publish` has resolved; after a failure the draft stays on the device.
      release.forget();
      toast({
        title: "Release published",
        description: `${application.name} ${version} is now available.`,
      });
      onPublished();
    });
  // `every` is true for an empty list, so having no files doesn't make this false.
  const mayPublish =
    application !== undefined &&
    release.isChoiceKnown &&
    candidateReady &&
    !existingVersions.includes(version) &&
    !isWrongCommitId(commit) &&
    drafts.every((draft) => draft.upload.status === "uploaded" && !isWrongCommitId(draft.commit));
  return { submission, step, mayPublish, publishRelease };
}
