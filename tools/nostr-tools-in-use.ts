// What the Nostr toolkit imports from the root of nostr-tools. That root is one file with everything the package has,
// so vite.config.ts puts this one in its place.
export * as kinds from "nostr-tools/kinds";
export * as nip44 from "nostr-tools/nip44";

const loadNip04 = () => import("nostr-tools/nip04");
type Nip04 = Awaited<ReturnType<typeof loadNip04>>;

/** Only old messages need it, and every page would work out large tables for it as it starts. */
export const nip04 = {
  encrypt: async (...call: Parameters<Nip04["encrypt"]>) => (await loadNip04()).encrypt(...call),
  decrypt: async (...call: Parameters<Nip04["decrypt"]>) => (await loadNip04()).decrypt(...call),
};
