import type { LeadResolution } from "@/events/authority/lead-maintainer";
import { buildRepositoryPath } from "@/links/repository-path";

export interface PageOfRepository {
  readonly selectedPubkey: string;
  readonly dTag: string;
  readonly relayHints: readonly string[];
  readonly pageSuffix: string;
  readonly search: string;
  readonly hash: string;
  readonly leadResolution: LeadResolution;
  readonly announcementsFreshEose: boolean;
}

/** The same page in the lead maintainer's copy, once it is certain that it belongs to somebody else. */
export function leadMaintainerRedirectPath(page: PageOfRepository): string | undefined {
  const { source, leadMaintainer } = page.leadResolution;
  if (!page.announcementsFreshEose || (source !== "explicit" && source !== "legacy_inferred"))
    return undefined;
  if (!leadMaintainer || leadMaintainer === page.selectedPubkey) return undefined;
  const root = buildRepositoryPath(leadMaintainer, page.dTag, page.relayHints);
  return root + page.pageSuffix + page.search + page.hash;
}
