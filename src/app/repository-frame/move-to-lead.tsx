import { useLayoutEffect } from "react";
import { Navigate, useLocation } from "react-router";
import { newIssueDraftScope } from "@/conversation/drafts/draft-scopes";
import { moveDraftsOfScope } from "@/conversation/drafts/draft-store";
import type { RepoCoordinate } from "@/events/coordinates";

interface MoveToLeadProps {
  /** The copy that the address names. */
  copy: RepoCoordinate;
  leadCopy: RepoCoordinate;
  leadPath: string;
}

/** Goes on to the lead maintainer's copy of a repository, along with the issue that somebody has begun to write in this one. */
export function MoveToLead({ copy, leadCopy, leadPath }: MoveToLeadProps) {
  const { state } = useLocation();
  useLayoutEffect(
    () => moveDraftsOfScope(newIssueDraftScope(copy), newIssueDraftScope(leadCopy)),
    [copy, leadCopy],
  );
  return <Navigate replace to={leadPath} state={state} />;
}
