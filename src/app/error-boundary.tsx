import { Component, type ErrorInfo, type ReactNode, useState } from "react";
import { Button } from "@/ui/controls/button";
import { isSiteInReach } from "@/ui/lazy-part";
import { isChunkLoadError, reloadOncePerBuild } from "./reload-after-deploy";

interface ErrorBoundaryProps {
  children: ReactNode;
  /** Shown in place of the error page, and of the empty one. */
  fallback?: ReactNode;
  /** Where people are: what failed at one address is over at the next one. */
  address?: string;
}

/** "caught" shows an empty page: it may be about to reload. */
type ErrorBoundaryState = { address?: string | undefined } & (
  | { stage: "fine" }
  | { stage: "caught" | "failed"; error: unknown }
);

/** Catches what goes wrong while drawing. One stands outside every provider, so its page needs none. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, ErrorBoundaryState> {
  override state: ErrorBoundaryState = { stage: "fine", address: this.props.address };

  static getDerivedStateFromProps(
    { address }: ErrorBoundaryProps,
    state: ErrorBoundaryState,
  ): ErrorBoundaryState | null {
    return address === state.address ? null : { stage: "fine", address };
  }

  static getDerivedStateFromError(error: unknown): ErrorBoundaryState {
    return { stage: "caught", error };
  }

  override async componentDidCatch(error: unknown, info: ErrorInfo): Promise<void> {
    // While the server is asked, people may go elsewhere.
    const isShown = () => this.state.stage === "caught" && this.state.error === error;
    // Without its server the browser would show its own page in place of this one.
    if (isChunkLoadError(error) && (await isSiteInReach()) && isShown() && reloadOncePerBuild()) return;
    console.error("Error caught by ErrorBoundary:", error, info);
    if (isShown()) this.setState({ stage: "failed", error });
  }

  private readonly handleReset = async () => {
    const { state } = this;
    const isMissingPart = state.stage === "failed" && isChunkLoadError(state.error);
    // Firefox never fetches a part again on the same page once that has failed.
    if (isMissingPart && (await isSiteInReach())) window.location.reload();
    else this.setState({ stage: "fine" });
  };

  override render(): ReactNode {
    const { state } = this;
    if (state.stage === "fine") return this.props.children;
    if (this.props.fallback !== undefined) return this.props.fallback;
    if (state.stage === "caught") return <main className="min-h-dvh" />;
    return <ErrorPage error={state.error} onReset={this.handleReset} />;
  }
}

function ErrorPage({ error, onReset }: { error: unknown; onReset: () => void }) {
  const { message, stack } = error instanceof Error ? error : new Error("");
  const [copying, setCopying] = useState("Copy details");
  const copy = async () => {
    try {
      await navigator.clipboard.writeText([message, stack].join("\n\n"));
      setCopying("Copied");
    } catch {
      setCopying("Couldn't copy: open and select them");
    }
  };
  return (
    <main className="mx-auto flex min-h-dvh max-w-md flex-col justify-center gap-4 p-4">
      <h1 className="text-xl font-semibold">Something went wrong</h1>
      <p className="text-muted">An unexpected error occurred. The error has been reported.</p>
      <p className="text-muted">
        Only the log of this browser has it: nothing was sent to anybody. To tell somebody, copy the details.
      </p>
      <details className="rounded-md border bg-surface p-3 text-sm">
        <summary className="font-medium">Error details</summary>
        <p className="mt-2">
          <span className="font-medium">Message:</span> {message}
        </p>
        {stack && (
          <>
            <p className="mt-2 font-medium">Stack trace:</p>
            <pre
              // biome-ignore lint/a11y/noNoninteractiveTabindex: a box that scrolls must be reachable by keyboard
              tabIndex={0}
              className="mt-1 max-h-48 overflow-auto rounded-sm bg-raised p-2 font-mono text-xs"
            >
              {stack}
            </pre>
          </>
        )}
      </details>
      <Button variant="outline" onClick={copy}>
        {copying}
      </Button>
      <div className="flex gap-2 *:flex-1">
        <Button onClick={onReset}>Try again</Button>
        <Button variant="outline" onClick={() => window.location.reload()}>
          Reload page
        </Button>
      </div>
    </main>
  );
}
