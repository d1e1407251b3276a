import type { NostrEvent } from "applesauce-core/helpers/event";
import { useActiveAccount } from "applesauce-react/hooks/use-active-account";
import { useMemo } from "react";
import { DEFAULT_BLOSSOM_SERVERS } from "@/device/built-in-services";
import { BLOSSOM_SERVER_LIST_KIND } from "@/events/event-kinds";
import { webUrl } from "@/lib/safe-url";
import { useReplaceableEvent } from "../use-replaceable-event";

/** The addresses of the media servers on someone's list, in their order. */
function readBlossomServers(list: NostrEvent): string[] {
  return list.tags.flatMap(([name, value = ""]) => {
    const url = name === "server" ? webUrl(value) : null;
    return url ? new URL("/", url).href : [];
  });
}

/** Where the signed-in person's files are kept: on the servers of their list, or on the built-in ones. */
export function useBlossomServers(): readonly string[] {
  const list = useReplaceableEvent(BLOSSOM_SERVER_LIST_KIND, useActiveAccount()?.pubkey);
  return useMemo(() => {
    const servers = list ? readBlossomServers(list) : [];
    return servers.length > 0 ? servers : DEFAULT_BLOSSOM_SERVERS;
  }, [list]);
}

/** Where a server has the file with this hash; nothing when that is no web address. */
export function blossomBlobUrl(server: string, sha256: string): string | undefined {
  if (!/^[0-9a-f]{64}$/i.test(sha256)) return undefined;
  const url = webUrl(server);
  return url ? new URL(`/${sha256}`, url).href : undefined;
}

const LOOKING_MS = 5000;

/**
 * Whether a server says that it doesn't have the file. One that is silent, or lets no page ask, may have it. It is asked
 * for the file itself, as a download does, and told to stop: some answer questions about a file otherwise.
 */
export async function isBlobLost(url: string): Promise<boolean> {
  const controller = new AbortController();
  const timer = setTimeout(() => controller.abort(), LOOKING_MS);
  try {
    const { status } = await fetch(url, {
      cache: "no-store",
      credentials: "omit",
      signal: controller.signal,
    });
    return status === 404 || status === 410;
  } catch {
    return false;
  } finally {
    clearTimeout(timer);
    controller.abort();
  }
}
