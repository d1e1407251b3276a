import { Component, type ErrorInfo, type ReactNode } from "react";
import { Button } from "@/ui/controls/button";
import { isSiteInReach } from "@/ui/lazy-part";
import { isChunkLoadError, reloadOncePerBuild } from "./reload-after-deploy";

interface ErrorBoundaryProps {
  children: ReactNode;
  /** Shown in place of the error page. */
  fallback?: ReactNode;
}

/** "caught" shows nothing: the page may be about to reload. */
type ErrorBoundaryState = { stage: "fine" } | { stage: "caught" | "failed"; error: unknown };

/** The last to catch what goes wrong while drawing. It stands outside every provider, so its page needs none. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, ErrorBoundaryState> {
  override state: ErrorBoundaryState = { stage: "fine" };

  static getDerivedStateFromError(error: unknown): ErrorBoundaryState {
    return { stage: "caught", error };
  }

  override async componentDidCatch(error: unknown, info: ErrorInfo): Promise<void> {
    // Without its server the browser would show its own page in place of this one.
    if (isChunkLoadError(error) && (await isSiteInReach()) && reloadOncePerBuild()) return;
    console.error("Error caught by ErrorBoundary:", error, info);
    this.setState({ stage: "failed", error });
  }

  private readonly handleReset = () => this.setState({ stage: "fine" });

  override render(): ReactNode {
    const { state } = this;
    if (state.stage === "fine") return this.props.children;
    if (state.stage === "caught") return null;
    return this.props.fallback ?? <ErrorPage error={state.error} onReset={this.handleReset} />;
  }
}

function ErrorPage({ error, onReset }: { error: unknown; onReset: () => void }) {
  const { message, stack } = error instanceof Error ? error : new Error("");
  return (
    <main className="mx-auto flex min-h-dvh max-w-md flex-col justify-center gap-4 p-4">
      <h1 className="text-xl font-semibold">Something went wrong</h1>
      <p className="text-muted">An unexpected error occurred. The error has been reported.</p>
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
      <div className="flex gap-2 *:flex-1">
        <Button onClick={onReset}>Try again</Button>
        <Button variant="outline" onClick={() => window.location.reload()}>
          Reload page
        </Button>
      </div>
    </main>
  );
}
