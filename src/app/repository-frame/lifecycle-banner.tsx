import { Archive, type LucideIcon, UserX } from "lucide-react";
import { Fragment, type ReactNode } from "react";
import { Link } from "react-router";
import { AdvancedRepairLink } from "@/admin/membership/advanced-repair-link";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveCopyOf } from "@/events/authority/resolve-repository";
import { canLeadOwnAgain, leadToFollow, mayBecomeLead, otherLeads } from "@/events/authority/succession";
import { UserLink, UserName } from "@/identity/people/user-link";
import { formatUnixTime } from "@/lib/date-text";
import { formatRelativeTime } from "@/lib/time-text";
import { maintainerPagePath } from "@/links/maintainer-page-path";
import { useIsCopyForProposals } from "./use-is-copy-for-proposals";

const READ_ONLY = "Its last signed snapshot remains available here as a read-only archive.";
const RESTARTED =
  "The current repository remains available, while earlier signed activity is retained as history from its previous lifecycle.";

interface RepoLifecycleBannerProps {
  repo: RepositoryView;
  basePath: string;
  visitor: string | undefined;
}

/** Tells when the selected maintainer ended the repository or began it anew, and when its lead is gone. */
export function RepoLifecycleBanner({ repo, basePath, visitor }: RepoLifecycleBannerProps) {
  const { coordinateStatus: status, coordinateStatusChangedAt: changedAt = 0 } = repo;
  const isOnlyForProposals = useIsCopyForProposals(repo, visitor);
  if (status === "redirect") return null;
  if (status === "active") {
    if (
      isOnlyForProposals === false &&
      visitor !== undefined &&
      canLeadOwnAgain(resolveCopyOf(repo, visitor))
    )
      return (
        <Banner
          icon={UserX}
          title={`Your own ${repo.identifier} still leads everybody here.`}
          text={
            <>
              You led a repository of this name before you joined this one, and can{" "}
              <AdvancedRepairLink basePath={basePath}>lead it again</AdvancedRepairLink>.
            </>
          }
        />
      );
    const successor = leadToFollow(repo, visitor);
    if (successor === undefined) return null;
    return (
      <Banner
        icon={UserX}
        title="Your copy of this repository still names its former lead."
        text={
          <>
            <UserLink pubkey={successor} variant="inline" /> leads it now.{" "}
            <AdvancedRepairLink basePath={basePath}>Name them as the lead</AdvancedRepairLink>, so that you
            keep your role whoever leaves.
          </>
        }
      />
    );
  }
  if (status === "unresolved") {
    return (
      <Banner
        icon={UserX}
        title="The lead maintainer of this repository can't be found."
        text={
          <>
            What <UserLink pubkey={repo.selectedMaintainer} variant="inline" /> announced of it is shown;
            nobody is confirmed as a maintainer. <WayOn repo={repo} basePath={basePath} visitor={visitor} />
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
      text={
        status === "restarted" ? (
          RESTARTED
        ) : (
          <>
            {READ_ONLY} <WayOn repo={repo} basePath={basePath} visitor={visitor} />
          </>
        )
      }
    />
  );
}

/** Who leads the repository now, and how a former maintainer can carry it on. */
function WayOn({ repo, basePath, visitor }: RepoLifecycleBannerProps) {
  if (repo.leadResolution.leadMaintainer !== undefined) return null;
  return (
    <>
      {otherLeads(repo, visitor).map((pubkey) => (
        <Fragment key={pubkey}>
          <UserName pubkey={pubkey} /> leads{" "}
          <Link to={maintainerPagePath(repo, pubkey)} className="text-accent underline">
            another copy
          </Link>
          .{" "}
        </Fragment>
      ))}
      {mayBecomeLead(repo, visitor) && (
        <>
          You were a maintainer:{" "}
          <AdvancedRepairLink basePath={basePath}>carry the repository on</AdvancedRepairLink>.
        </>
      )}
    </>
  );
}

function Banner({ icon: Icon, title, text }: { icon: LucideIcon; title: ReactNode; text: ReactNode }) {
  return (
    <div role="status" className="border-b bg-warning-soft text-sm">
      <div className="mx-auto flex max-w-[1280px] gap-3 px-4 py-2.5">
        <Icon className="mt-0.5 size-4 shrink-0 text-warning" aria-hidden />
        <div className="min-w-0">
          <p className="font-semibold">{title}</p>
          <p className="text-muted">{text}</p>
        </div>
      </div>
    </div>
  );
}
