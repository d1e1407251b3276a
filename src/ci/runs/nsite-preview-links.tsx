import { ExternalLink, Globe, TriangleAlert } from "lucide-react";
import { CiTrustBadge } from "@/ci/trust/ci-trust-badge";
import type { RunsTrust } from "@/ci/trust/runs-trust";
import type { NsitePreview } from "@/events/ci/nsite-preview";
import { buttonVariants, LONG_LABEL_CLASSES } from "@/ui/controls/button";
import { trustInPreview } from "./best-known-preview";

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

interface JudgedPreviewProps {
  preview: NsitePreview;
  /** Undefined for a private repository, where nobody is asked about signers. */
  trust: RunsTrust | undefined;
}

/** Warns of a site that somebody published of whom little is known. */
function PreviewTrustBadge({ preview, trust }: JudgedPreviewProps) {
  return trust && <CiTrustBadge resolution={trustInPreview(preview, trust)} visibility="exceptions-only" />;
}

/** Stands by itself, below a commit, where nothing else tells who built the site. */
export function JudgedPreviewLink(props: JudgedPreviewProps) {
  return (
    <span className="flex flex-wrap items-center gap-x-2 gap-y-1">
      <NsitePreviewLink preview={props.preview} />
      <PreviewTrustBadge {...props} />
    </span>
  );
}

/** The newest version of a pull request as a site to try out. */
export function NsitePreviewCard({ preview, trust }: JudgedPreviewProps) {
  return (
    <section aria-label="Pull request preview" className="rounded-lg border bg-surface text-sm">
      <div className="flex flex-wrap items-center gap-3 px-4 py-3">
        <Globe className="size-5 shrink-0 text-muted" aria-hidden />
        <div className="min-w-0 flex-1 basis-60">
          <p className="font-medium">Pull request preview</p>
          <p className="text-muted">CI published the current pull request build as an nsite.</p>
          <p className="flex flex-wrap items-center gap-x-2 text-xs">
            <span className="truncate font-mono text-muted">{preview.hostname}</span>
            <PreviewTrustBadge preview={preview} trust={trust} />
          </p>
        </div>
        <a
          {...siteLink(preview)}
          className={buttonVariants({ variant: "outline", className: LONG_LABEL_CLASSES })}
        >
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
