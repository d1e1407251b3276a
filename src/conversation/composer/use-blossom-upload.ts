import { useCallback, useState } from "react";
import { flushSync } from "react-dom";
import type { UploadTags } from "@/events/discussion/content-tags";
import { useSignerAccount } from "@/identity/accounts/use-signer-account";
import { messageOf } from "@/lib/error-message";
import { useBlossomServers } from "@/nostr/blossom/blossom-servers";
import { type BlossomUploadOptions, uploadToBlossom } from "@/nostr/blossom/upload";
import { toast } from "@/ui/feedback/toast-store";

interface BlossomUpload {
  /** Gives what describes the file, or nothing when it failed, which people are told, or was cancelled. */
  uploadFile: (file: File, options?: BlossomUploadOptions) => Promise<UploadTags | undefined>;
  isUploading: boolean;
  /** Why the last one failed. */
  error: string | undefined;
}

/** Stores files on the media servers of whoever is signed in. */
export function useBlossomUpload(): BlossomUpload {
  const signer = useSignerAccount()?.signer;
  const servers = useBlossomServers();
  const [uploads, setUploads] = useState(0);
  const [error, setError] = useState<string>();

  const uploadFile = useCallback(
    async (file: File, options: BlossomUploadOptions = {}) => {
      setError(undefined);
      if (!signer) {
        setError("Log in before uploading an attachment.");
        toast({
          title: "Not logged in",
          description: "You must be logged in to upload files.",
          variant: "destructive",
        });
        return undefined;
      }
      setUploads((count) => count + 1);
      try {
        return await uploadToBlossom(file, servers, signer, options);
      } catch (failure) {
        if (options.signal?.aborted) return undefined;
        const message = messageOf(failure, "Upload failed");
        setError(message);
        toast({ title: "Upload failed", description: message, variant: "destructive" });
        return undefined;
      } finally {
        // At once, since a field that was closed meanwhile is about to take the address.
        flushSync(() => setUploads((count) => count - 1));
      }
    },
    [signer, servers],
  );
  return { uploadFile, isUploading: uploads > 0, error };
}
