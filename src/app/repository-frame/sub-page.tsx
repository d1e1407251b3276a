/*
 * Looks up the route's entry in `SUB_PAGES` and shows its page, for which a repository context
 * must already be in place.
 */
import { Suspense } from "react";
import type { RepoSubPageName, RepoSubPageRoute } from "@/links/repository-sub-page";
import { useRepoContext } from "@/repo/repo-context";
import { useLazyPart } from "@/ui/lazy-part";
import { SubPagePlaceholder } from "./sub-page-placeholder";
import { SUB_PAGES } from "./sub-pages";

function PrivateRepoFeatureUnavailable() {
  return (
    <div className="mx-auto max-w-xl px-4 py-16 text-center">
      <h1 className="text-lg font-semibold">Unavailable for private repos</h1>
      <p className="mt-2 text-muted">
        This feature is disabled until it can operate entirely through the repository's private service
        relays.
      </p>
    </div>
  );
}

/** The page that the address names, within the repository that `RepoContext` holds. */
export function RepoSubPage<Name extends RepoSubPageName>({ route }: { route: RepoSubPageRoute<Name> }) {
  const { isPrivate } = useRepoContext().itemRelays;
  const { part, publicOnly } = SUB_PAGES[route.subPage];
  // Called before the private test to keep the order of hooks, so even a page that is then
  // withheld goes through it.
  const Page = useLazyPart(part);
  if (publicOnly && isPrivate) return <PrivateRepoFeatureUnavailable />;
  const placeholder = <SubPagePlaceholder route={route} />;
  // The placeholder covers two waits: here for the page's code, and below, as the `Suspense`
  // fallback, for whatever the page itself suspends on.
  if (!Page) return placeholder;
  return (
    <Suspense fallback={placeholder}>
      <Page route={route} />
    </Suspense>
  );
}
