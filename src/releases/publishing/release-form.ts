import type { SoftwareApplication, SoftwareRelease } from "@/events/software/software-records";
import { COMMIT_ID_PATTERN } from "@/git/objects/commit-ids";
import { holdsSecretKey, isHex64, SECRET_KEY_WARNING } from "@/lib/identifier-patterns";
import { normaliseVersion, type ReleaseGitTag } from "../release-versions";
import { ANDROID_PACKAGE_TYPE } from "./asset-choices";
import type { ReleaseAssetDetails, ReleaseAssetDraft } from "./asset-draft";

/** A version that the repository has a git tag for. */
export interface VersionChoice extends ReleaseGitTag {
  readonly version: string;
}

/** One choice for each version; of several tags the one named exactly like it, or else the first. */
export function versionChoices(tags: readonly ReleaseGitTag[]): VersionChoice[] {
  const choices = new Map<string, VersionChoice>();
  for (const tag of tags) {
    const version = normaliseVersion(tag.name);
    if (!choices.has(version) || tag.name === version) choices.set(version, { ...tag, version });
  }
  return [...choices.values()];
}

/** The versions of an application that exist already. */
export function releasedVersions(
  releases: readonly SoftwareRelease[],
  application: SoftwareApplication | undefined,
): string[] {
  return releases
    .filter(
      (release) =>
        release.pubkey === application?.pubkey && release.applicationCoordinate === application.coordinate,
    )
    .map(({ version }) => normaliseVersion(version));
}

/** What a release is of: a tag of the repository, or whatever people type. */
export type ChosenVersion =
  | { readonly from: "tag"; readonly tag: VersionChoice }
  | { readonly from: "text"; readonly text: string; readonly commit: string };

export interface ReleaseBuild {
  readonly version: string;
  /** Empty when it isn't known. */
  readonly commit: string;
}

/** The tag may be moved while the release is written. */
export function chosenBuild(
  chosen: ChosenVersion | undefined,
  choices: readonly VersionChoice[],
): ReleaseBuild {
  if (!chosen) return { version: "", commit: "" };
  if (chosen.from === "text") return { version: normaliseVersion(chosen.text), commit: chosen.commit.trim() };
  const { version, commitId } = choices.find(({ name }) => name === chosen.tag.name) ?? chosen.tag;
  return { version, commit: commitId };
}

export function isWrongCommitId(text: string): boolean {
  return text.trim() !== "" && !COMMIT_ID_PATTERN.test(text.trim());
}

export interface ReleaseForm extends ReleaseBuild {
  /** Who is signed in. */
  readonly pubkey: string | undefined;
  readonly application: SoftwareApplication | undefined;
  readonly existingVersions: readonly string[];
  /** The tag that stands for a version that was typed all the same. */
  readonly tagOfTypedVersion: VersionChoice | undefined;
  readonly channel: string;
  readonly notes: string;
  readonly drafts: readonly ReleaseAssetDraft[];
}

/** Why the release can't be published like this, if there is a reason. */
export function releaseProblem(form: ReleaseForm): string | undefined {
  const { pubkey, application, version, drafts } = form;
  if (pubkey === undefined) return "Log in to publish a release.";
  if (application?.pubkey !== pubkey) return "Select an application you publish.";
  if (version === "") return "Enter a release version.";
  if (form.existingVersions.includes(version)) return `${application.name} already has a ${version} release.`;
  if (form.tagOfTypedVersion) return `Use the ${form.tagOfTypedVersion.name} Git tag for this version.`;
  if (form.channel.trim() === "") return "Enter a release channel.";
  if (isWrongCommitId(form.commit)) return "The build commit must be a full 40-character Git commit ID.";
  if (holdsSecretKey([version, form.channel, form.notes, drafts])) return SECRET_KEY_WARNING;
  if (drafts.length === 0) return "Add at least one release file.";
  if (drafts.some(({ upload }) => upload.status === "missing"))
    return "Add the files again that no media server has.";
  if (drafts.some(({ upload }) => upload.status !== "uploaded"))
    return "Wait for every release file to finish uploading to Blossom.";
  for (const draft of drafts) {
    const { commit, mimeType, versionCode, apkCertificateHashes } = assetProblems(draft);
    const name = draft.file.name;
    if (commit) return `${name} has an invalid build commit ID.`;
    if (mimeType) return `${name} needs a MIME type.`;
    if (versionCode || apkCertificateHashes)
      return `${name} needs an Android version code and APK certificate hash.`;
  }
  return undefined;
}

/** Tools print the hash of a certificate in capitals and with colons; devices compare plain ones. */
export function plainCertificateHash(text: string): string {
  const plain = text.replace(/[:\s]/g, "").toLowerCase();
  return isHex64(plain) ? plain : text;
}

function certificateProblem(hashes: readonly string[]): string | undefined {
  if (hashes.length === 0) return "Add a hash.";
  return hashes.every(isHex64) ? undefined : "A SHA-256 hash has 64 digits: 0 to 9 and a to f.";
}

/** What is wrong with a file's details, by the field where it can be mended. */
export function assetProblems(
  draft: ReleaseAssetDetails,
): Partial<Record<keyof ReleaseAssetDetails, string>> {
  const mimeType = draft.mimeType.trim();
  const isPackage = mimeType === ANDROID_PACKAGE_TYPE;
  const apkCertificateHashes = isPackage ? certificateProblem(draft.apkCertificateHashes) : undefined;
  return {
    ...(isWrongCommitId(draft.commit) && { commit: "Enter a full 40-character Git commit ID." }),
    ...(mimeType === "" && { mimeType: "Enter a MIME type." }),
    ...(isPackage && draft.versionCode.trim() === "" && { versionCode: "Enter the version code." }),
    ...(apkCertificateHashes && { apkCertificateHashes }),
  };
}
