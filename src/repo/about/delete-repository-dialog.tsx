/*
 * Asks for confirmation and then has a deletion request published for the person's own
 * announcement. DeleteRepositoryDialog owns the busy flag and won't close while it is set.
 * DeletionForm holds the choices, derives its warnings from the repository view and from the refs
 * that git servers reported, and runs the action. Its confirm calls remove, which publishes, then
 * shows a toast, closes the dialog and leaves the page; a failure ends in a toast that offers
 * remove again.
 */
import type { NostrEvent } from "nostr-tools/pure";
import { type ReactNode, useId, useState } from "react";
import { useNavigate } from "react-router";
import type { RepositoryView } from "@/events/authority/repository-view";
import { membersOnlyThrough } from "@/events/authority/succession";
import { getRepoRelays } from "@/events/repository/announcement";
import { findRefsOnlyAt } from "@/events/repository/standing-branches";
import { hasFailed } from "@/git/pool/clone-url-tracker";
import { usePoolStatePart } from "@/git/pool/use-repository-git-pool";
import { actionRunner } from "@/identity/accounts/action-runner";
import {
  type AnnouncementDeletion,
  deleteRepoAnnouncementAction,
} from "@/identity/actions/react-and-delete-actions";
import { useUserPath } from "@/identity/names/use-verified-nip05";
import { UserNames } from "@/identity/people/people-list";
import { shortRefName } from "@/lib/ref-name";
import { trimToOptional } from "@/lib/text-lists";
import { fixedRelayGroupId } from "@/nostr/outbox/relay-group-id";
import {
  AlertDialog,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from "@/ui/controls/alert-dialog";
import { Button } from "@/ui/controls/button";
import { Label } from "@/ui/controls/label";
import { RadioGroup, RadioGroupItem } from "@/ui/controls/radio-group";
import { Textarea } from "@/ui/controls/textarea";
import { toast } from "@/ui/feedback/toast-store";
import { useRecoveryToast } from "@/ui/feedback/use-recovery-toast";
import { Names } from "@/ui/name";
import { rememberPage } from "@/ui/still-here";
import { useRepoContext, useRepoState, useResolvedRepo } from "../repo-context";
import { announcementTime } from "./about-text";
import { useTextsBefore } from "./use-texts-before";

/**
 * Keyed by outcome, not by the mode itself: remove takes the first entry for "repo" and the second
 * for any other mode.
 */
const DELETED = {
  repo: {
    title: "Repository deleted",
    description:
      "A deletion request has been published. Relays will remove all versions of this repository announcement.",
  },
  version: {
    title: "Announcement version deleted",
    description: "A deletion request has been published for this version of the announcement.",
  },
};

interface DeleteRepositoryDialogProps {
  repo: RepositoryView;
  /** The person's own. */
  announcement: NostrEvent;
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

export function DeleteRepositoryDialog(props: DeleteRepositoryDialogProps) {
  // Lives here and not in the form, because the guard on closing needs it. The choices live in the
  // form, which goes away with the dialog's content.
  const [busy, setBusy] = useState(false);
  // While busy, requests to close, such as the Escape key, are dropped. The form receives the
  // unguarded onOpenChange through the spread props, so remove can still close the dialog itself.
  return (
    <AlertDialog open={props.open} onOpenChange={(open) => !busy && props.onOpenChange(open)}>
      <AlertDialogContent>
        {/* Made anew each time the dialog opens, so that earlier choices are gone. */}
        <DeletionForm {...props} busy={busy} setBusy={setBusy} />
      </AlertDialogContent>
    </AlertDialog>
  );
}

function DeletionForm({
  repo,
  announcement,
  onOpenChange,
  busy,
  setBusy,
}: DeleteRepositoryDialogProps & { busy: boolean; setBusy: (busy: boolean) => void }) {
  // Deleting everything is the starting choice, and the only one when there are no earlier texts,
  // since the radio group is then left out.
  const [mode, setMode] = useState<AnnouncementDeletion>("repo");
  const [reason, setReason] = useState("");
  const { toast: recoveryToast } = useRecoveryToast();
  const navigate = useNavigate();
  // Read during rendering because a hook can't be called inside remove, where the path is needed.
  const authorPath = useUserPath(announcement.pubkey);
  const reasonId = useId();
  const resolved = useResolvedRepo();
  const { git } = useRepoContext();
  const { repoState } = useRepoState();
  // Reads just the map of servers by clone URL out of the pool's state, for the look-up below.
  const servers = usePoolStatePart(git, ({ urls }) => urls);
  // Chooses between two sets of warnings: a lead takes the others' roles along, anybody else
  // mainly loses their own say.
  const isLead = repo.leadResolution.leadMaintainer === announcement.pubkey;
  // The callback has three answers. Refs that were read are returned, even if the server has
  // failed since. A failed server without refs gives an empty map, which counts as having nothing.
  // Undefined means that it isn't known yet.
  const onlyHere = findRefsOnlyAt(announcement.pubkey, repoState?.event, repo, (cloneUrl) => {
    const server = servers.get(cloneUrl);
    // One that is down for good must not keep this from being said.
    return server?.infoRefs?.refs ?? (hasFailed(server) ? new Map() : undefined);
  });
  // Whether anybody else is confirmed: with the author as A, [A] gives false and [A, B] gives
  // true. Warnings about other maintainers make no sense without this.
  const hasColleagues = repo.confirmedMaintainers.some((pubkey) => pubkey !== announcement.pubkey);
  // Named in a warning only if the author is not the lead; a lead gets the broader one, that all
  // other maintainers lose their roles.
  const losing = membersOnlyThrough(repo, announcement.pubkey);
  // Without a result there is nothing to return to, and the choice between the repository and this
  // version is not offered.
  const backTo = useTextsBefore(repo, announcement);

  /** Wherever the announcement may have been sent, or it would go on being found there. */
  const groups = () => {
    // Stays undefined while the repository isn't resolved. Deleting works all the same, with the
    // relays that the announcement itself names.
    const read = resolved && [
      ...resolved.repoRelayGroup.value,
      ...resolved.extraRelaysForMaintainerMailboxCoverage.value,
    ];
    // Folds all these relays into one group id. If that comes out empty it is left out below, so
    // two coordinates and no relays give two groups, not three.
    const relays = fixedRelayGroupId([...(read ?? []), ...getRepoRelays(announcement)]);
    return [...repo.confirmedMemberCoordinates, ...(relays ? [relays] : [])];
  };
  // The order matters: the success toast, the closing and the navigation come after the await,
  // outside the try, so a failed run skips all three and leaves the dialog open with its choices
  // intact.
  const remove = async () => {
    // Taken before the wait and asked after it, so that somebody who has gone to another page
    // meanwhile isn't pulled away from it.
    const isStillHere = rememberPage();
    setBusy(true);
    try {
      const sentReason = trimToOptional(reason);
      await actionRunner.run(deleteRepoAnnouncementAction, announcement, mode, groups(), sentReason);
    } finally {
      // Also runs after a failure; otherwise the dialog would stay locked, with its fields
      // disabled and no way to close it.
      setBusy(false);
    }
    toast(mode === "repo" ? DELETED.repo : DELETED.version);
    onOpenChange(false);
    // Goes to the author's list of repositories, as the page underneath may have lost what it
    // shows.
    if (isStillHere()) navigate(`${authorPath}?tab=repositories`);
  };
  // Catches here because a click handler's promise is awaited by nobody, and the rejection would
  // go unhandled.
  const confirm = () =>
    remove().catch((error: unknown) => {
      console.error("[repo] failed to delete:", error);
      // The retry is the remove of this render, so it repeats the mode and reason that were chosen
      // when the attempt failed, even if the form has been closed since.
      recoveryToast({
        title: "Delete failed",
        description: `Could not publish the deletion request. Please try again. ${error instanceof Error ? error.message : ""}`,
        variant: "destructive",
        recovery: { action: remove },
      });
    });

  // The warnings build on each other. Somebody alone reads only the one about lost data. A
  // co-maintainer also reads about their decisions and, if there are any, about people who depend
  // on their copy. A lead with colleagues reads about the others' roles instead. Refs known
  // nowhere else are named to both, with "Not every" for a lead and "No" for others.
  return (
    <>
      <AlertDialogHeader>
        <AlertDialogTitle>Delete repository?</AlertDialogTitle>
      </AlertDialogHeader>
      {backTo && (
        <RadioGroup
          aria-label="What to delete"
          value={mode === "repo" ? "repo" : "version"}
          onValueChange={(value) => setMode(value === "repo" ? "repo" : { backTo })}
          disabled={busy}
        >
          <DeletionChoice value="repo" label="Delete entire repository">
            Removes <em>all versions</em> of your announcement. You can use its name again.
          </DeletionChoice>
          <DeletionChoice value="version" label="Delete this version">
            Removes only the announcement published on {announcementTime(announcement)} (event{" "}
            {announcement.id.slice(0, 8)}…), which shows now. The name, description, websites and topics from
            before come back: <Names>{[backTo.name]}</Names>.
          </DeletionChoice>
        </RadioGroup>
      )}
      {mode === "repo" ? (
        <AlertDialogDescription asChild>
          <div className="space-y-2 text-left">
            <p>
              <strong>This may permanently delete all your repository data.</strong> Servers are asked to
              remove “{repo.identifier}”. Those that do may delete its issues, pull requests and commit
              history as well. Back up anything you want to keep.
            </p>
            {hasColleagues && !isLead && (
              <p>
                What you decided about its issues and pull requests may no longer count. To keep that, leave
                the repository in its settings instead.
              </p>
            )}
            {!isLead && losing.length > 0 && (
              <p>
                <strong>
                  <UserNames pubkeys={losing} /> would lose their role
                </strong>{" "}
                with your copy. They keep it if they name the lead in advanced repair first.
              </p>
            )}
            {hasColleagues && isLead && (
              <p>
                You lead this repository: <strong>the other maintainers lose their roles</strong>, also in
                their own copies. To leave it to them, hand over the lead in advanced repair first.
              </p>
            )}
            {hasColleagues && onlyHere.length > 0 && (
              <p>
                <strong>
                  {isLead ? "Not every" : "No"} git server of the other maintainers is known to have{" "}
                  <Names>{onlyHere.map(shortRefName)}</Names>
                </strong>
                . They may lose that unless somebody pushes it there first.
              </p>
            )}
          </div>
        </AlertDialogDescription>
      ) : (
        <AlertDialogDescription>
          The repository stays, with its people, its code, its issues and pull requests.
        </AlertDialogDescription>
      )}
      <div className="space-y-1.5">
        <Label htmlFor={reasonId}>
          Reason <span className="font-normal text-muted">(optional)</span>
        </Label>
        <Textarea
          id={reasonId}
          rows={2}
          value={reason}
          disabled={busy}
          placeholder="e.g. repository moved to a different address"
          onChange={(event) => setReason(event.target.value)}
        />
      </div>
      <AlertDialogFooter>
        <AlertDialogCancel disabled={busy}>Cancel</AlertDialogCancel>
        <Button variant="destructive" busy={busy} onClick={confirm}>
          {busy ? "Deleting…" : mode === "repo" ? "Delete entire repository" : "Delete this version"}
        </Button>
      </AlertDialogFooter>
    </>
  );
}

function DeletionChoice({
  value,
  label,
  children,
}: {
  value: "repo" | "version";
  label: string;
  children: ReactNode;
}) {
  // Ties the label and the description to the radio button. Each choice gets its own id, so the
  // two on the page can't point at each other's text.
  const id = useId();
  return (
    <div className="flex gap-3 rounded-md border p-3 has-data-[state=checked]:border-accent">
      <RadioGroupItem id={id} value={value} aria-describedby={`${id}-text`} className="mt-0.5" />
      <div className="min-w-0">
        <Label htmlFor={id}>{label}</Label>
        <p id={`${id}-text`} className="text-sm text-muted">
          {children}
        </p>
      </div>
    </div>
  );
}
