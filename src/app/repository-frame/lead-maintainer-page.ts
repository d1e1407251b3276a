import { certainLead, type LeadResolution } from "@/events/authority/lead-maintainer";
import { buildRepositoryPath } from "@/links/repository-path";

interface PageOfRepository {
  readonly selectedPubkey: string;
  readonly identifier: string;
  readonly relayHints: readonly string[];
  readonly pageSuffix: string;
  readonly search: string;
  readonly hash: string;
  readonly leadResolution: LeadResolution;
}

/** The same page in the lead maintainer's copy, once it is certain that it belongs to somebody else. */
export function leadMaintainerRedirectPath(page: PageOfRepository): string | undefined {
  const lead = certainLead(page.leadResolution);
  if (lead === undefined || lead === page.selectedPubkey) return undefined;
  const root = buildRepositoryPath(lead, page.identifier, page.relayHints);
  return root + page.pageSuffix + page.search + page.hash;
}
