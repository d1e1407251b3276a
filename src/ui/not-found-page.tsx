import { useEffect } from "react";
import { useLocation } from "react-router";
import { Button } from "./controls/button";
import { PageHead } from "./page-head";

export function NotFoundPage() {
  const { pathname } = useLocation();
  useEffect(() => {
    console.error("404 Error: User attempted to access non-existent route:", pathname);
  }, [pathname]);
  return (
    <div className="flex min-h-[70dvh] flex-col items-center justify-center gap-3 p-6 text-center">
      <PageHead
        bare
        title="404 - Page Not Found"
        description="The page you are looking for could not be found. Return to the home page to continue browsing."
      />
      <h1 className="text-2xl font-semibold tabular-nums">404</h1>
      <p className="text-muted">Oops! Page not found</p>
      <Button asChild variant="outline" className="mt-3">
        {/* An ordinary link: the home page is loaded afresh. */}
        <a href="/">Return to Home</a>
      </Button>
    </div>
  );
}
