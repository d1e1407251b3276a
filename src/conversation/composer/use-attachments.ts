import { type RefObject, useCallback, useEffect, useRef, useState } from "react";
import type { UploadTags } from "@/events/discussion/content-tags";
import { unique, without } from "@/lib/sets";
import { mayTellPlace } from "@/nostr/blossom/image-preparation";
import { useOptionalRepoContext } from "@/repo/repo-context";
import { insertOnOwnLine, typeInto } from "./text-edits";
import { useBlossomUpload } from "./use-blossom-upload";

/** Why people may not want a file to be public: their repository is private, or it may tell where it was taken. */
export type AttachmentDoubt = "private" | "place";

interface Attachments {
  /** Stores the file and puts its address where the caret is. Where there is a doubt people are asked first, once for each text. */
  attach: (file: File) => Promise<void>;
  /** Is waiting for an answer. */
  question: { doubts: readonly AttachmentDoubt[]; attach: () => Promise<void>; drop: () => void } | undefined;
  isUploading: boolean;
  /** Why the last one failed, and how to try it again. */
  failure: { message: string; retry: () => Promise<void> } | undefined;
}

interface DoubtfulFile {
  readonly file: File;
  readonly doubts: readonly AttachmentDoubt[];
}

/** Uploads for a text that is being written. They end once it is sent or discarded, or its field is gone. */
export function useAttachments(
  field: RefObject<HTMLTextAreaElement | null>,
  text: string,
  onUploadedTags: (tags: UploadTags) => void,
): Attachments {
  const { uploadFile, isUploading, error } = useBlossomUpload();
  const isPrivate = useOptionalRepoContext()?.repo.isPrivate ?? false;
  const [doubtfulFiles, setDoubtfulFiles] = useState<readonly DoubtfulFile[]>([]);
  const [failedFile, setFailedFile] = useState<File>();
  const uploads = useRef(new AbortController());
  const settledDoubts = useRef<readonly AttachmentDoubt[]>([]);
  const endUploads = useCallback(() => {
    uploads.current.abort();
    uploads.current = new AbortController();
    settledDoubts.current = [];
    setDoubtfulFiles([]);
  }, []);
  const isBlank = text.trim() === "";
  useEffect(() => (isBlank ? undefined : endUploads), [isBlank, endUploads]);
  useEffect(() => endUploads, [endUploads]);

  async function upload(file: File) {
    const { signal } = uploads.current;
    const tags = await uploadFile(file, { signal });
    const { current } = field;
    if (signal.aborted || !current) return;
    setFailedFile(tags ? undefined : file);
    const address = tags?.[0]?.[1];
    if (!tags || !address) return;
    typeInto(current, insertOnOwnLine(current.value, current.selectionEnd, address));
    onUploadedTags(tags);
  }
  const failure =
    failedFile && error !== undefined ? { message: error, retry: () => upload(failedFile) } : undefined;

  async function attach(file: File) {
    const { signal } = uploads.current;
    const raised: AttachmentDoubt[] = [];
    if (isPrivate) raised.push("private");
    if (await mayTellPlace(file)) raised.push("place");
    if (signal.aborted) return;
    const unsettled = without(raised, settledDoubts.current);
    if (unsettled.length > 0) setDoubtfulFiles((files) => [...files, { file, doubts: unsettled }]);
    else await upload(file);
  }
  const answer = () => {
    setDoubtfulFiles([]);
    field.current?.focus();
  };
  const doubts = unique(doubtfulFiles.flatMap((doubtful) => doubtful.doubts));
  const question =
    doubtfulFiles.length === 0
      ? undefined
      : {
          doubts,
          async attach() {
            answer();
            settledDoubts.current = [...settledDoubts.current, ...doubts];
            for (const { file } of doubtfulFiles) await upload(file);
          },
          drop: answer,
        };
  return { attach, question, isUploading, failure };
}
