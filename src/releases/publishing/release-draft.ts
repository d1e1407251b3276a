import { isRecord } from "@/lib/is-record";
import { newReleaseAssetDraft, type ReleaseAssetDraft, type UploadedFile } from "./asset-draft";
import type { ChosenVersion } from "./release-form";

/** A release that is being written. */
export interface ReleaseDraft {
  /** The coordinate of what is released; empty when nothing was chosen. */
  readonly application: string;
  readonly chosen: ChosenVersion | undefined;
  readonly channel: string;
  readonly notes: string;
  readonly files: readonly ReleaseAssetDraft[];
}

/** Choices alone are nothing that anybody would miss. */
export function isBlankRelease({ chosen, notes, files }: ReleaseDraft): boolean {
  const isTyped = chosen?.from === "text" && chosen.text !== "";
  return !isTyped && notes === "" && files.length === 0;
}

/** What is kept of a release on the device. Of its files that is what was said of them, and where they were uploaded. */
export function releaseToKeep({ files, ...texts }: ReleaseDraft): object {
  return {
    ...texts,
    files: files.map(({ id, upload, ...file }) =>
      upload.status === "uploaded" ? { ...file, uploaded: upload.uploaded } : file,
    ),
  };
}

export function parseKeptRelease(text: string | null): ReleaseDraft {
  const { application, chosen, channel, notes, files } = parseRecord(text);
  return {
    application: typeof application === "string" ? application : "",
    chosen: parseVersion(chosen),
    channel: typeof channel === "string" ? channel : "main",
    notes: typeof notes === "string" ? notes : "",
    files: Array.isArray(files) ? files.flatMap(parseFile) : [],
  };
}

function parseRecord(text: string | null): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(text ?? "");
    return isRecord(value) ? value : {};
  } catch {
    return {};
  }
}

function parseVersion(kept: unknown): ChosenVersion | undefined {
  if (isLike(kept, { tag: { name: "", commitId: "", version: "" } })) return { from: "tag", tag: kept.tag };
  if (isLike(kept, { text: "", commit: "" })) return { from: "text", text: kept.text, commit: kept.commit };
  return undefined;
}

const UPLOADED: UploadedFile = { url: "", sha256: "", size: 0 };

function parseFile(kept: unknown): ReleaseAssetDraft[] {
  if (!isLike(kept, { file: { name: "", size: 0, lastModified: 0 } })) return [];
  const { id, upload, ...fresh } = newReleaseAssetDraft(kept.file);
  const { uploaded, ...details }: typeof fresh & { uploaded?: unknown } = { ...fresh, ...kept };
  if (!isLike(details, fresh)) return [];
  const isUploaded = isLike(uploaded, UPLOADED);
  return [{ ...details, id, upload: isUploaded ? { status: "uploaded", uploaded } : { status: "missing" } }];
}

/** Whether the value has all that the example has, each of the same type. Lists are of texts. */
function isLike<T>(value: unknown, example: T): value is T {
  if (Array.isArray(example))
    return Array.isArray(value) && value.every((entry) => typeof entry === "string");
  if (!isRecord(example)) return typeof value === typeof example;
  return isRecord(value) && Object.entries(example).every(([name, part]) => isLike(value[name], part));
}
