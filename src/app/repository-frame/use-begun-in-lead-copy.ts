import { useLayoutEffect } from "react";
import { moveDraftsOfCopies } from "@/conversation/drafts/draft-store";
import { certainLead } from "@/events/authority/lead-maintainer";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveCopyOf } from "@/events/authority/resolve-repository";
import { decodeRepoCoordinate, repoCoordinate } from "@/events/coordinates";

/**
 * What somebody has begun to write for a repository goes along to the lead maintainer's copy: the pages of all other copies
 * lead there, also of whoever led when it was begun.
 */
export function useBegunInLeadCopy(repo: RepositoryView | undefined): void {
  useLayoutEffect(() => {
    const lead = repo && certainLead(repo.leadResolution);
    if (!lead) return;
    const leadsThere = (owner: string) => {
      const copy = resolveCopyOf(repo, owner);
      return copy !== undefined && certainLead(copy.leadResolution) === lead;
    };
    moveDraftsOfCopies((copy) => {
      const { pubkey = "", identifier } = decodeRepoCoordinate(copy) ?? {};
      if (identifier !== repo.identifier || !leadsThere(pubkey)) return undefined;
      return repoCoordinate(lead, identifier);
    });
  }, [repo]);
}
