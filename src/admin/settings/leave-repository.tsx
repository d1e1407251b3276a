/*
 * Lets a maintainer give up their role, and says beforehand what that does to the repository's
 * texts. A press sends the "leave" intent through the membership mutation; success ends in a
 * toast, while a refusal is kept as local state and drawn below the button.
 */
import { LogOut } from "lucide-react";
import { useState } from "react";
import type { MembershipMutation } from "@/admin/membership/membership-intent";
import { RefusalText } from "@/admin/membership/refusal-text";
import type { RepositoryView } from "@/events/authority/repository-view";
import { sameTexts, textsWithout } from "@/events/authority/speaking-announcement";
import { messageOf } from "@/lib/error-message";
import { Button } from "@/ui/controls/button";
import { toast } from "@/ui/feedback/toast-store";

interface LeaveRepositoryProps {
  /** As its selected maintainer sees it, who may leave. */
  repo: RepositoryView;
  basePath: string;
  membership: MembershipMutation;
  isBusy: boolean;
}

/** The bar that saves may hide it. */
function scrollHere(refusal: HTMLElement | null): void {
  // React calls this ref with the element when the refusal appears and with null when it goes. As
  // a module function it keeps its identity, so other renders don't scroll again.
  refusal?.scrollIntoView({ block: "nearest" });
}

export function LeaveRepository({ repo, basePath, membership, isBusy }: LeaveRepositoryProps) {
  // May be missing; the warning about the texts is drawn only if there are later texts and they
  // differ from the present ones.
  const textsAfter = textsWithout(repo.selectedMaintainer, repo);
  // Drawn only while membership is enabled; otherwise the surrounding section shows the
  // membership's own failure.
  const [problem, setProblem] = useState<string>();
  const leave = async () => {
    // Takes the old refusal off the page first, so that a second one mounts anew and is scrolled
    // to again, even if it has the same words.
    setProblem(undefined);
    try {
      await membership.mutate({ type: "leave" });
      toast({ title: "Leave announcement published" }); // the settings are gone by now
    } catch (error) {
      setProblem(messageOf(error, "You could not leave."));
    }
  };
  return (
    <div className="flex flex-wrap items-center gap-3">
      <div className="min-w-0 flex-1 basis-60">
        <p className="text-sm font-semibold">Leave repository</p>
        <p className="text-sm text-muted">
          You lose your role, and your copy of the repository leads visitors to the lead’s.
          {textsAfter && !sameTexts(textsAfter, repo) && (
            <>
              {" "}
              You were the last to set the name, description, websites and topics: they go back to what others
              announced before, and the repository is called “{textsAfter.name}”.
            </>
          )}
        </p>
      </div>
      <Button
        variant="outline"
        busy={membership.pendingIntent?.type === "leave"}
        disabled={isBusy}
        onClick={leave}
      >
        <LogOut aria-hidden />
        Leave repository
      </Button>
      {problem && membership.enabled && (
        <p ref={scrollHere} role="alert" className="basis-full scroll-mb-24 text-sm text-danger">
          <RefusalText text={problem} basePath={basePath} />
        </p>
      )}
    </div>
  );
}
