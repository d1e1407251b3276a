import { npubEncode } from "nostr-tools/nip19";
import { isHex64 } from "@/lib/identifier-patterns";
import { encodePathSegment } from "./path-segments";

const DOMAIN = "(?:[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?\\.)+[a-z]{2,}";
const DOMAIN_PATTERN = new RegExp(`^${DOMAIN}$`, "i");
const ADDRESS_PATTERN = new RegExp(`^[a-z0-9._%+-]+@${DOMAIN}$`, "i");

/** A name looked up at a domain: "name@domain", or the domain alone. */
export function isNip05Address(text: string): boolean {
  return DOMAIN_PATTERN.test(text) || (ADDRESS_PATTERN.test(text) && !text.includes(".."));
}

/** The same with its name written out: many a word with a dot in it could be a domain. */
export function isWholeAddress(text: string): boolean {
  return text.includes("@") && isNip05Address(text);
}

/** A bare domain stands for the name "_" at it. */
export function normalizeNip05(text: string): string {
  return text.includes("@") ? text : `_@${text}`;
}

export function looksLikePubkeyInput(text: string): boolean {
  const trimmed = text.trim();
  return /^(npub|nprofile)1/i.test(trimmed) || isHex64(trimmed);
}

function npubOf(pubkey: string): string | undefined {
  return isHex64(pubkey) ? npubEncode(pubkey.toLowerCase()) : undefined;
}

export function shortNpub(pubkey: string): string {
  const npub = npubOf(pubkey);
  return `${npub ? npub.slice(0, 9) : pubkey.slice(0, 8)}…`;
}

/** So much of a key that nobody can make another one that looks the same. */
export function tellingNpub(pubkey: string): string {
  const npub = npubOf(pubkey);
  return npub ? `${npub.slice(0, 11)}…${npub.slice(-6)}` : shortNpub(pubkey);
}

/** Stands for a person where git wants a mail address; no mail ever gets there. */
export function noReplyAddress(pubkey: string): string {
  return `${npubEncode(pubkey)}@nostr.invalid`;
}

/** "_@" stands for the domain as a whole. */
function withoutRootName(nip05: string): string {
  return nip05.replace(/^_@/, "");
}

/** An address for people to read. The end tells whose domain it is: what is too long for two lines is cut before it. */
export function addressText(nip05: string): string {
  return withoutRootName(nip05).replace(/^(.{20}).{5,}(.{40})$/su, "$1…$2");
}

/**
 * The person in a path: their name when `nip05` is given, which callers do only for a verified one, or else the
 * npub. Strangers' events name people who can't exist: such links lead nowhere, but the page that shows them stands.
 */
export function ownerPathSegment(pubkey: string, nip05?: string): string {
  const name = nip05 && withoutRootName(nip05);
  if (name && isNip05Address(name)) return name;
  return npubOf(pubkey) ?? encodePathSegment(pubkey);
}

export function buildUserPath(pubkey: string, nip05?: string): string {
  return `/${ownerPathSegment(pubkey, nip05)}`;
}
