/*
 * Shows what a repository is about, either as a compact box beside the code or as the body of a
 * page. RepoAboutBox builds the nostr clone URL and hands it with the repository to the layout
 * that the variant asks for. The sidebar layout is defined here and links to the about page for
 * the rest, while the full one is imported. Both need the repository context around them, which
 * supplies the NIP-05 name and the base path.
 */
import { Settings } from "lucide-react";
import { useMemo } from "react";
import { Link } from "react-router";
import type { RepositoryView } from "@/events/authority/repository-view";
import { getRepoUpstreams } from "@/events/repository/upstreams";
import { buildNostrCloneUrl } from "@/links/nostr-clone-url";
import { Button } from "@/ui/controls/button";
import { useRepoContext } from "../repo-context";
import { useOwnRights } from "../use-own-rights";
import { RepoAboutFull } from "./about-full";
import { Topics } from "./about-section";
import { ownAnnouncementOf } from "./about-text";
import { AnnouncementEventsButton, AnnouncementShareMenu } from "./announcement-actions";
import { ClonePopover } from "./clone-urls";
import { MaintainersSection } from "./invited-maintainers";
import { OtherGitServersList, RelaySections, RepoForkOfList, WebUrls } from "./relay-and-server-lists";

interface RepoAboutBoxProps {
  repo: RepositoryView;
  /** "sidebar" stands beside the code, "full" is a page. */
  variant: "sidebar" | "full";
}

/** What a visitor wants to know of a repository, and how to get its code. */
export function RepoAboutBox({ repo, variant }: RepoAboutBoxProps) {
  const { nip05 } = useRepoContext();
  // Built again only when the repository object or the name changes. The memo compares the
  // repository by identity, so a new object with equal content also builds it anew.
  const nostrUrl = useMemo(
    () => buildNostrCloneUrl(repo.selectedMaintainer, repo.identifier, repo.relays, nip05),
    [repo, nip05],
  );
  // The capital letter matters: JSX takes a lower-case tag for an HTML element. Both layouts must
  // accept the same two props. Switching the variant mounts a different component, so state inside
  // the old one is lost.
  const About = variant === "sidebar" ? RepoAboutSidebar : RepoAboutFull;
  return <About repo={repo} nostrUrl={nostrUrl} />;
}

function RepoAboutSidebar({ repo, nostrUrl }: { repo: RepositoryView; nostrUrl: string }) {
  const { basePath } = useRepoContext();
  // This decides only whether the link to the settings is drawn.
  const rights = useOwnRights();
  // May be missing. Then the list of upstreams is empty and there is no share menu, while the rest
  // of the box still shows.
  const ownAnnouncement = ownAnnouncementOf(repo);
  // Description and websites are checked for emptiness here, whereas Topics draws nothing by
  // itself when there are no labels. In the footer, two or more discovered announcements bring the
  // button for all of them. With one or none, the share menu appears, provided there is an own
  // announcement.
  return (
    <div className="space-y-3">
      <ClonePopover nostrUrl={nostrUrl} repo={repo} />
      <section className="rounded-lg border bg-surface" aria-labelledby="about-box-heading">
        <div className="space-y-3 p-4">
          <h2 id="about-box-heading" className="text-base font-semibold">
            About
          </h2>
          {repo.description !== "" && (
            <p className="bidi-paragraphs text-sm whitespace-pre-line [overflow-wrap:anywhere]">
              {repo.description}
            </p>
          )}
          {repo.webUrls.length > 0 && <WebUrls urls={repo.webUrls} />}
          <RepoForkOfList upstreams={ownAnnouncement ? getRepoUpstreams(ownAnnouncement) : []} compact />
          <MaintainersSection repo={repo} compact />
          <Topics labels={repo.labels} compact />
          <RelaySections repo={repo} compact />
          <OtherGitServersList urls={repo.additionalGitServerUrls} />
        </div>
        <div className="flex items-center gap-1 border-t py-1 pr-1.5 pl-4 text-muted">
          <Link to={`${basePath}/about`} className="touch-target mr-auto text-sm text-accent hover:underline">
            Show more
          </Link>
          {rights.settings && (
            <Button variant="ghost" size="icon" asChild>
              <Link to={`${basePath}/settings`} title="Edit settings" aria-label="Edit settings">
                <Settings aria-hidden />
              </Link>
            </Button>
          )}
          {repo.discoveredAnnouncements.length > 1 ? (
            <AnnouncementEventsButton repo={repo} />
          ) : (
            ownAnnouncement && <AnnouncementShareMenu event={ownAnnouncement} />
          )}
        </div>
      </section>
    </div>
  );
}
