import { use$ } from "applesauce-react/hooks";
import { LoaderCircle, LockKeyhole, type LucideIcon, SearchX, UserX, WifiOff } from "lucide-react";
import type { ReactNode } from "react";
import { Link } from "react-router";
import { privateGitRelayListState, retryPrivateGitRelayList } from "@/git/access/private-relay-session";
import { useAuthModal } from "@/identity/sign-in/auth-modal-context";
import { Button } from "@/ui/controls/button";
import { RetryControls } from "@/ui/feedback/retry-controls";
import type { RecoveryState } from "@/ui/feedback/use-auto-retry";
import { PageHead } from "@/ui/page-head";

/** Says in place of a repository why it can't be shown, and what can be done about it. */
function StatusPage({
  icon: Icon,
  title,
  children,
  actions,
}: {
  icon: LucideIcon;
  title: string;
  children: ReactNode;
  actions: ReactNode;
}) {
  return (
    <div className="mx-auto flex min-h-[50dvh] max-w-lg flex-col items-center justify-center gap-3 px-4 py-12 text-center">
      <PageHead title={title} />
      <Icon className="size-8 text-muted" aria-hidden />
      <h1 className="text-xl font-semibold">{title}</h1>
      <div className="space-y-3 text-muted [overflow-wrap:anywhere]">{children}</div>
      <div className="mt-2 flex flex-wrap justify-center gap-2">{actions}</div>
    </div>
  );
}

function BackToRepositories() {
  return (
    <Button variant="outline" asChild>
      <Link to="/">Back to repositories</Link>
    </Button>
  );
}

export function ReviewPrivateServices() {
  return (
    <Button variant="outline" asChild>
      <Link to="/settings">Review Private Git services</Link>
    </Button>
  );
}

export function PrivateRepoUnavailablePage({ reason }: { reason: string }) {
  const { status, generation } = use$(privateGitRelayListState);
  const { openAuthModal } = useAuthModal();
  return (
    <StatusPage
      icon={LockKeyhole}
      title="Private repository unavailable"
      actions={
        <>
          {status === "logged-out" ? (
            <Button onClick={() => openAuthModal("sign-in")}>Log in</Button>
          ) : (
            <Button busy={status === "loading"} onClick={() => retryPrivateGitRelayList(generation)}>
              Retry now
            </Button>
          )}
          <ReviewPrivateServices />
        </>
      }
    >
      <p>
        {reason || "Private discovery did not complete safely, so Brambleport did not try public relays."}
      </p>
    </StatusPage>
  );
}

/** Nothing to see for a second: most look-ups end before. */
export function ResolvingIdentityPage({ nip05 }: { nip05: string }) {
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

const LOOKUP_FAILURES: Readonly<Record<string, string>> = {
  timeout: "The lookup timed out. The domain may be slow or unreachable.",
  network:
    "A network error occurred. Check your connection and that the domain's /.well-known/nostr.json is accessible.",
};

interface IdentityLookupErrorPageProps {
  nip05: string;
  reason: string;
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
