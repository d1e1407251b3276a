import type { ReactNode } from "react";
import { useLazyPart } from "@/ui/lazy-part";
import { lazyCiPart } from "./lazy-ci-part";

const commitChecks = lazyCiPart(async () => (await import("./item-checks")).CommitChecks);
const pullRequestChecks = lazyCiPart(async () => (await import("./item-checks")).PullRequestChecks);
const pullRequestPreview = lazyCiPart(async () => (await import("./item-checks")).PullRequestPreview);

/** The runs of a commit, on its page; nothing when there are none. */
export function CommitChecksCard(props: { commitId: string }) {
  const Checks = useLazyPart(commitChecks);
  return Checks && <Checks {...props} />;
}

export interface PullRequestCiProps {
  rootId: string;
  tipCommitId: string | undefined;
}

/** The runs of a pull request, on its page; nothing when there are none. The notice stands above those of its tip. */
export function PullRequestChecksCard(props: PullRequestCiProps & { notice?: ReactNode }) {
  const Checks = useLazyPart(pullRequestChecks);
  return Checks && <Checks {...props} />;
}

/** The newest version of a pull request as a site to try out, if CI built one. */
export function PullRequestPreviewCard(props: PullRequestCiProps) {
  const Preview = useLazyPart(pullRequestPreview);
  return Preview && <Preview {...props} />;
}
