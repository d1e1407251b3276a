import { use$ } from "applesauce-react/hooks/use-$";
import { BrowserRouter, createPath, Link, useLocation } from "react-router";
import { pendingChanges } from "@/admin/membership/pending-changes";
import { LazyPart, useLazyPart } from "@/ui/lazy-part";
import { ErrorBoundary } from "./error-boundary";
import { SiteFooter } from "./header-and-footer/site-footer";
import { SiteHeader } from "./header-and-footer/site-header";
import { RepoLayoutPrefetcher } from "./routes/lazy-repository-pages";
import { AndroidBackButtonHandler, NativeLinkHandler } from "./routes/native-navigation";
import { AppRoutes } from "./routes/route-table";
import { ScrollToTopOnNavigate } from "./scroll-to-top";

const nothing = () => null;

/** Draws nothing, and begins to follow the changes as soon as its code is there. */
const changeFollower = new LazyPart(async () => {
  const { followPendingChanges } = await import("@/admin/membership/follow-changes");
  followPendingChanges();
  return nothing;
}, nothing);

function ChangeFollower() {
  const Follower = useLazyPart(changeFollower);
  return Follower && <Follower />; // while its code can't be fetched, what stands in for it tries again
}

/** Whoever changed the members of a repository hears on every page what became of it; hardly anybody ever did. */
function MembershipChanges() {
  return use$(pendingChanges).length > 0 && <ChangeFollower />;
}

/** When it fails, a link home takes its place until people go elsewhere, and the page below stays. */
function Header() {
  const wayHome = (
    <header className="border-b px-4 py-3">
      <Link to="/">Brambleport</Link>
    </header>
  );
  return (
    <ErrorBoundary address={createPath(useLocation())} fallback={wayHome}>
      <SiteHeader />
    </ErrorBoundary>
  );
}

/** When it fails, header and footer still lead elsewhere, and so does the way back. */
function Page() {
  return (
    <ErrorBoundary address={createPath(useLocation())}>
      {/* The footer begins below the window, so that it doesn't jump about while pages load. */}
      <main className="min-h-[calc(100dvh-3.5rem)]">
        <AppRoutes />
      </main>
    </ErrorBoundary>
  );
}

/**
 * The frame of every page. Addresses change at once rather than in a transition: those wait for every event that
 * arrives meanwhile, and what is in memory should show in the next frame.
 */
export function AppLayout() {
  return (
    <BrowserRouter useTransitions={false}>
      <NativeLinkHandler />
      <AndroidBackButtonHandler />
      <ScrollToTopOnNavigate />
      <RepoLayoutPrefetcher />
      <MembershipChanges />
      <Header />
      <Page />
      <SiteFooter />
    </BrowserRouter>
  );
}
