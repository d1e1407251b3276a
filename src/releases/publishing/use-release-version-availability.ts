import { use$ } from "applesauce-react/hooks/use-$";
import { map, switchMap, timer } from "rxjs";
import type { SoftwarePublicationPreflight } from "./publication-preflight";
import { type PublishIfNew, watchReleaseVersion } from "./release-version-check";

const TYPING_PAUSE_MS = 400;

interface ReleaseVersionAvailability {
  /** Whether relays are being asked for this very version. */
  readonly candidateReady: boolean;
  readonly publishIfNew: PublishIfNew;
}

/** Finds out whether an application has the release already that somebody is about to publish. */
export function useReleaseVersionAvailability(
  preflight: SoftwarePublicationPreflight | undefined,
  appId: string | undefined,
  version: string,
): ReleaseVersionAvailability {
  const candidate = appId && version ? `${appId}@${version}` : undefined;
  const check = use$(
    () =>
      preflight && candidate !== undefined
        ? timer(TYPING_PAUSE_MS).pipe(
            switchMap(() => watchReleaseVersion(preflight, candidate)),
            map((publishIfNew) => ({ candidate, publishIfNew })),
          )
        : undefined,
    [preflight, candidate],
  );
  // Comparing candidates keeps the guard made for 1.0 from being used for 1.1, whatever `use$`
  // still returns during the pause.
  const isCurrent = check !== undefined && check.candidate === candidate;
  return {
    candidateReady: isCurrent,
    publishIfNew: isCurrent ? check.publishIfNew : refuseUnchosen,
  };
}

async function refuseUnchosen(): Promise<never> {
  throw new Error("Choose an application and release version to check.");
}
