/*
 * Wraps the full about box in a page with its title and preview data, all taken from the
 * repository context.
 */
import { useProfile } from "@/identity/people/use-profile";
import { PageHead } from "@/ui/page-head";
import { useRepoContext } from "../repo-context";
import { RepoAboutBox } from "./about-box";

export function RepoAboutPage() {
  const { pubkey, repo } = useRepoContext();
  // The profile can be undefined, hence the optional picture below. An empty description falls
  // back to a general text.
  const owner = useProfile(pubkey);
  return (
    <div className="mx-auto max-w-[1280px] px-4 py-5">
      <PageHead
        title={`${repo.name} - about`}
        description={repo.description || "Repository details"}
        image={owner?.picture}
        imageText={repo.name}
      />
      <div className="max-w-3xl">
        <h1 className="sr-only">About {repo.name}</h1>
        <RepoAboutBox repo={repo} variant="full" />
      </div>
    </div>
  );
}
