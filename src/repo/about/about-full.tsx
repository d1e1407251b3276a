/*
 * Lays out everything about a repository at full width, from the description down to the clone
 * URLs and the actions on its announcements. It holds no state and reads no context itself: the
 * repository and the ready clone URL come in as props, and the sections are those of the sidebar
 * without `compact`.
 */
import type { RepositoryView } from "@/events/authority/repository-view";
import { getRepoUpstreams } from "@/events/repository/upstreams";
import { AboutSection, Topics } from "./about-section";
import { contributorsOf, ownAnnouncementOf } from "./about-text";
import { AnnouncementActions } from "./announcement-actions";
import { NostrCloneUrlField, RawGitUrlList, RawGitUrlsHeading } from "./clone-urls";
import { MaintainersSection } from "./invited-maintainers";
import { RelaySections, RepoForkOfList, WebUrls } from "./relay-and-server-lists";

/** The body of the about page. */
export function RepoAboutFull({ repo, nostrUrl }: { repo: RepositoryView; nostrUrl: string }) {
  // Upstreams are read from this announcement alone; without it the list is empty.
  const ownAnnouncement = ownAnnouncementOf(repo);
  // Headings that are written here need their own check, or "Website" would stand above nothing.
  // "Clone" needs none, because the nostr URL is always there, even when no raw git URL is.
  return (
    <div className="space-y-5">
      {repo.description !== "" && (
        <p className="bidi-paragraphs text-lg whitespace-pre-line [overflow-wrap:anywhere]">
          {repo.description}
        </p>
      )}
      <RepoForkOfList upstreams={ownAnnouncement ? getRepoUpstreams(ownAnnouncement) : []} />
      <Topics labels={repo.labels} />
      {repo.webUrls.length > 0 && (
        <AboutSection title="Website">
          <WebUrls urls={repo.webUrls} />
        </AboutSection>
      )}
      <MaintainersSection repo={repo} />
      <RelaySections repo={repo} />
      <AboutSection title="Clone">
        <div className="space-y-4">
          <NostrCloneUrlField url={nostrUrl} />
          {repo.cloneUrls.length > 0 && (
            <div>
              <RawGitUrlsHeading />
              <RawGitUrlList repo={repo} contributorOf={contributorsOf(repo.cloneUrlProvenance)} />
            </div>
          )}
        </div>
      </AboutSection>
      <AnnouncementActions repo={repo} />
    </div>
  );
}
