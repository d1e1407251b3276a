import { useEffect } from "react";
import { useLocation } from "react-router";
import { DOCUMENTATION_LINKS } from "@/device/documentation-links";
import { PageHead } from "@/ui/page-head";

interface DocsRedirect {
  path: string;
  destination: string;
  /** Sections that moved to a page of their own, by the hash that used to name them. */
  fragmentDestinations?: ReadonlyMap<string, string>;
}

export const DOCS_REDIRECTS: readonly DocsRedirect[] = [
  {
    path: "/tavrel",
    destination: DOCUMENTATION_LINKS.install,
    fragmentDestinations: new Map([
      ["#contributor", `${DOCUMENTATION_LINKS.quickstart}#contributor`],
      ["#maintainer", `${DOCUMENTATION_LINKS.quickstart}#maintainer`],
    ]),
  },
  { path: "/install", destination: DOCUMENTATION_LINKS.install },
  { path: "/quick-start", destination: DOCUMENTATION_LINKS.quickstart },
  { path: "/docs/*", destination: DOCUMENTATION_LINKS.brambleport },
];

function documentationAddress(
  { destination, fragmentDestinations }: Omit<DocsRedirect, "path">,
  location: { search: string; hash: string },
): string {
  const target = new URL(fragmentDestinations?.get(location.hash) ?? destination);
  target.search = location.search;
  if (target.hash === "") target.hash = location.hash;
  return target.href;
}

export function DocsMovedPage({ destination, fragmentDestinations }: Omit<DocsRedirect, "path">) {
  const target = documentationAddress({ destination, fragmentDestinations }, useLocation());

  useEffect(() => {
    window.location.replace(target);
  }, [target]);

  return (
    <div className="mx-auto max-w-xl px-4 py-16 text-center">
      <PageHead title="Documentation has moved" />
      <h1 className="text-xl font-semibold">Documentation has moved</h1>
      <p className="mt-2 text-muted">
        Taking you to{" "}
        <a className="text-accent underline" href={target}>
          {new URL(target).host}
        </a>
        .
      </p>
    </div>
  );
}
