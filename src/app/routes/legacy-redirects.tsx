import { type AddressPointer, decode } from "nostr-tools/nip19";
import { Navigate, useLocation } from "react-router";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { useRepositoryPath } from "@/identity/names/use-repository-path";
import { NotFoundPage } from "@/ui/not-found-page";
import { RepoLayoutRoute } from "./lazy-repository-pages";
import { legacyDestination } from "./legacy-paths";

interface RepositoryPathRedirectProps {
  pubkey: string;
  repoId: string;
  relays: string[];
  subPath: string;
  search: string;
  hash: string;
}

export function RepositoryPathRedirect(props: RepositoryPathRedirectProps) {
  const path = useRepositoryPath(props.pubkey, props.repoId, props.relays);
  const subPath = props.subPath === "" ? "" : `/${props.subPath}`;
  return <Navigate replace to={path + subPath + props.search + props.hash} />;
}

interface NaddrRepositoryRedirectProps {
  naddr: string;
  subPath: string;
  search: string;
  hash: string;
}

function repositoryAddressOf(naddr: string): AddressPointer | undefined {
  try {
    const decoded = decode(naddr);
    return decoded.type === "naddr" && decoded.data.kind === REPO_ANNOUNCEMENT_KIND
      ? decoded.data
      : undefined;
  } catch {
    return undefined;
  }
}

export function NaddrRepositoryRedirect({ naddr, subPath, search, hash }: NaddrRepositoryRedirectProps) {
  const address = repositoryAddressOf(naddr);
  if (!address) return <NotFoundPage />;
  return (
    <RepositoryPathRedirect
      pubkey={address.pubkey}
      repoId={address.identifier}
      relays={address.relays ?? []}
      subPath={subPath}
      search={search}
      hash={hash}
    />
  );
}

/** Sends addresses of earlier versions to their current form; what remains is a repository path. */
export function LegacyRedirects() {
  const { pathname, search, hash } = useLocation();
  const destination = legacyDestination(pathname, search, hash);
  if (destination === null) return <RepoLayoutRoute />;
  if (destination.kind === "redirect") return <Navigate replace to={destination.to} />;
  return (
    <NaddrRepositoryRedirect
      naddr={destination.naddr}
      subPath={destination.subPath}
      search={search}
      hash={hash}
    />
  );
}
