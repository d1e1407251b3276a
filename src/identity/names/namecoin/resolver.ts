import type { NamecoinLookupResult } from "./namecoin-look-up";

/** The chain is not read yet: until it is, every name counts as out of reach. */
export async function resolveNamecoinLookup(_text: string): Promise<NamecoinLookupResult> {
  return { status: "unavailable" };
}
