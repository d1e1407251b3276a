/*
 * Full pages for the times when there is no repository to show: its owner's identity is still
 * being looked up, doesn't exist or couldn't be looked up, or the path has no known form. They
 * only display what they are given. Retrying is governed by the `recovery` state that the caller
 * passes in.
 */
import { LoaderCircle, SearchX, UserX, WifiOff } from "lucide-react";
import { Link } from "react-router";
import { Button } from "@/ui/controls/button";
import { RetryControls } from "@/ui/feedback/retry-controls";
import type { RecoveryState } from "@/ui/feedback/use-auto-retry";
import { StatusPage } from "@/ui/status-page";

/**
 * `asChild` gives the button's look to the link itself, so that no link is nested in a button.
 */
function BackToRepositories() {
  return (
    <Button variant="outline" asChild>
      <Link to="/">Back to repositories</Link>
    </Button>
  );
}

/** Nothing to see for a second: most look-ups end before. */
export function ResolvingIdentityPage({ nip05 }: { nip05: string }) {
  // The fill mode `both` holds the first frame of the fade during the delay of 1000 ms; without it
  // the page would show at once and then fade in. It is fully visible after 1300 ms.
  return (
    <div
      role="status"
      className="flex min-h-[50dvh] animate-fade-in flex-col items-center justify-center gap-2 p-6 text-center [animation-delay:1000ms] [animation-duration:300ms] [animation-fill-mode:both]"
    >
      <LoaderCircle className="size-6 animate-spin text-muted" aria-hidden />
      <p className="font-medium">Resolving identity</p>
      <p className="text-muted">Looking up {nip05}…</p>
    </div>
  );
}

export function IdentityNotFoundPage({ nip05 }: { nip05: string }) {
  return (
    <StatusPage icon={UserX} title="Identity not found" actions={<BackToRepositories />}>
      <p>
        The NIP-05 address <strong className="text-ink">{nip05}</strong> could not be found. Make sure the
        address is correct and the domain's <code className="font-mono">/.well-known/nostr.json</code> is
        reachable.
      </p>
    </StatusPage>
  );
}

/**
 * Keyed by the `reason` of a failed look-up. The type promises a string for any key, but a reason
 * other than `timeout` or `network` gives `undefined`, which is why the page falls back to a
 * general sentence.
 */
const LOOKUP_FAILURES: Readonly<Record<string, string>> = {
  timeout: "The lookup timed out. The domain may be slow or unreachable.",
  network:
    "A network error occurred. Check your connection and that the domain's /.well-known/nostr.json is accessible.",
};

interface IdentityLookupErrorPageProps {
  nip05: string;
  reason: string;
  /**
   * Comes from the caller, which owns the retries; the page only draws their controls.
   */
  recovery: RecoveryState;
}

export function IdentityLookupErrorPage({ nip05, reason, recovery }: IdentityLookupErrorPageProps) {
  return (
    <StatusPage icon={WifiOff} title="Failed to resolve identity" actions={<BackToRepositories />}>
      <p>Could not look up {nip05}.</p>
      <p>{LOOKUP_FAILURES[reason] ?? "An unexpected error occurred while looking up the NIP-05 address."}</p>
      <div className="flex justify-center">
        <RetryControls recovery={recovery} />
      </div>
    </StatusPage>
  );
}

export function RepoPathNotFoundPage({ path }: { path: string }) {
  return (
    <StatusPage icon={SearchX} title="Page not found" actions={<BackToRepositories />}>
      <p>{path} doesn't match a known repository URL format.</p>
    </StatusPage>
  );
}
