import { memo } from "react";
import type { RepositoryView } from "@/events/authority/repository-view";
import { RepoAboutBox } from "@/repo/about/about-box";
import { LatestReleaseCard } from "./latest-release-card";

/** Beside the files of the repository's root: what it is, and where to get it. */
export const RepoCodeSidebar = memo(function RepoCodeSidebar({ repo }: { repo: RepositoryView }) {
  return (
    <aside className="flex min-w-0 flex-col gap-4">
      <RepoAboutBox repo={repo} variant="sidebar" />
      <LatestReleaseCard />
    </aside>
  );
});
