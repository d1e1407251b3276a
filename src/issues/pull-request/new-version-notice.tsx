import { GitCommitHorizontal, X } from "lucide-react";
import { Link } from "react-router";
import { UserLink } from "@/identity/people/user-link";
import { Button } from "@/ui/controls/button";

/** Follows whoever reads or reviews down the page, when what they see is no longer what would be merged. */
export function NewVersionNotice({
  pushedBy,
  filesPath,
  onShow,
  onDismiss,
}: {
  /** Undefined when only more of the same commits belong to it. */
  pushedBy: string | undefined;
  filesPath: string;
  onShow: () => void;
  /** Left out where an earlier version is still shown: that mustn't go unsaid. */
  onDismiss?: (() => void) | undefined;
}) {
  return (
    <div
      role="status"
      className="sticky bottom-4 z-30 flex flex-wrap items-center gap-x-3 gap-y-2 rounded-lg border border-info/30 bg-info-soft px-3 py-2 shadow-float"
    >
      <GitCommitHorizontal className="size-4 shrink-0 text-info" aria-hidden />
      <p className="min-w-0 flex-1 basis-56">
        {pushedBy ? (
          <>
            <UserLink pubkey={pushedBy} variant="inline" /> pushed new commits while you were reading.
          </>
        ) : (
          "This includes more commits now than when you began to read."
        )}
      </p>
      <Button asChild size="sm" variant="outline">
        <Link to={filesPath} onClick={onShow}>
          Show the new changes
        </Link>
      </Button>
      {onDismiss && (
        <Button
          size="icon"
          variant="ghost"
          aria-label="Dismiss"
          title="Dismiss"
          onClick={onDismiss}
          className="-mx-1.5 size-7"
        >
          <X aria-hidden />
        </Button>
      )}
    </div>
  );
}
