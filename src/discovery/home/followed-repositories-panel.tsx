/*
 * Fills the shared repository panel with the repositories that a person follows, and sets its
 * order, its heading and what it shows when there are none.
 */
import { Heart } from "lucide-react";
import { Link } from "react-router";
import { useUserPath } from "@/identity/names/use-verified-nip05";
import { newestFirst } from "@/repo/lists/repository-list-models";
import { useFollowedRepositories } from "../profile/pinned-and-followed";
import { RepositoryPanel } from "./repository-panel";

export function FollowedRepositoriesPanel({ pubkey }: { pubkey: string }) {
  // Both hooks are called in the middle of the props, yet run on each render like any others, so
  // neither may move behind a condition. The heading leads to the followed tab of the person's own
  // page.
  return (
    <RepositoryPanel
      heading={
        <Link
          to={`${useUserPath(pubkey)}?tab=followed`}
          className="inline-flex items-center gap-1.5 hover:text-accent"
        >
          <Heart className="size-4 text-muted" aria-hidden />
          Followed repositories
        </Link>
      }
      repositories={useFollowedRepositories(pubkey)}
      compare={newestFirst}
      many="repositories"
      placeholders={5}
      empty={
        <div className="flex flex-col items-center gap-1 py-6 text-center text-muted">
          <Heart className="mb-1 size-6 opacity-50" aria-hidden />
          <p className="font-medium text-ink">No followed repositories</p>
          <p className="text-sm">Follow repos to track their activity here</p>
        </div>
      }
    />
  );
}
