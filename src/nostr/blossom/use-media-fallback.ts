import { useState } from "react";
import { isInReadersNetwork, webUrl } from "@/lib/safe-url";
import { unique } from "@/lib/sets";
import { useBlossomServers } from "./blossom-servers";

const BLOSSOM_HASH_PATH = /^\/[0-9a-f]{64}\b/;

export interface MediaFallback {
  src: string;
  /** To be called when `src` could not be loaded. */
  onError: () => void;
  /** Nobody has it, or it must not be fetched. */
  failed: boolean;
  retry: () => void;
}

/** A file that is named by its hash may be had from any server: when one fails, the next is tried. */
export function useBlossomMediaFallback(mediaUrl: string): MediaFallback {
  const addresses = [mediaUrl, ...addressesElsewhere(mediaUrl, useBlossomServers())];
  const [tried, setTried] = useState({ mediaUrl, failures: 0 });
  if (tried.mediaUrl !== mediaUrl) setTried({ mediaUrl, failures: 0 });
  return {
    src: addresses[tried.failures] ?? mediaUrl,
    onError: () => setTried({ mediaUrl, failures: tried.failures + 1 }),
    failed: tried.failures >= addresses.length || isInReadersNetwork(mediaUrl),
    retry: () => setTried({ mediaUrl, failures: 0 }),
  };
}

/** Its address holds the hash of the file, as those of all uploads do. */
export function isNamedByHash(mediaUrl: string): boolean {
  return BLOSSOM_HASH_PATH.test(webUrl(mediaUrl)?.pathname ?? "");
}

function addressesElsewhere(mediaUrl: string, servers: readonly string[]): string[] {
  const url = webUrl(mediaUrl);
  if (!url || !isNamedByHash(mediaUrl)) return [];
  const origins = unique(servers.map((server) => webUrl(server)?.origin));
  return origins.flatMap((origin) =>
    origin && origin !== url.origin ? `${origin}${url.pathname}${url.search}` : [],
  );
}
