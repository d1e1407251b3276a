import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { buildRepositoryPath } from "@/links/repository-path";
import { whereToAsk } from "./where-to-ask";

/**
 * The address of a repository's page. That of a private one names its service: wherever else it is opened, everybody would be
 * asked for the repository.
 */
export function repositoryLink(
  pubkey: string,
  identifier: string,
  relays: readonly string[] = [],
  nip05?: string,
): string {
  const places = whereToAsk({ kind: REPO_ANNOUNCEMENT_KIND, pubkey, identifier });
  const services = typeof places === "string" ? [] : places;
  return buildRepositoryPath(pubkey, identifier, [...services, ...relays], nip05);
}
