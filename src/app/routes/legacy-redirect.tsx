import { type AddressPointer, decode } from "nostr-tools/nip19";
import { Navigate } from "react-router";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { useRepositoryPath } from "@/identity/names/use-repository-path";
import { NotFoundPage } from "@/ui/not-found-page";
import type { LegacyDestination } from "./legacy-paths";

interface RepositoryPathRedirectProps {
  pubkey: string;
  identifier: string;
  relays: string[];
  subPath: string;
  search: string;
  hash: string;
}

function RepositoryPathRedirect(props: RepositoryPathRedirectProps) {
  const path = useRepositoryPath(props.pubkey, props.identifier, props.relays);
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

function NaddrRepositoryRedirect({ naddr, subPath, search, hash }: NaddrRepositoryRedirectProps) {
  const address = repositoryAddressOf(naddr);
  if (!address) return <NotFoundPage />;
  return (
    <RepositoryPathRedirect
      pubkey={address.pubkey}
      identifier={address.identifier}
      relays={address.relays ?? []}
      subPath={subPath}
      search={search}
      hash={hash}
    />
  );
}

interface LegacyRedirectProps {
  destination: LegacyDestination;
  search: string;
  hash: string;
}

/** Sends an address of an earlier version to its current form. */
export function LegacyRedirect({ destination, search, hash }: LegacyRedirectProps) {
  if (destination.kind === "redirect") return <Navigate replace to={destination.to} />;
  const { naddr, subPath } = destination;
  return <NaddrRepositoryRedirect naddr={naddr} subPath={subPath} search={search} hash={hash} />;
}
