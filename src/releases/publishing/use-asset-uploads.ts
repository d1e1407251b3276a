/*
 * Gives a component one AssetUploads for as long as it is mounted, together with the drafts that
 * instance reports. Each upload goes through a ref to the function of the latest render, so it
 * uses the signer and servers known when it starts, not those of the first render. Unmounting
 * stops the uploads.
 */
import { use$ } from "applesauce-react/hooks/use-$";
import { useEffect, useRef, useState } from "react";
import { useSignerAccount } from "@/identity/accounts/use-signer-account";
import { useBlossomServers } from "@/nostr/blossom/blossom-servers";
import { uploadToBlossom } from "@/nostr/blossom/upload";
import type { ReleaseAssetDraft } from "./asset-draft";
import { AssetUploads, type UploadFile } from "./asset-uploads";

/** The files of a release that is being written, on the media servers of whoever is signed in. */
export function useAssetUploads(begun: readonly ReleaseAssetDraft[]): {
  uploads: AssetUploads;
  drafts: readonly ReleaseAssetDraft[];
} {
  const signer = useSignerAccount()?.signer;
  const servers = useBlossomServers();
  const upload: UploadFile = async (file, options) => {
    if (!signer) throw new Error("You must be logged in to upload files.");
    const tags = new Map(
      (await uploadToBlossom(file, servers, signer, options)).map(([name = "", value = ""]) => [name, value]),
    );
    return { url: tags.get("url") ?? "", sha256: tags.get("x") ?? "", size: Number(tags.get("size")) };
  };
  const latest = useRef(upload);
  useEffect(() => {
    latest.current = upload;
  });
  // The initialiser runs once, so a `begun` that changes later is ignored.
  const [uploads] = useState(() => new AssetUploads((file, options) => latest.current(file, options), begun));
  useEffect(() => () => uploads.stop(), [uploads]);
  return { uploads, drafts: use$(uploads.drafts$) };
}
