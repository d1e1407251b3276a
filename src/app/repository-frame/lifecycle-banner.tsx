import { Archive } from "lucide-react";
import type { RepositoryView } from "@/events/authority/repository-view";
import { UserLink } from "@/identity/people/user-link";
import { formatRelativeTime, formatUnixTime } from "@/lib/time-text";

const READ_ONLY = "Its last signed snapshot remains available here as a read-only archive.";
const RESTARTED =
  "The current repository remains available, while earlier signed activity is retained as history from its previous lifecycle.";

/** Tells when the selected maintainer ended the repository, or began it anew. */
export function RepoLifecycleBanner({ repo }: { repo: RepositoryView }) {
  const { coordinateStatus: status, coordinateStatusChangedAt: changedAt = 0 } = repo;
  if (status !== "archived" && status !== "deleted" && status !== "restarted") return null;
  const when = formatRelativeTime(changedAt, { addSuffix: true });
  return (
    <div role="status" className="border-b bg-warning-soft text-sm">
      <div className="mx-auto flex max-w-[1280px] gap-3 px-4 py-2.5">
        <Archive className="mt-0.5 size-4 shrink-0 text-warning" aria-hidden />
        <div className="min-w-0">
          <p className="font-medium">
            <UserLink pubkey={repo.selectedMaintainer} variant="inline" />
            {status === "deleted" && (
              <>
                {" / "}
                <code className="font-mono">{repo.dTag}</code>
              </>
            )}{" "}
            {status} this repository
            {when && (
              <>
                {" "}
                <time title={formatUnixTime(changedAt, "PPpp") ?? undefined}>{when}</time>
              </>
            )}
            .
          </p>
          <p className="text-muted">{status === "restarted" ? RESTARTED : READ_ONLY}</p>
        </div>
      </div>
    </div>
  );
}
