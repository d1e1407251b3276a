import { isWebSocketUrl, normalizeRelayUrl, relayUrlFromText } from "@/lib/relay-url";

/** Whether a path segment can stand for a relay: it names a host, or a scheme. */
export function isRelayHostSegment(segment: string): boolean {
  return segment.includes(".") || /^localhost(:\d+)?$/i.test(segment) || /^wss?:/i.test(segment);
}

/** A relay as one path segment: "host" for a secure one, "ws:host" otherwise, escaped. */
export function relaySegmentFromUrl(relayUrl: string): string {
  const url = normalizeRelayUrl(relayUrl);
  return encodeURIComponent(url.startsWith("wss://") ? url.slice(6) : `ws:${url.slice(5)}`);
}

function decoded(segment: string): string | undefined {
  try {
    return decodeURIComponent(segment);
  } catch {
    return undefined;
  }
}

export function relayUrlFromSegment(segment: string): string | undefined {
  return relayUrlFromText(decoded(segment)?.replace(/^ws:(?!\/\/)/, "ws://") ?? "");
}

/** The relay a link names: the first that a connection can be opened to, whatever else an announcement lists. */
export function firstLinkRelay(relayUrls: readonly string[]): string | undefined {
  return relayUrls.find(isWebSocketUrl);
}
