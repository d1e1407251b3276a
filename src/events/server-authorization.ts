import type { EventTemplate, NostrEvent } from "applesauce-core/helpers/event";
import { MOST_CLOCK_LEAD_SECONDS, unixNow } from "@/lib/newest-first";
import { verifyEventCopy } from "./verify-event-copy";

const HTTP_AUTHORIZATION_KIND = 27235;
const BLOSSOM_AUTHORIZATION_KIND = 24242;
const LIFETIME_SECONDS = 60;

/** Servers may look at the permission again once they have the whole file, over a connection as slow as this. */
const SLOWEST_BYTES_PER_SECOND = 50_000;

/**
 * What a signer puts its name to so that a media server takes a file, or copies it from another server. The server goes by
 * its own clock: the permission holds for as long before and after as clocks may be apart.
 */
export function blossomAuthorization(purpose: string, sha256: string, size?: number): EventTemplate {
  const now = unixNow();
  const sendingSeconds = Math.floor((size ?? 0) / SLOWEST_BYTES_PER_SECOND);
  const tags = [
    ["t", "upload"],
    ["x", sha256],
  ];
  if (size !== undefined) tags.push(["size", String(size)]);
  tags.push(["expiration", String(now + LIFETIME_SECONDS + sendingSeconds + MOST_CLOCK_LEAD_SECONDS)]);
  const created_at = now - MOST_CLOCK_LEAD_SECONDS;
  return { kind: BLOSSOM_AUTHORIZATION_KIND, created_at, tags, content: purpose };
}

/** What a member signs to read from, and push to, one private git repository. */
export function httpAuthorization(url: string): EventTemplate {
  const tags = [
    ["u", url],
    ["method", "GET"],
  ];
  return { kind: HTTP_AUTHORIZATION_KIND, created_at: unixNow(), tags, content: "" };
}

/** Whether a signer gave back just what it was asked to sign for this URL, dated within a minute of now. */
export function isHttpAuthorization(event: NostrEvent, url: string, pubkey: string): boolean {
  const isOnly = (name: string, value: string) => {
    const named = event.tags.filter((tag) => tag[0] === name);
    return named.length === 1 && named[0]?.length === 2 && named[0][1] === value;
  };
  return (
    event.kind === HTTP_AUTHORIZATION_KIND &&
    event.pubkey === pubkey &&
    event.content === "" &&
    isOnly("u", url) &&
    isOnly("method", "GET") &&
    Math.abs(event.created_at - unixNow()) <= LIFETIME_SECONDS &&
    verifyEventCopy(event)
  );
}

/** The value of the "Authorization" header; the event may hold any letters, so its bytes are encoded. */
export function authorizationHeader(event: NostrEvent): string {
  const bytes = new TextEncoder().encode(JSON.stringify(event));
  return `Nostr ${btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(""))}`;
}
