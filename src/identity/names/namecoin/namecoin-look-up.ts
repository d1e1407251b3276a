import type { NamecoinLookupResult } from "./namecoin-identifier";

/** The resolver speaks its own protocol to its own servers, so it is fetched only when a Namecoin name turns up. */
let resolverModule: Promise<typeof import("./resolver")> | undefined;

/** Never fails: what cannot be looked up is "unavailable". */
export async function resolveNamecoinLazily(text: string): Promise<NamecoinLookupResult> {
  try {
    resolverModule ??= import("./resolver");
    const loading = resolverModule;
    const { resolveNamecoinLookup } = await loading.catch((error: unknown) => {
      if (resolverModule === loading) resolverModule = undefined;
      throw error;
    });
    return await resolveNamecoinLookup(text);
  } catch {
    return { status: "unavailable" };
  }
}
