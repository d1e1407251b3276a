import { createRoutesFromElements, matchPath, Route, useLocation, useRoutes } from "react-router";
import { isSomebodyRemembered } from "@/identity/accounts/saved-accounts";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { parseRepositoryPath } from "@/links/repository-path";
import { LazyPart, useLazyPart } from "@/ui/lazy-part";
import { LoadingMessage } from "@/ui/loading-message";
import { DOCS_REDIRECTS, DocsMovedPage } from "./docs-redirects";
import { preloadRepositoryPage, RepoLayoutRoute } from "./lazy-repository-pages";
import { legacyDestination } from "./legacy-paths";
import { LegacyRedirect } from "./legacy-redirect";

const landingPage = new LazyPart(async () => (await import("@/discovery/home/landing-page")).LandingPage);
const directoryPage = new LazyPart(
  async () => (await import("@/discovery/search/directory-page")).RepositoryDirectoryPage,
);
const settingsPage = new LazyPart(async () => (await import("@/settings/settings-page")).SettingsPage);
const outboxPage = new LazyPart(async () => (await import("@/delivery/outbox-page")).OutboxPage);
const notificationsPage = new LazyPart(
  async () => (await import("@/notifications/notifications-page")).NotificationsPage,
);
const notificationVersionsPage = new LazyPart(
  async () => (await import("@/notifications/versions/notification-versions-page")).NotificationVersionsRoute,
);
const identifierPage = new LazyPart(
  async () => (await import("@/discovery/identifier-router/nip19-page")).Nip19Page,
);

const aboutPage = new LazyPart(async () => (await import("@/discovery/about/about-page")).AboutPage);
const socialCardPage = new LazyPart(
  async () => (await import("@/discovery/about/og-preview-page")).OgPreviewPage,
);
const coordinatorPage = new LazyPart(
  async () => (await import("@/ci/coordinators/coordinator-page")).CoordinatorPage,
);
const providerPage = new LazyPart(async () => (await import("@/ci/providers/provider-page")).ProviderPage);

const relayPage = new LazyPart(async () => (await import("@/discovery/relay-page/relay-page")).RelayPage);
const homeDashboard = new LazyPart(
  async () => (await import("@/discovery/home/home-dashboard")).HomeDashboard,
);

/** The dashboard of whoever is signed in, and for everybody else what this is. */
function HomeRoute() {
  return <LazyPage part={useActivePubkey() === undefined ? landingPage : homeDashboard} />;
}

function LazyPage({ part }: { part: LazyPart<object> }) {
  const Page = useLazyPart(part);
  return Page ? <Page /> : <LoadingMessage message="Loading…" />;
}

/** What has no row of its own names a repository, perhaps in the form of an earlier version. */
function RepositoryPages() {
  const { pathname, search, hash } = useLocation();
  const moved = legacyDestination(pathname, search, hash);
  return moved ? <LegacyRedirect destination={moved} search={search} hash={hash} /> : <RepoLayoutRoute />;
}

/**
 * Fetches the page of an address while the client is still starting; done when it can be drawn. `eventsTaken` is done
 * when the event store has what was found before.
 */
export async function preloadPage(pathname: string, eventsTaken: Promise<unknown>): Promise<void> {
  if (pathname === "/" && isSomebodyRemembered()) await homeDashboard.load();
  else if (pathname === "/" || pathname === "/landing") await landingPage.load();
  else if (pathname === "/search") await directoryPage.load();
  else if (parseRepositoryPath(pathname)) await preloadRepositoryPage(pathname, eventsTaken);
  else if (matchPath("/:nip19", pathname)) await identifierPage.load();
}

const ROUTES = createRoutesFromElements(
  <>
    <Route path="/" element={<HomeRoute />} />
    <Route path="/landing" element={<LazyPage part={landingPage} />} />
    <Route path="/search" element={<LazyPage part={directoryPage} />} />
    <Route path="/settings" element={<LazyPage part={settingsPage} />} />
    <Route path="/outbox" element={<LazyPage part={outboxPage} />} />
    <Route path="/notifications/diagnostics" element={<LazyPage part={notificationVersionsPage} />} />
    <Route path="/notifications" element={<LazyPage part={notificationsPage} />} />
    {DOCS_REDIRECTS.map(({ path, ...redirect }) => (
      <Route key={path} path={path} element={<DocsMovedPage {...redirect} />} />
    ))}
    <Route path="/about" element={<LazyPage part={aboutPage} />} />
    <Route path="/og-preview" element={<LazyPage part={socialCardPage} />} />
    <Route path="/relay/:relaySegment" element={<LazyPage part={relayPage} />} />
    <Route path="/coordinator/:coordinatorIdentifier" element={<LazyPage part={coordinatorPage} />} />
    <Route path="/provider/:providerIdentifier" element={<LazyPage part={providerPage} />} />
    <Route path="/repos" element={<RepositoryPages />} />
    <Route path="/:nip19" element={<LazyPage part={identifierPage} />} />
    <Route path="/*" element={<RepositoryPages />} />
  </>,
);

export function AppRoutes() {
  // A path with a line break, which names of files may hold, matches no row at all.
  return useRoutes(ROUTES) ?? <RepositoryPages />;
}
