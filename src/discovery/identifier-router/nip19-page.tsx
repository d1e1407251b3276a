/*
 * Classifies the identifier in the route and renders what fits it. Repositories, events and
 * addresses go to one lazily loaded page and people to another; a name is first resolved to a
 * pubkey and then takes the same way as a person. Whatever can't be classified ends on the
 * not-found page.
 */
import { useParams } from "react-router";
import { useNip05Identity } from "@/identity/names/use-nip05-identity";
import { classifyIdentifier } from "@/links/classify-identifier";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { LazyPart, useLazyPart } from "@/ui/lazy-part";
import { LoadingMessage } from "@/ui/loading-message";
import { NotFoundPage } from "@/ui/not-found-page";
import type { NamedEvent } from "./named-event-page";

// Neither needs the code of the other.
const profilePage = new LazyPart(
  async () => (await import("@/discovery/profile/user-profile-page")).UserProfilePage,
);

const namedEventPage = new LazyPart(async () => (await import("./named-event-page")).NamedEventPage);

function ProfilePage({ pubkey }: { pubkey: string }) {
  const Page = useLazyPart(profilePage);
  // The key makes React mount a fresh page when the pubkey changes, so no state of one person's
  // profile carries over to the next.
  return Page ? <Page key={pubkey} pubkey={pubkey} /> : <LoadingMessage message="Loading…" />;
}

function NamedEventRoute({ named }: { named: NamedEvent }) {
  const Page = useLazyPart(namedEventPage);
  return Page ? <Page named={named} /> : <LoadingMessage message="Loading…" />;
}

/** Any identifier pasted after the address of the site leads to what it names. */
export function Nip19Page() {
  const { nip19 = "" } = useParams();
  const thing = classifyIdentifier(nip19);
  switch (thing?.type) {
    case "repository":
    case "event":
    case "address":
      return <NamedEventRoute named={thing} />;
    case "person":
      return <ProfilePage pubkey={thing.pubkey} />;
    case "name":
      return <Nip05ProfileRoute nip05={thing.nip05} />;
    // Also reached when classifyIdentifier returns nothing, since the optional chaining then makes
    // the switched value undefined.
    default:
      return <NotFoundPage />;
  }
}

/**
 * Kept apart from Nip19Page so that the lookup hook runs only when there is a name to resolve.
 */
function Nip05ProfileRoute({ nip05 }: { nip05: string }) {
  const identity = useNip05Identity(nip05);
  switch (identity.status) {
    case "loading":
      return <LoadingMessage message={`Resolving ${nip05}…`} />;
    case "found":
      return <ProfilePage pubkey={identity.pubkey} />;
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
