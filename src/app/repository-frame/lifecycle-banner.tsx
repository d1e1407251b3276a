import { Archive, type LucideIcon, UserX } from "lucide-react";
import type { ReactNode } from "react";
import type { RepositoryView } from "@/events/authority/repository-view";
import { UserLink } from "@/identity/people/user-link";
import { formatUnixTime } from "@/lib/date-text";
import { formatRelativeTime } from "@/lib/time-text";

const READ_ONLY = "Its last signed snapshot remains available here as a read-only archive.";
const RESTARTED =
  "The current repository remains available, while earlier signed activity is retained as history from its previous lifecycle.";

/** Tells when the selected maintainer ended the repository or began it anew, and when its lead is gone. */
export function RepoLifecycleBanner({ repo }: { repo: RepositoryView }) {
  const { coordinateStatus: status, coordinateStatusChangedAt: changedAt = 0 } = repo;
  if (status === "active" || status === "redirect") return null;
  if (status === "unresolved") {
    return (
      <Banner
        icon={UserX}
        title="The lead maintainer of this repository can't be found."
        text={
          <>
            What <UserLink pubkey={repo.selectedMaintainer} variant="inline" /> announced of it is shown;
            nobody is confirmed as a maintainer.
          </>
        }
      />
    );
  }
  const when = formatRelativeTime(changedAt, { addSuffix: true });
  return (
    <Banner
      icon={Archive}
      title={
        <>
          <UserLink pubkey={repo.selectedMaintainer} variant="inline" />
          {status === "deleted" && (
            <>
              {" / "}
              <code className="font-mono">{repo.identifier}</code>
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
        </>
      }
      text={status === "restarted" ? RESTARTED : READ_ONLY}
    />
  );
}

function Banner({ icon: Icon, title, text }: { icon: LucideIcon; title: ReactNode; text: ReactNode }) {
  return (
    <div role="status" className="border-b bg-warning-soft text-sm">
      <div className="mx-auto flex max-w-[1280px] gap-3 px-4 py-2.5">
        <Icon className="mt-0.5 size-4 shrink-0 text-warning" aria-hidden />
        <div className="min-w-0">
          <p className="font-medium">{title}</p>
          <p className="text-muted">{text}</p>
        </div>
      </div>
    </div>
  );
}
