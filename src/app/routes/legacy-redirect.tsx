import { Navigate } from "react-router";
import { useRepositoryPath } from "@/identity/names/use-repository-path";
import { classifyIdentifier } from "@/links/classify-identifier";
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

function NaddrRepositoryRedirect({ naddr, subPath, search, hash }: NaddrRepositoryRedirectProps) {
  const repository = classifyIdentifier(naddr);
  if (repository?.type !== "repository") return <NotFoundPage />;
  return (
    <RepositoryPathRedirect
      pubkey={repository.pointer.pubkey}
      identifier={repository.pointer.identifier}
      relays={repository.pointer.relays ?? []}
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
