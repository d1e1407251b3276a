import { BehaviorSubject } from "rxjs";
import type { SoftwareAsset } from "@/events/software/software-records";
import { downloadFile } from "@/ui/download-file";
import { type FetchedFile, type FileRequest, fetchReleasedFile } from "./fetch-released-file";

interface FileDownload {
  /** In bytes. */
  readonly received: number;
  readonly stop: () => void;
}

/**
 * Files on their way, by the ids of the events that released them. They go on while people fold the list or read something
 * else, and whoever comes back finds them there, and can stop them.
 */
export const fileDownloads$ = new BehaviorSubject<ReadonlyMap<string, FileDownload>>(new Map());

/** Hands over the released file or none; says what came of it, or nothing where it is under way already. */
export async function downloadReleased(
  { event, filename }: SoftwareAsset,
  request: FileRequest,
): Promise<FetchedFile["status"] | undefined> {
  if (fileDownloads$.value.has(event.id)) return undefined;
  const controller = new AbortController();
  const show = (received: number) => {
    const download = { received, stop: () => controller.abort() };
    fileDownloads$.next(new Map(fileDownloads$.value).set(event.id, download));
  };
  show(0);
  try {
    const file = await fetchReleasedFile(request, controller.signal, show);
    if (file.status === "fetched") downloadFile(filename, file.content);
    return file.status;
  } finally {
    const others = new Map(fileDownloads$.value);
    others.delete(event.id);
    fileDownloads$.next(others);
  }
}
