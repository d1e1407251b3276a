import { ExternalLink, Globe, TriangleAlert } from "lucide-react";
import { CiTrustBadge } from "@/ci/trust/ci-trust-badge";
import type { CiRunGroup } from "@/events/ci/ci-run-groups";
import type { NsitePreview } from "@/events/ci/nsite-preview";
import { buttonVariants } from "@/ui/controls/button";
import { useRunsTrust } from "./use-runs-trust";

/** What opens a site that a stranger's code made. */
function siteLink({ url, name }: NsitePreview) {
  return { href: url, target: "_blank", rel: "noopener noreferrer", "data-ci-output": name };
}

/** Leads to the site that a job built from a commit. */
export function NsitePreviewLink({
  preview,
  children = "Open nsite preview",
}: {
  preview: NsitePreview;
  children?: string;
}) {
  return (
    <a
      {...siteLink(preview)}
      className="touch-target inline-flex shrink-0 items-center gap-1 text-xs text-accent hover:underline"
    >
      {children}
      <ExternalLink className="size-3" aria-hidden />
    </a>
  );
}

/** The newest version of a pull request as a site to try out. */
export function NsitePreviewCard({ preview, runs }: { preview: NsitePreview; runs: readonly CiRunGroup[] }) {
  const trust = useRunsTrust(runs);
  return (
    <section aria-label="Pull request preview" className="rounded-lg border bg-surface text-sm">
      <div className="flex flex-wrap items-center gap-3 px-4 py-3">
        <Globe className="size-5 shrink-0 text-muted" aria-hidden />
        <div className="min-w-0 flex-1 basis-60">
          <p className="font-medium">Pull request preview</p>
          <p className="text-muted">CI published the current pull request build as an nsite.</p>
          <p className="flex flex-wrap items-center gap-x-2 text-xs">
            <span className="truncate font-mono text-muted">{preview.hostname}</span>
            {trust && (
              <CiTrustBadge resolution={trust.ofJob(preview.run, preview.job)} visibility="exceptions-only" />
            )}
          </p>
        </div>
        <a {...siteLink(preview)} className={buttonVariants({ variant: "outline" })}>
          Open nsite preview
          <ExternalLink aria-hidden />
        </a>
      </div>
      <p className="flex gap-2 border-t px-4 py-2 text-xs text-muted">
        <TriangleAlert className="mt-0.5 size-3.5 shrink-0 text-warning" aria-hidden />
        This preview contains contributor-controlled code and content. Open it as an untrusted external site.
      </p>
    </section>
  );
}
