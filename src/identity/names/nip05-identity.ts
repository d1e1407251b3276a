import { type Identity, IdentityStatus } from "applesauce-loaders/helpers/dns-identity";
import { isHex64 } from "@/lib/identifier-patterns";

export type Nip05LookupResult =
  | { status: "found"; pubkey: string; relays: string[] }
  | { status: "not-found" }
  | { status: "error"; reason: "network" | "timeout" | "unknown"; message: string };

export function splitNip05Address(address: string): { name: string; domain: string } | undefined {
  const at = address.indexOf("@");
  return at === -1 ? undefined : { name: address.slice(0, at), domain: address.slice(at + 1) };
}

/** Names under ".bit" are no web domains: they are looked up on the Namecoin chain. */
export function isNamecoinAddress(address: string): boolean {
  return address
    .slice(address.indexOf("@") + 1)
    .toLowerCase()
    .endsWith(".bit");
}

export function toIdentityLookupResult(identity: Identity): Nip05LookupResult {
  switch (identity.status) {
    case IdentityStatus.Found:
      // The document is a stranger's: what it names may be no key at all.
      return isHex64(identity.pubkey)
        ? { status: "found", pubkey: identity.pubkey.toLowerCase(), relays: identity.relays ?? [] }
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
