import { decodeRepoCoordinate, type RepoCoordinate } from "@/events/coordinates";
import { repositoryLink } from "@/nostr/repository-link";
import { useVerifiedNip05 } from "./use-verified-nip05";

/** Where a repository's page is; named by its owner's verified address as soon as there is one. */
export function useRepositoryPath(owner: string, identifier: string, relays: readonly string[]): string {
  return repositoryLink(owner, identifier, relays, useVerifiedNip05(owner));
}

export function useRepositoryPathOf(repository: {
  selectedMaintainer: string;
  identifier: string;
  relays: readonly string[];
}): string {
  return useRepositoryPath(repository.selectedMaintainer, repository.identifier, repository.relays);
}

/** Nothing when the text names no repository. */
export function useRepositoryPathFromCoordinate(coordinate: RepoCoordinate | undefined): string | undefined {
  const repository = decodeRepoCoordinate(coordinate);
  const nip05 = useVerifiedNip05(repository?.pubkey);
  return repository && repositoryLink(repository.pubkey, repository.identifier, [], nip05);
}
