import type { RepositoryView } from "@/events/authority/repository-view";
import { getRepoRelays } from "@/events/repository/announcement";
import { buildRepositoryPath } from "./repository-path";

/** A page in another maintainer's copy of the repository. The suffix is empty or begins with a slash. */
export function maintainerPagePath(
  repo: Pick<RepositoryView, "identifier" | "relays" | "discoveredAnnouncements">,
  pubkey: string,
  pageSuffix = "",
): string {
  const announcement = repo.discoveredAnnouncements.find((event) => event.pubkey === pubkey);
  const own = announcement ? getRepoRelays(announcement) : [];
  return buildRepositoryPath(pubkey, repo.identifier, own.length > 0 ? own : repo.relays) + pageSuffix;
}
