import { useState } from "react";
import type { SoftwareApplication, SoftwareRelease } from "@/events/software/software-records";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import type { KnownGitTags } from "../release-versions";
import { isBlankRelease } from "./release-draft";
import { type ChosenVersion, chosenBuild, releasedVersions, versionChoices } from "./release-form";
import { useAssetUploads } from "./use-asset-uploads";
import { openKeptRelease, useKeptRelease } from "./use-kept-release";

/** What there is to release, and what was released before. */
export interface ReleasableSoftware {
  /** Where the device keeps a release of this repository that this account hasn't finished. */
  keptAs: string;
  /** Those of the repository. */
  applications: readonly SoftwareApplication[];
  /** All that the signed-in person publishes, and whether that list is complete. */
  accountApplications: readonly SoftwareApplication[];
  accountApplicationsSettled: boolean;
  existingReleases: readonly SoftwareRelease[];
  /** The newest first. */
  gitTags: KnownGitTags;
}

/** The release that is being written, which the device keeps until it is published. */
export function useReleaseEditing(software: ReleasableSoftware, lastSelected: string) {
  const pubkey = useActivePubkey();
  const [kept] = useState(() => openKeptRelease(software.keptAs));
  const { begun } = kept;
  const [selected, select] = useState(begun.application || lastSelected);
  // One that was just created or linked may not have reached the repository's list yet.
  const added = software.accountApplications.filter(
    ({ coordinate }) =>
      coordinate === selected && !software.applications.some((listed) => listed.coordinate === coordinate),
  );
  const applications = [...software.applications, ...added];
  const own = applications.filter((application) => application.pubkey === pubkey);
  const application = own.find(({ coordinate }) => coordinate === selected) ?? own[0];
  // It stays the one that is shown, whatever else is found meanwhile.
  if (selected === "" && application) select(application.coordinate);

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
  const choices = versionChoices(typeof software.gitTags === "string" ? [] : software.gitTags);
  return {
    applications,
    application,
    /** The one that was chosen earlier may still be found: nothing is released as another until then. */
    isChoiceKnown: application?.coordinate === selected || software.accountApplicationsSettled,
    select,
    chosen,
    choose: (next: ChosenVersion) => {
      if (next.from === "tag") for (const { id } of drafts) uploads.change(id, { commit: "" });
      setChosen(next);
    },
    choices,
    build: chosenBuild(chosen, choices),
    existingVersions: releasedVersions(software.existingReleases, application),
    channel,
    setChannel,
    notes,
    setNotes,
    uploads,
    drafts,
    isBlank: isBlankRelease(written),
    wasBegunEarlier: !isBlankRelease(begun),
    isKept,
    forget: kept.forget,
  };
}
