import { useLayoutEffect, useMemo, useState } from "react";
import { useLocation } from "react-router";
import { openGitCache } from "@/git/cache/shelves";
import { useNip05Identity } from "@/identity/names/use-nip05-identity";
import { parseRepositoryPath, repositoryRootPath } from "@/links/repository-path";
import { ResolvedRepoLayout } from "./resolved-repo-layout";
import {
  IdentityLookupErrorPage,
  IdentityNotFoundPage,
  RepoPathNotFoundPage,
  ResolvingIdentityPage,
} from "./status-pages";
import type { RepositoryPageAddress } from "./use-repository-page";

export { readPageAhead } from "./read-page-ahead";

const NO_RELAYS: readonly string[] = [];

/** The page of every path that names a repository. */
export default function RepoLayout() {
  useLayoutEffect(openGitCache, []); // which takes a while, like finding the repository
  const { pathname } = useLocation();
  const root = repositoryRootPath(pathname);
  const route = useMemo(() => parseRepositoryPath(root), [root]);
  if (!route) return <RepoPathNotFoundPage path={pathname} />;
  const { identifier, relayHints } = route;
  if (route.type === "nip05")
    return <Nip05RepoRoute nip05={route.nip05} identifier={identifier} relayHints={relayHints} />;
  const { pubkey } = route;
  return (
    <RetryableRepoLayout
      key={`${pubkey}:${identifier}`}
      pubkey={pubkey}
      identifier={identifier}
      relayHints={relayHints}
      nip05Relays={NO_RELAYS}
    />
  );
}

interface Nip05RepoRouteProps {
  nip05: string;
  identifier: string;
  relayHints: readonly string[];
}

/** Looks up whom the name in the path stands for first. */
function Nip05RepoRoute({ nip05, identifier, relayHints }: Nip05RepoRouteProps) {
  const identity = useNip05Identity(nip05);
  switch (identity.status) {
    case "loading":
      return <ResolvingIdentityPage nip05={nip05} />;
    case "not-found":
      return <IdentityNotFoundPage nip05={nip05} />;
    case "error":
      return <IdentityLookupErrorPage nip05={nip05} reason={identity.reason} recovery={identity.recovery} />;
    case "found":
      return (
        <RetryableRepoLayout
          key={`${identity.pubkey}:${identifier}`}
          pubkey={identity.pubkey}
          identifier={identifier}
          relayHints={relayHints}
          nip05Relays={identity.relays}
          nip05={nip05}
        />
      );
  }
}

/** Finding the repository and reaching its servers start over with each retry. */
function RetryableRepoLayout(address: RepositoryPageAddress) {
  const [attempt, setAttempt] = useState(0);
  return (
    <ResolvedRepoLayout
      key={attempt}
      address={address}
      onRetryAccess={() => setAttempt((attempts) => attempts + 1)}
    />
  );
}
