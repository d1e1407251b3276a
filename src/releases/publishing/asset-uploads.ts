import { BehaviorSubject } from "rxjs";
import { messageOf } from "@/lib/error-message";
import { InOrder } from "@/lib/in-order";
import type { BlossomUploadOptions } from "@/nostr/blossom/upload";
import {
  type AssetUploadState,
  newReleaseAssetDraft,
  type ReleaseAssetDetails,
  type ReleaseAssetDraft,
  releaseFileKey,
  type UploadedFile,
} from "./asset-draft";

export type UploadFile = (file: File, options: BlossomUploadOptions) => Promise<UploadedFile>;

/** The missing file that another one of its name stands for: it may have been built anew. None if two are called so. */
function missingNamesake(drafts: readonly ReleaseAssetDraft[], name: string): ReleaseAssetDraft | undefined {
  const namesakes = drafts.filter(({ file, upload }) => upload.status === "missing" && file.name === name);
  return namesakes.length === 1 ? namesakes[0] : undefined;
}

/** Browsers no longer read a file that was built anew since it was chosen. */
async function isReadable(file: File): Promise<boolean> {
  try {
    await file.slice(0, 1).arrayBuffer();
    return true;
  } catch {
    return false;
  }
}

/** The files of a release in the making. They are uploaded from when they are chosen, one after another. */
export class AssetUploads {
  readonly drafts$: BehaviorSubject<readonly ReleaseAssetDraft[]>;
  readonly #files = new Map<string, File>();
  readonly #line = new InOrder();
  readonly #running = new Map<string, AbortController>();

  constructor(
    private readonly uploadFile: UploadFile,
    begun: readonly ReleaseAssetDraft[] = [],
  ) {
    this.drafts$ = new BehaviorSubject(begun);
  }

  /** Gives the drafts of the files that weren't chosen before. Missing ones go on where they were. */
  add(files: Iterable<File>): ReleaseAssetDraft[] {
    const added: ReleaseAssetDraft[] = [];
    for (const file of files) {
      const drafts = this.drafts$.value;
      const same = drafts.find((draft) => releaseFileKey(draft.file) === releaseFileKey(file));
      if (same && same.upload.status !== "missing") continue;
      const missing = same ?? missingNamesake(drafts, file.name);
      const fresh = newReleaseAssetDraft(file);
      const draft = missing ? { ...missing, file: fresh.file, upload: fresh.upload } : fresh;
      this.drafts$.next(missing ? drafts.map((old) => (old === missing ? draft : old)) : [...drafts, draft]);
      this.#files.set(draft.id, file);
      this.#enqueue(draft);
      added.push(draft);
    }
    return added;
  }

  change(id: string, changes: Partial<ReleaseAssetDetails>): void {
    this.#update(id, changes);
  }

  /** Tries a failed upload again, after those that wait already. */
  retry(id: string): void {
    const draft = this.#find(id);
    if (draft?.upload.status !== "error") return;
    this.#setState(id, { status: "queued" });
    this.#enqueue(draft);
  }

  cancel(id: string): void {
    this.#running.get(id)?.abort();
  }

  remove(id: string): void {
    this.drafts$.next(this.drafts$.value.filter((draft) => draft.id !== id));
    this.#files.delete(id);
    this.cancel(id);
  }

  /** Media servers may lose what they took; nobody could download it. Fails if they have lost something. */
  async refuseLost(isLost: (url: string) => Promise<boolean>): Promise<void> {
    const lost = await Promise.all(
      this.drafts$.value.map(async ({ id, upload }) => {
        if (upload.status !== "uploaded" || !(await isLost(upload.uploaded.url))) return false;
        const error = "The media server has lost this file";
        this.#setState(id, this.#files.has(id) ? { status: "error", error } : { status: "missing" });
        return true;
      }),
    );
    if (lost.includes(true)) throw new Error("A media server has lost files of this release.");
  }

  /** Nothing more is sent. */
  stop(): void {
    for (const { id, upload } of this.drafts$.value) {
      if (upload.status !== "uploaded") this.#setState(id, { status: "missing" });
      this.cancel(id);
    }
  }

  #enqueue({ id, mimeType }: ReleaseAssetDraft): void {
    const file = this.#files.get(id);
    if (!file) return;
    // Media servers keep the type a file is sent with. The file itself is not copied for this.
    const sent =
      file.type === mimeType
        ? file
        : new File([file], file.name, { type: mimeType, lastModified: file.lastModified });
    void this.#line.run("uploads", () => this.#upload(id, sent));
  }

  async #upload(id: string, file: File): Promise<void> {
    if (this.#find(id)?.upload.status !== "queued") return;
    const controller = new AbortController();
    const { signal } = controller;
    this.#running.set(id, controller);
    let [percent, stalled] = [0, false];
    const tell = () => this.#setState(id, { status: "uploading", percent, stalled });
    tell();
    try {
      const uploaded = await this.uploadFile(file, {
        signal,
        preserveOriginal: true,
        onProgress(sent) {
          if (Math.floor(sent) === percent) return;
          percent = Math.floor(sent);
          tell();
        },
        onStalled(isStalled) {
          stalled = isStalled;
          tell();
        },
      });
      this.#setState(id, { status: "uploaded", uploaded });
    } catch (failure) {
      const error = signal.aborted ? "Upload cancelled" : messageOf(failure, "Upload failed");
      const canRetry = await isReadable(file);
      this.#setState(id, canRetry ? { status: "error", error } : { status: "missing" });
    } finally {
      this.#running.delete(id);
    }
  }

  #find(id: string): ReleaseAssetDraft | undefined {
    return this.drafts$.value.find((draft) => draft.id === id);
  }

  #setState(id: string, upload: AssetUploadState): void {
    this.#update(id, { upload });
  }

  #update(id: string, changes: Partial<ReleaseAssetDraft>): void {
    if (!this.#find(id)) return;
    this.drafts$.next(
      this.drafts$.value.map((draft) => (draft.id === id ? { ...draft, ...changes } : draft)),
    );
  }
}
