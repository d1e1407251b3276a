import { useSyncExternalStore } from "react";
import { unixNow } from "@/lib/newest-first";

const LOOK_AGAIN_MS = 5_000;

function everyFewSeconds(tell: () => void): () => void {
  const timer = setInterval(tell, LOOK_AGAIN_MS);
  return () => clearInterval(timer);
}

/** Whether what a CI service advertised still holds; it expires without any event. */
export function useIsLive(record: { readonly expiration: number } | undefined): boolean {
  return useSyncExternalStore(everyFewSeconds, () => record !== undefined && record.expiration > unixNow());
}
