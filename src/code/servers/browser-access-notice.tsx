/*
 * Renders a notice that lists clone URLs and explains why the page can't show them, in one of two
 * wordings. One flag, worked out from the URLs, picks the heading, the explanation and the closing
 * advice together. The component keeps no state and does not test whether a URL is readable, so
 * the caller has to decide when the notice applies.
 */
import { TriangleAlert } from "lucide-react";
import { npubEncode } from "nostr-tools/nip19";
import type { ReactNode } from "react";
import { HASHTREE_GIT_VIEWER_URL, HASHTREE_PROJECT_URL, PRODUCT_WEB_URL } from "@/device/built-in-services";
import { cloneUrlProtocolLabel, usesOnlyHtreeUrls } from "@/links/clone-url-text";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";

/** Stands in place of a git page when no browser can read from any of the repository's clone URLs. */
export function BrowserAccessNotice({
  cloneUrls,
  context,
  className,
  pubkey,
  identifier,
}: {
  /**
   * Each URL doubles as the React key of its row, so the list should hold no duplicates. An empty
   * list still renders the notice, with nothing under the list heading.
   */
  cloneUrls: readonly string[];
  /** What the page would show, for a sentence: "commit history". */
  context?: string | undefined;
  /**
   * Merged after the built-in classes of the outer section, so a caller can adjust the spacing
   * from outside.
   */
  className?: string;
  /** The owner. */
  pubkey?: string;
  /**
   * The viewer link needs this and `pubkey`; if either is missing or empty, the closing paragraph
   * is left out. It is percent-encoded in the link, so "a/b" becomes "a%2Fb" and stays a single
   * path segment.
   */
  identifier?: string;
}) {
  // Computed once because the parts below must agree: with hashtree the badges read "HTREE" and
  // the advice about an HTTPS mirror disappears, otherwise each badge names the protocol of its
  // own URL.
  const isHashtree = usesOnlyHtreeUrls(cloneUrls);
  return (
    <section
      className={mergeClassNames(
        "flex gap-3 rounded-lg border border-warning/40 bg-surface p-4 max-sm:flex-col sm:p-5",
        className,
      )}
    >
      <TriangleAlert className="mt-0.5 size-5 shrink-0 text-warning" aria-hidden />
      <div className="flex min-w-0 flex-1 flex-col gap-4">
        {isHashtree ? (
          <div>
            <h2 className="text-lg font-semibold">Repository uses hashtree protocol</h2>
            <p className="mt-1 text-muted">
              This app cannot access {context ? `the ${context}` : "repositories"} served over the{" "}
              <OutsideLink to={HASHTREE_PROJECT_URL}>hashtree</OutsideLink> protocol directly, but you can
              view it in a supporting client.
            </p>
          </div>
        ) : (
          <div>
            <h2 className="text-lg font-semibold">
              Browser can't access {context ? `the ${context}` : "this repository"}
            </h2>
            <p className="mt-1 text-muted">
              All clone URLs use SSH or other non-HTTP protocols which can only be accessed with a native git
              client — browsers cannot fetch them directly.
            </p>
          </div>
        )}
        <div>
          <h3 className="text-sm font-medium">{isHashtree ? "Clone URLs" : "Incompatible URLs"}</h3>
          <ul className="mt-2 space-y-1.5">
            {cloneUrls.map((url) => (
              <li key={url} className="flex items-baseline gap-2">
                <Badge variant="secondary">{isHashtree ? "HTREE" : cloneUrlProtocolLabel(url)}</Badge>
                <code className="min-w-0 font-mono text-sm">{url}</code>
              </li>
            ))}
          </ul>
        </div>
        {!isHashtree && (
          <p className="text-sm text-muted">
            To view this repo on the web, the maintainer needs to add an HTTPS-accessible mirror (e.g. on
            GitHub, Gitea, or a Grasp server). <OutsideLink to={PRODUCT_WEB_URL}>Learn more</OutsideLink>
          </p>
        )}
        {isHashtree && pubkey && identifier && (
          <p className="text-sm text-muted">
            You can view this repository on{" "}
            <OutsideLink
              to={`${HASHTREE_GIT_VIEWER_URL}/#/${npubEncode(pubkey)}/${encodeURIComponent(identifier)}`}
            >
              {new URL(HASHTREE_GIT_VIEWER_URL).host}
            </OutsideLink>
            .
          </p>
        )}
      </div>
    </section>
  );
}

/**
 * Opens in a new tab, so the page behind the notice stays as it is. `noreferrer` keeps the address
 * of this page from the target and also gives it no `window.opener`.
 */
function OutsideLink({ to, children }: { to: string; children: ReactNode }) {
  return (
    <a href={to} target="_blank" rel="noreferrer" className="text-accent underline underline-offset-2">
      {children}
    </a>
  );
}
