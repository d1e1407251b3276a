import { use$ } from "applesauce-react/hooks";
import { map } from "rxjs";
import type { RepositoryResolution } from "./repository-resolution";
import { RESOLVING, resolveRepository } from "./repository-resolver";

export function useRepositoryResolver(
  pubkey: string,
  identifier: string,
  relayHints: readonly string[],
  nip05Relays: readonly string[],
): RepositoryResolution {
  const key = JSON.stringify([pubkey, identifier, relayHints, nip05Relays]);
  const answer = use$(
    () =>
      resolveRepository({ pubkey, identifier, relayHints, nip05Relays }).pipe(
        map((resolution) => ({ key, resolution })),
      ),
    [key],
  );
  return answer?.key === key ? answer.resolution : RESOLVING; // never what belongs to another repository
}
