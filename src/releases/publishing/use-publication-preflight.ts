import { use$ } from "applesauce-react/hooks/use-$";
import { map } from "rxjs";
import { SOFTWARE_APPLICATION_KIND } from "@/events/event-kinds";
import { toSoftwareApplications } from "@/events/software/release-selection";
import type { SoftwareApplication } from "@/events/software/software-records";
import { compareNames } from "@/lib/name-order";
import { eventStore } from "@/nostr/event-store";
import type { LiveRelayGroup } from "@/nostr/repository-relay-group";
import {
  type SoftwarePublicationPreflight,
  watchPreflightSettled,
  watchPublicationPreflight,
} from "./publication-preflight";

export interface AccountSoftwarePublication {
  /** What the person publishes, for whatever repository, by name. */
  readonly applications: readonly SoftwareApplication[];
  /** Whether that is all of it, as far as can be known. */
  readonly settled: boolean;
  /** None while nobody is signed in. */
  readonly preflight: SoftwarePublicationPreflight | undefined;
}

const NONE: readonly SoftwareApplication[] = [];

/** The software of whoever is signed in, and what lets them publish more. */
export function useSoftwarePublicationPreflight(
  pubkey: string | undefined,
  repositoryRelays?: LiveRelayGroup,
): AccountSoftwarePublication {
  const preflight = use$(
    () => (pubkey ? watchPublicationPreflight(pubkey, repositoryRelays) : undefined),
    [pubkey, repositoryRelays],
  );
  const settled = use$(() => preflight && watchPreflightSettled(preflight), [preflight]);
  const applications = use$(
    () =>
      pubkey
        ? eventStore
            .timeline({ kinds: [SOFTWARE_APPLICATION_KIND], authors: [pubkey] })
            .pipe(map(softwareApplicationsOf))
        : undefined,
    [pubkey],
  );
  return { applications: applications ?? NONE, settled: settled ?? pubkey === undefined, preflight };
}

function softwareApplicationsOf(events: Parameters<typeof toSoftwareApplications>[0]): SoftwareApplication[] {
  return toSoftwareApplications(events).sort((a, b) => compareNames(a.name, b.name));
}
