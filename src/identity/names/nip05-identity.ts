import { type Identity, IdentityStatus } from "applesauce-loaders/helpers/dns-identity";
import { isHex64 } from "@/lib/identifier-patterns";
import { uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { isNip05Address, normalizeNip05 } from "@/links/person-identifier";

export type Nip05LookupResult =
  | { status: "found"; pubkey: string; relays: string[] }
  | { status: "not-found" }
  | { status: "error"; reason: "network" | "timeout" | "unknown"; message: string };

interface Nip05Address {
  name: string;
  domain: string;
}

/** In lower case, as servers' answers are read: people write their names in many ways. */
export function splitNip05Address(address: string): Nip05Address | undefined {
  const [at, text] = [address.indexOf("@"), address.toLowerCase()];
  return at === -1 ? undefined : { name: text.slice(0, at), domain: text.slice(at + 1) };
}

/**
 * The address that a profile claims. Anybody can write anything there: only what is written like an address may be
 * asked for, or become part of a path.
 */
export function readClaimedAddress(nip05: string | undefined): Nip05Address | undefined {
  const text = nip05?.trim() ?? "";
  return isNip05Address(text) ? splitNip05Address(normalizeNip05(text)) : undefined;
}

/** Names under ".bit" are no web domains: they are looked up on the Namecoin chain. */
export function isNamecoinAddress(address: string): boolean {
  return address
    .slice(address.indexOf("@") + 1)
    .toLowerCase()
    .endsWith(".bit");
}

/** Whoever answers for a name may name anything, and hundreds of it; each relay costs a connection. */
const MOST_NAMED_RELAYS = 10;

export function readNamedRelays(relays: unknown): string[] {
  const texts = Array.isArray(relays) ? relays.filter((relay) => typeof relay === "string") : [];
  return uniqueWebSocketRelayUrls(texts).slice(0, MOST_NAMED_RELAYS);
}

export function toIdentityLookupResult(identity: Identity): Nip05LookupResult {
  switch (identity.status) {
    case IdentityStatus.Found:
      // The document is a stranger's: what it names may be no key at all.
      return isHex64(identity.pubkey)
        ? { status: "found", pubkey: identity.pubkey.toLowerCase(), relays: readNamedRelays(identity.relays) }
        : { status: "not-found" };
    case IdentityStatus.Missing:
      return { status: "not-found" };
    case IdentityStatus.Error:
      return lookupFailure(identity.error);
  }
}

/** Browsers word a server that cannot be reached in several ways, all with "fetch" in them. */
export function lookupFailure(message: string): Nip05LookupResult {
  return {
    status: "error",
    reason: /fetch/i.test(message) ? "network" : "unknown",
    message: message || "Failed to resolve NIP-05 identity",
  };
}
