import { use$ } from "applesauce-react/hooks/use-$";
import { TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { BehaviorSubject } from "rxjs";
import { knownAnnouncements } from "@/events/authority/maintainer-graph";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { newestEventOf } from "@/lib/newest-first";
import { useLookUp, useStoredEventByAddress } from "@/nostr/use-event";
import { useRepoContext, useRepoState, useResolvedRepo } from "@/repo/repo-context";
import { BackLink } from "@/ui/back-link";
import { PageHead } from "@/ui/page-head";
import { AdvancedRepairEditor } from "./advanced-repair-editor";

/** The last replacement. Whoever follows another lead by it goes on in that one's copy, which is another page. */
const publishedId$ = new BehaviorSubject<string | undefined>(undefined);

/** The button that publishes stands far below. */
function scrollHere(notice: HTMLElement | null): void {
  notice?.scrollIntoView({ block: "nearest" });
}

/** For histories that the guided repairs can't mend: people rewrite the role records of their own announcement. */
export function AdvancedRepairPage() {
  const { basePath, repo } = useRepoContext();
  const { stateReading } = useRepoState();
  const resolved = useResolvedRepo();
  const user = useActivePubkey();
  const publishedId = use$(publishedId$);
  // Whoever wants to join is named by nobody here yet.
  const { identifier, isPrivate } = repo;
  const address = user && !isPrivate ? { kind: REPO_ANNOUNCEMENT_KIND, pubkey: user, identifier } : undefined;
  useLookUp(address);
  const stored = useStoredEventByAddress(address);
  const known = knownAnnouncements(repo).filter(({ pubkey }) => pubkey === user);
  const own = newestEventOf(stored ? [...known, stored] : known);
  return (
    <div className="mx-auto max-w-3xl space-y-4 px-4 py-6">
      <PageHead title={`Advanced repair · ${repo.name}`} />
      <BackLink to={`${basePath}/settings`} label="Back to settings" />
      <h1 className="flex items-center gap-2 text-xl font-semibold">
        <TriangleAlert aria-hidden className="size-5 text-warning" />
        Advanced repair
      </h1>
      <p className="text-muted">
        Rewrite the raw <code>M</code> / <code>m</code> / <code>o</code> role records of your own repository
        announcement. Use it for histories the guided repairs cannot fix. This tool grants no authority you do
        not already hold: anyone can publish any event, and the replacement still resolves through reciprocal
        maintainer confirmation.
      </p>
      {user === undefined ? (
        <NothingToRepair>
          Sign in to edit the role records of your own repository announcement. Advanced repair never edits
          another author's event.
        </NothingToRepair>
      ) : !own || !resolved ? (
        <NothingToRepair>
          {stateReading === "read" || stateReading === "partly"
            ? "Your account has not published an announcement for this repository identifier, so there is nothing to repair here."
            : "Announcements are still loading. If your account has published one for this repository identifier, it will appear shortly."}
        </NothingToRepair>
      ) : (
        <>
          {publishedId === own.id && (
            <p
              ref={scrollHere}
              role="status"
              className="scroll-mt-20 rounded-md bg-open-soft px-3 py-2 text-sm"
            >
              Replacement published. The editor below now shows your updated announcement.
            </p>
          )}
          <AdvancedRepairEditor
            key={own.id}
            resolved={resolved}
            announcement={own}
            onPublished={(id) => publishedId$.next(id)}
          />
        </>
      )}
    </div>
  );
}

function NothingToRepair({ children }: { children: ReactNode }) {
  return <p className="rounded-lg border border-dashed p-6 text-center text-muted">{children}</p>;
}
