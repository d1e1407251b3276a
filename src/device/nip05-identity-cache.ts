/*
 * Keeps the outcome of name lookups in an object database, missing names included, so that they
 * outlast the page. One function reads the whole store into a map, while the cache object saves
 * and loads by key for a loader; both share one connection.
 */
import type { Identity } from "applesauce-loaders/helpers/dns-identity";
import type { AsyncIdentityCache } from "applesauce-loaders/loaders/dns-identity-loader";
import type { DBSchema } from "idb";
import { sharedObjectDatabase } from "./object-database";

const NIP05_CACHE_DB = "brambleport";
const NIP05_IDENTITY_STORE = "nip05-identities";

interface Nip05CacheSchema extends DBSchema {
  [NIP05_IDENTITY_STORE]: { key: string; value: Identity };
}

const openNip05Cache = sharedObjectDatabase<Nip05CacheSchema>({
  name: NIP05_CACHE_DB,
  version: 1,
  upgrade: (database) => {
    if (!database.objectStoreNames.contains(NIP05_IDENTITY_STORE)) {
      database.createObjectStore(NIP05_IDENTITY_STORE);
    }
  },
});

/** Every identity kept, by "<name>@<domain>"; none when the database can't be read. */
export async function loadNip05IdentityCache(): Promise<Map<string, Identity>> {
  try {
    const { store } = (await openNip05Cache()).transaction(NIP05_IDENTITY_STORE);
    // Both reads run in one transaction and answer in key order, so the key at position i belongs
    // to the identity at position i.
    const [keys, identities] = await Promise.all([store.getAllKeys(), store.getAll()]);
    return new Map(identities.flatMap((identity, i) => (keys[i] ? [[keys[i], identity]] : [])));
  } catch {
    return new Map();
  }
}

export const nip05IdentityCache: AsyncIdentityCache = {
  async save(identities) {
    const { store, done } = (await openNip05Cache()).transaction(NIP05_IDENTITY_STORE, "readwrite");
    const writes = Object.entries(identities).map(([key, identity]) => store.put(identity, key));
    // Waiting for the transaction as well as the puts means that a finished save has been
    // committed.
    await Promise.all([...writes, done]);
  },
  load: async (key) => (await openNip05Cache()).get(NIP05_IDENTITY_STORE, key),
};
