import { map, Observable } from "rxjs";
import { SOFTWARE_RELEASE_KIND } from "@/events/event-kinds";
import { followIntoStore } from "@/nostr/read-before-write/follow-into-store";
import { replaceEvent } from "@/nostr/read-before-write/replace-event";
import { RelayProgress } from "@/nostr/subscriptions/relay-progress";
import type { SoftwarePublicationPreflight } from "./publication-preflight";
import { waitForPublicationReadiness } from "./publication-readiness";

/**
 * Publishes a release, whichever window is first. Fails when it exists, or when too few relays have told whether it does.
 */
export type PublishIfNew = (publish: () => Promise<void>) => Promise<void>;

/**
 * Looks for a release, named "<application ID>@<version>", for as long as it is subscribed. To publish it again would
 * silently replace it.
 */
export function watchReleaseVersion(
  { pubkey, scope$, progress: applications }: SoftwarePublicationPreflight,
  release: string,
): Observable<PublishIfNew> {
  return new Observable((subscriber) => {
    const progress = new RelayProgress();
    subscriber.add(() => progress.end());
    subscriber.add(
      followIntoStore(
        scope$.pipe(map(({ relays }) => relays)),
        [{ kinds: [SOFTWARE_RELEASE_KIND], authors: [pubkey], "#d": [release] }],
        progress,
        (error) => console.error("[releases] no longer looking for the release:", error),
      ),
    );
    subscriber.next((publish) =>
      replaceEvent({
        address: { kind: SOFTWARE_RELEASE_KIND, pubkey, identifier: release },
        expected: { id: null, otherwise: "This application already has that release version." },
        enough: () =>
          Promise.all([
            waitForPublicationReadiness(scope$, applications),
            waitForPublicationReadiness(scope$, progress),
          ]),
        make: publish,
      }),
    );
  });
}
