/*
 * Gives a component the resolution of a repository address, with a string key to tell answers for
 * different addresses apart.
 */
import { use$ } from "applesauce-react/hooks/use-$";
import { map } from "rxjs";
import type { RepositoryResolution } from "./repository-resolution";
import { RESOLVING, type RepositoryAddress, resolveRepository } from "./repository-resolver";

export function useRepositoryResolver(address: RepositoryAddress): RepositoryResolution {
  const { pubkey, identifier, relayHints, nip05Relays } = address;
  // Compares the parts by value: an equal address in a new object keeps the running subscription.
  const key = JSON.stringify([pubkey, identifier, relayHints, nip05Relays]);
  const answer = use$(
    () => resolveRepository(address).pipe(map((resolution) => ({ key, resolution }))),
    [key],
  );
  return answer?.key === key ? answer.resolution : RESOLVING; // never what belongs to another repository
}
