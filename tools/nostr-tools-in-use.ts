// What the Nostr toolkit imports from the root of nostr-tools. That root is one file with everything the package has,
// so vite.config.ts puts this one in its place.
export * as kinds from "nostr-tools/kinds";
export * as nip04 from "nostr-tools/nip04";
export * as nip44 from "nostr-tools/nip44";
