import { Hammer } from "lucide-react";
import { Link, Route, Routes } from "react-router";
import { PageHead } from "@/ui/page-head";
import { DOCS_REDIRECTS, DocsMovedPage } from "./docs-redirects";

/** Holds the place of a page that is still to come. */
function PageToCome({ title }: { title: string }) {
  return (
    <div className="mx-auto max-w-xl px-4 py-16 text-center">
      <PageHead title={title} />
      <Hammer aria-hidden className="mx-auto size-8 text-muted" />
      <h1 className="mt-4 text-xl font-semibold">{title}</h1>
      <p className="mt-2 text-muted">This page is not built yet.</p>
      <Link className="mt-4 inline-block text-accent underline" to="/">
        Go to the start page
      </Link>
    </div>
  );
}

export function AppRoutes() {
  return (
    <Routes>
      <Route path="/" element={<PageToCome title="Home" />} />
      <Route path="/landing" element={<PageToCome title="Landing page" />} />
      <Route path="/search" element={<PageToCome title="Browse repositories" />} />
      <Route path="/settings" element={<PageToCome title="Settings" />} />
      <Route path="/outbox" element={<PageToCome title="Outbox" />} />
      <Route path="/notifications/diagnostics" element={<PageToCome title="Notification versions" />} />
      <Route path="/notifications" element={<PageToCome title="Notifications" />} />
      {DOCS_REDIRECTS.map(({ path, ...redirect }) => (
        <Route key={path} path={path} element={<DocsMovedPage {...redirect} />} />
      ))}
      <Route path="/about" element={<PageToCome title="About" />} />
      <Route path="/og-preview" element={<PageToCome title="Social card" />} />
      <Route path="/relay/:relaySegment" element={<PageToCome title="Relay" />} />
      <Route path="/coordinator/:coordinatorIdentifier" element={<PageToCome title="CI coordinator" />} />
      <Route path="/provider/:providerIdentifier" element={<PageToCome title="CI provider" />} />
      <Route path="/:nip19" element={<PageToCome title="Identifier" />} />
      <Route path="/*" element={<PageToCome title="Repository" />} />
    </Routes>
  );
}
