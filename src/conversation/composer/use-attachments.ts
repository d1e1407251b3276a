import { type RefObject, useCallback, useEffect, useRef, useState } from "react";
import type { UploadTags } from "@/events/discussion/content-tags";
import { useOptionalRepoContext } from "@/repo/repo-context";
import { insertOnOwnLine, typeInto } from "./text-edits";
import { useBlossomUpload } from "./use-blossom-upload";

interface Attachments {
  /** Stores the file and puts its address where the caret is. In a private repository people are asked first, once for each text. */
  attach: (file: File) => Promise<void>;
  /** Is waiting for an answer. */
  question: { attach: () => Promise<void>; drop: () => void } | undefined;
  isUploading: boolean;
  /** Why the last one failed, and how to try it again. */
  failure: { message: string; retry: () => Promise<void> } | undefined;
}

/** Uploads for a text that is being written. They end once it is sent or discarded, or its field is gone. */
export function useAttachments(
  field: RefObject<HTMLTextAreaElement | null>,
  text: string,
  onUploadedTags: (tags: UploadTags) => void,
): Attachments {
  const { uploadFile, isUploading, error } = useBlossomUpload();
  const isPrivate = useOptionalRepoContext()?.repo.isPrivate ?? false;
  const [doubtfulFiles, setDoubtfulFiles] = useState<readonly File[]>([]);
  const [failedFile, setFailedFile] = useState<File>();
  const uploads = useRef(new AbortController());
  const isAgreed = useRef(false);
  const endUploads = useCallback(() => {
    uploads.current.abort();
    uploads.current = new AbortController();
    isAgreed.current = false;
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
    if (isPrivate && !isAgreed.current) setDoubtfulFiles((files) => [...files, file]);
    else await upload(file);
  }
  const answer = () => {
    setDoubtfulFiles([]);
    field.current?.focus();
  };
  const question =
    doubtfulFiles.length === 0
      ? undefined
      : {
          async attach() {
            answer();
            isAgreed.current = true;
            for (const file of doubtfulFiles) await upload(file);
          },
          drop: answer,
        };
  return { attach, question, isUploading, failure };
}
