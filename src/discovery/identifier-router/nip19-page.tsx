import type { AddressPointer } from "applesauce-core/helpers/pointers";
import { useParams } from "react-router";
import { SOFTWARE_APPLICATION_KIND } from "@/events/event-kinds";
import { usePlacesToAsk } from "@/git/access/use-places-to-ask";
import { useNip05Identity } from "@/identity/names/use-nip05-identity";
import { useEventByAddress } from "@/nostr/use-event";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { LoadingMessage } from "@/ui/loading-message";
import { NotFoundPage } from "@/ui/not-found-page";
import { PageToCome } from "@/ui/page-to-come";
import { classifyIdentifier } from "./classify-identifier";
import { EventRouter } from "./event-router";
import { RepositoryRedirect } from "./repository-redirects";
import { SoftwareApplicationRedirect } from "./software-redirects";
import { UnsupportedEventPage } from "./unsupported-event-page";

/** Any identifier pasted after the address of the site leads to what it names. */
export function Nip19Page() {
  const { nip19 = "" } = useParams();
  const thing = classifyIdentifier(nip19);
  switch (thing?.type) {
    case "repository": {
      const { pubkey, identifier, relays = [] } = thing.pointer;
      return <RepositoryRedirect pubkey={pubkey} repoId={identifier} relays={relays} subPath="" />;
    }
    case "event":
      return <EventRouter eventId={thing.id} hintRelays={thing.relays} authorPubkey={thing.author} />;
    case "address":
      return <AddressedEvent pointer={thing.pointer} />;
    case "person":
      return <PageToCome title="Profile" />;
    case "name":
      return <Nip05ProfileRoute nip05={thing.nip05} />;
    default:
      return <NotFoundPage />;
  }
}

function AddressedEvent({ pointer }: { pointer: AddressPointer }) {
  const places = usePlacesToAsk(pointer);
  const event = useEventByAddress(places === "undecided" ? undefined : pointer);
  const { relays = [] } = pointer;
  if (!event) return <LoadingMessage message="Fetching event…" />;
  if (event.kind === SOFTWARE_APPLICATION_KIND)
    return <SoftwareApplicationRedirect application={event} hintRelays={relays} />;
  return <UnsupportedEventPage event={event} relayHints={relays} />;
}

function Nip05ProfileRoute({ nip05 }: { nip05: string }) {
  const identity = useNip05Identity(nip05);
  switch (identity.status) {
    case "loading":
      return <LoadingMessage message={`Resolving ${nip05}…`} />;
    case "found":
      return <PageToCome title="Profile" />;
    case "not-found":
      return <NotFoundPage />;
    case "error":
      return (
        <div className="mx-auto flex max-w-xl flex-col items-center gap-3 px-4 py-16 text-center">
          <p>
            Could not resolve {nip05}: {identity.message}
          </p>
          <RetryControls recovery={identity.recovery} />
        </div>
      );
  }
}
