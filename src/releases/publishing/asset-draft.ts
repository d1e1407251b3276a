import { ANDROID_PACKAGE_TYPE } from "./asset-choices";

/** What a media server has stored. */
export interface UploadedFile {
  readonly url: string;
  readonly sha256: string;
  readonly size: number;
}

/** How a file is getting on. One at a time is uploaded; the others wait in line. */
export type AssetUploadState =
  | { readonly status: "queued" }
  | { readonly status: "uploading"; readonly percent: number; readonly stalled: boolean }
  | { readonly status: "uploaded"; readonly uploaded: UploadedFile }
  | { readonly status: "error"; readonly error: string }
  /**
   * The page was closed before it was uploaded, it was replaced on its disk, or a media server has lost it since: only its
   * owner can get at it again.
   */
  | { readonly status: "missing" };

/** What tells files from each other without reading them. */
type FileLabel = Pick<File, "name" | "size" | "lastModified">;

/** What people say of a file that a release is to have. */
export interface ReleaseAssetDetails {
  /** What it is saved as. */
  readonly filename: string;
  /** Empty while one of one's own is being typed. */
  readonly mimeType: string;
  readonly platforms: readonly string[];
  readonly variant: string;
  /** What this file was built from; empty when that is what the whole release was built from. */
  readonly commit: string;
  readonly minPlatformVersion: string;
  readonly targetPlatformVersion: string;
  readonly minAllowedVersion: string;
  readonly supportedNips: readonly string[];
  readonly versionCode: string;
  readonly minAllowedVersionCode: string;
  readonly apkCertificateHashes: readonly string[];
  readonly originalWebUrl: string;
}

/** A file chosen for a release that isn't published yet. */
export interface ReleaseAssetDraft extends ReleaseAssetDetails {
  readonly id: string;
  readonly file: FileLabel;
  readonly upload: AssetUploadState;
}

let draftCount = 0;

export function newReleaseAssetDraft(file: FileLabel & { type?: string }): ReleaseAssetDraft {
  const { name, size, lastModified } = file;
  return {
    id: `release-asset-${++draftCount}`,
    file: { name, size, lastModified },
    filename: name,
    mimeType: inferAssetMimeType(file),
    platforms: [],
    variant: "",
    commit: "",
    minPlatformVersion: "",
    targetPlatformVersion: "",
    minAllowedVersion: "",
    supportedNips: [],
    versionCode: "",
    minAllowedVersionCode: "",
    apkCertificateHashes: [],
    originalWebUrl: "",
    upload: { status: "queued" },
  };
}

/** Tells whether the same file is chosen twice, as far as that shows without reading it. */
export function releaseFileKey({ name, size, lastModified }: FileLabel): string {
  return `${name}:${size}:${lastModified}`;
}

const MIME_TYPE_BY_ENDING: ReadonlyMap<string, string> = new Map([
  [".apk", ANDROID_PACKAGE_TYPE],
  [".ipa", "application/vnd.apple.ipa"],
  [".dmg", "application/x-apple-diskimage"],
  [".pkg", "application/vnd.apple.installer+xml"],
  [".msi", "application/x-msi"],
  [".appimage", "application/vnd.appimage"],
  [".flatpak", "application/vnd.flatpak"],
  [".exe", "application/vnd.microsoft.portable-executable"],
  [".deb", "application/vnd.debian.binary-package"],
  [".rpm", "application/x-rpm"],
  [".zip", "application/zip"],
  [".gz", "application/gzip"],
  [".tgz", "application/gzip"],
  [".tar", "application/x-tar"],
  [".asc", "application/pgp-signature"],
  [".sig", "application/pgp-signature"],
  [".wasm", "application/wasm"],
  [".json", "application/json"],
  [".txt", "text/plain"],
]);

/** Browsers know the types of few of the files that software comes in. */
export function inferAssetMimeType({ type, name }: { type?: string; name: string }): string {
  const ending = /\.[^.]*$/.exec(name.toLowerCase())?.[0] ?? "";
  return type || (MIME_TYPE_BY_ENDING.get(ending) ?? "application/octet-stream");
}
