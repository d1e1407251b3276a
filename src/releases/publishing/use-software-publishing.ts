import type { RepoCoordinate } from "@/events/coordinates";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useRepoContext, useRepoRelays } from "@/repo/repo-context";
import { useOwnRights } from "@/repo/use-own-rights";
import type { SoftwarePublicationPreflight } from "./publication-preflight";
import {
  type AccountSoftwarePublication,
  useSoftwarePublicationPreflight,
} from "./use-publication-preflight";

/** What all dialogs need that publish software of a repository. */
interface PublicationTarget {
  /** Those of the confirmed maintainers. */
  readonly repoCoordinates: readonly RepoCoordinate[];
  readonly relayHint: string | undefined;
  readonly publisherPreflight: SoftwarePublicationPreflight | undefined;
}

export interface SoftwarePublishing {
  /** Who is signed in. */
  readonly pubkey: string;
  readonly account: AccountSoftwarePublication;
  readonly target: PublicationTarget;
}

/** What the maintainers of a public repository publish its software with; nothing for everybody else. */
export function useSoftwarePublishing(): SoftwarePublishing | undefined {
  const { repo, itemRelays } = useRepoContext();
  const [relayHint] = useRepoRelays();
  const active = useActivePubkey();
  const pubkey = useOwnRights().releases ? active : undefined;
  const account = useSoftwarePublicationPreflight(pubkey, itemRelays.repoRelayGroup);
  if (pubkey === undefined) return undefined;
  return {
    pubkey,
    account,
    target: {
      repoCoordinates: repo.confirmedMaintainerCoordinates,
      relayHint,
      publisherPreflight: account.preflight,
    },
  };
}
