/*
 * Tells the viewer in sentences how the coordinator relates to their own repositories and to those
 * of people they follow. The card waits until both the badge's resolution and the context have
 * settled, then leaves the sentences to Findings and adds a caution where coverage is partial.
 * Findings has three outcomes: a prompt to log in, a list of what was found, or a statement that
 * nothing was.
 */
import type { ReactNode } from "react";
import { ActorList } from "@/identity/people/people-list";
import { countedText } from "@/lib/number-text";
import { Skeleton } from "@/ui/controls/skeleton";
import { CiTrustBadge } from "../trust/ci-trust-badge";
import type { CiTrustResolution } from "../trust/trust-classification";
import type { ViewerCoordinatorContext } from "../trust/viewer-coordinator-context";
import { CiIdentityCard } from "./ci-identity-frame";

/**
 * Narrowed so that Findings can read the counts without handling the loading phase again.
 */
type SettledContext = Extract<ViewerCoordinatorContext, { phase: "settled" }>;

/** What the coordinator has to do with the repositories of whoever looks, and of the people they follow. */
export function CoordinatorTrustContextCard({
  resolution,
  context,
}: {
  resolution: CiTrustResolution;
  context: ViewerCoordinatorContext;
}) {
  // Either one still loading holds back the whole card, so that badge and sentences appear
  // together. The check also narrows the context to its settled form for the code below.
  if (resolution.phase === "loading" || context.phase === "loading")
    return (
      <CiIdentityCard title="CI trust context">
        <div role="img" aria-label="Loading CI trust context" className="space-y-2">
          <Skeleton className="h-4" />
          <Skeleton className="h-4 w-3/5" />
        </div>
      </CiIdentityCard>
    );
  return (
    <CiIdentityCard title="CI trust context" mark={<CiTrustBadge resolution={resolution} />}>
      <div className="space-y-3 text-sm">
        <Findings context={context} />
        {context.coverage === "partial" && (
          <p className="text-muted">
            Some relay or identity queries could not be completed. Known evidence is shown, but this context
            may be incomplete.
          </p>
        )}
        <p className="border-t pt-3 text-xs text-muted">
          Requested means signed maintainer direction. Used means signed coordinator activity; it is not
          itself a request or endorsement.
        </p>
      </div>
    </CiIdentityCard>
  );
}

function Findings({ context }: { context: SettledContext }) {
  // Signed out, there are no repositories or contacts to compare with, so this must come before
  // the empty result, which would read as if a search had been made.
  if (!context.signedIn)
    return (
      <p>
        Log in to compare this coordinator with repositories you maintain and with signed requests from people
        you follow.
      </p>
    );
  const own = context.viewerGraspRepositoryCount;
  // Each entry yields its sentence or false, and the order here is the order shown. The "listed"
  // one needs both a count above 0 and a verified domain: with 2 repositories and no such domain
  // it stays false.
  const findings: [key: string, text: ReactNode | false][] = [
    [
      "requested",
      context.viewerRequestedRepositoryCount > 0 &&
        `Requested on ${context.viewerRequestedRepositoryCount} of your repositories.`,
    ],
    [
      "running",
      context.viewerActiveRepositoryCount > 0 &&
        `Running against ${context.viewerActiveRepositoryCount} of your repositories.`,
    ],
    [
      "listed",
      own > 0 &&
        context.verifiedGraspDomain !== undefined &&
        `You list ${context.verifiedGraspDomain} on ${repositories(own)}.`,
    ],
    [
      "requested by others",
      context.requestedByContacts.length > 0 && (
        <>
          Requested by <ActorList pubkeys={context.requestedByContacts.map(({ pubkey }) => pubkey)} /> on{" "}
          {repositories(context.requestedByContactsRepositoryCount)}.
        </>
      ),
    ],
    [
      "used by others",
      context.activeForContacts.length > 0 && (
        <>
          Used by <ActorList pubkeys={context.activeForContacts.map(({ pubkey }) => pubkey)} /> on{" "}
          {repositories(context.activeForContactsRepositoryCount)}.
        </>
      ),
    ],
  ];
  // Dropping the false entries first lets an empty list be told from a short one, and leaves no
  // blank items.
  const found = findings.filter(([, text]) => text !== false);
  if (found.length === 0)
    return (
      <p>
        No repository-scoped use was found among repositories you maintain or those maintained by people you
        follow.
      </p>
    );
  return (
    <ul className="space-y-2">
      {found.map(([key, text]) => (
        <li key={key}>{text}</li>
      ))}
    </ul>
  );
}

/**
 * Passes the irregular plural along, so that 1 takes "repository" and 2 takes "repositories".
 */
const repositories = (count: number) => countedText(count, "repository", "repositories");
