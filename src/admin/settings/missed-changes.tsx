/*
 * Offers the viewer, for each former lead, the invitations and removals that their own list lacks.
 * A press merges them into the staged roster, which the parent owns, and a second press takes them
 * out again. Whether a notice counts as done is worked out from that roster at each render, so it
 * also follows changes staged elsewhere on the page.
 */
import { missedChanges } from "@/admin/membership/lead-handover";
import type { RepositoryView } from "@/events/authority/repository-view";
import { UserNames } from "@/identity/people/people-list";
import { UserName } from "@/identity/people/user-link";
import { without } from "@/lib/sets";
import { Button } from "@/ui/controls/button";
import type { StagedRoster } from "./staged-roster";

interface MissedChangesProps {
  repo: RepositoryView;
  staged: StagedRoster;
  onStage: (staged: StagedRoster) => void;
  isBusy: boolean;
}

/** Whom former leads have invited and removed who hadn't followed yet: the new lead can do the same with one press. */
export function MissedChanges({ repo, staged, onStage, isBusy }: MissedChangesProps) {
  return missedChanges(repo).map(({ by, addPubkeys, removePubkeys }) => {
    // The staged lists without this notice's people. They serve twice: as the result of Undo, and
    // as the base for adding, so that nobody gets in twice.
    const invited = without(staged.invited, addPubkeys);
    const removed = without(staged.removed, removePubkeys);
    // True only if nobody is left to stage. With B and C to invite and only B staged, C remains,
    // so the button still says "Do the same"; pressing it gives B and C once each. Undo then drops
    // both, B included.
    const isStaged =
      without(addPubkeys, staged.invited).length + without(removePubkeys, staged.removed).length === 0;
    const doTheSame = () =>
      onStage({ ...staged, invited: [...invited, ...addPubkeys], removed: [...removed, ...removePubkeys] });
    return (
      <div
        key={by}
        className="flex flex-wrap items-center gap-x-3 gap-y-2 rounded-md bg-warning-soft px-3 py-2 text-sm"
      >
        <p className="min-w-0 flex-1 basis-64">
          Since you took the lead, <UserName pubkey={by} /> has{" "}
          {addPubkeys.length > 0 && (
            <>
              invited <UserNames pubkeys={addPubkeys} />
            </>
          )}
          {addPubkeys.length > 0 && removePubkeys.length > 0 && ", and "}
          {removePubkeys.length > 0 && (
            <>
              removed <UserNames pubkeys={removePubkeys} />
            </>
          )}
          . {isStaged ? "You do the same when you save." : "Your list doesn’t have that yet."}
        </p>
        {/* It stays once it was pressed, and keeps the focus. */}
        <Button
          variant="outline"
          size="sm"
          disabled={isBusy}
          onClick={isStaged ? () => onStage({ ...staged, invited, removed }) : doTheSame}
        >
          {isStaged ? "Undo" : "Do the same"}
        </Button>
      </div>
    );
  });
}
