/*
 * Lets the signed-in publisher pick one of their applications and publishes a new version of it
 * that is linked to this repository. The choice leads to `linkOrAsk`, which either links at once
 * or first asks whether the source link should point here too; both ways end in `link`. There the
 * checks are repeated, the current event is obtained through the preflight, and the new version is
 * signed and then published. `useSubmission` wraps all of this, so a failure appears in the
 * dialog, which stays open with its choice for another attempt.
 */
import { useId, useState } from "react";
import type { RepoCoordinate } from "@/events/coordinates";
import { SoftwareApplicationFactory } from "@/events/software/software-event-factories";
import type { SoftwareApplication } from "@/events/software/software-records";
import { accounts } from "@/identity/accounts/accounts";
import { runnerOf } from "@/identity/accounts/action-runner";
import { replacementTime } from "@/lib/newest-first";
import { displayUrlHostPath } from "@/lib/url-text";
import { publicationGroups } from "@/nostr/outbox/publish-groups";
import { RepoCoordinateChip } from "@/repo/chips/repository-chip";
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from "@/ui/controls/alert-dialog";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "@/ui/controls/dialog";
import { Label } from "@/ui/controls/label";
import { RadioGroup, RadioGroupItem } from "@/ui/controls/radio-group";
import { Skeleton } from "@/ui/controls/skeleton";
import { toast } from "@/ui/feedback/toast-store";
import type { SoftwarePublicationPreflight } from "../publishing/publication-preflight";
import { sharesRepositoryCoordinate } from "./application-form";
import { ApplicationIcon } from "./application-icon";
import { repositorySourceLink, sourceCoordinate } from "./application-source";
import { SubmissionFailure } from "./submission-failure";
import { useSubmission } from "./use-submission";

interface LinkApplicationDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** All that the signed-in person publishes. */
  applications: readonly SoftwareApplication[];
  /** Whether that list is complete, as far as can be known. */
  settled: boolean;
  repoCoordinates: readonly RepoCoordinate[];
  relayHint: string | undefined;
  /**
   * May still be undefined when the dialog opens. Linking then fails with a message that can be
   * retried, and nothing is signed.
   */
  publisherPreflight: SoftwarePublicationPreflight | undefined;
  /**
   * Gets the record as it was chosen, from before the new version was published.
   */
  onLinked?: (application: SoftwareApplication) => void;
}

/** Lets an application that somebody publishes elsewhere appear in this repository too. */
export function LinkApplicationDialog(props: LinkApplicationDialogProps) {
  // Mounted only while open, so that the choice, the question and an earlier error are gone the
  // next time it opens.
  return props.open && <OpenLinkDialog {...props} />;
}

function OpenLinkDialog({
  onOpenChange,
  applications,
  settled,
  repoCoordinates,
  relayHint,
  publisherPreflight,
  onLinked,
}: LinkApplicationDialogProps) {
  // No `findProblem` is passed, so whatever goes wrong arrives as an error and offers a retry.
  const submission = useSubmission("Failed to link application");
  const { busy, submit } = submission;
  const [chosenCoordinate, setChosenCoordinate] = useState("");
  const [isConfirming, setIsConfirming] = useState(false);
  // Looked up anew on each render. It is undefined before anything is chosen, since the empty
  // string matches no coordinate, and also when the chosen application drops out of the list.
  const chosen = applications.find(({ coordinate }) => coordinate === chosenCoordinate);
  // Undefined when none of the coordinates can be decoded; there is then no link to offer.
  const sourceLink = repositorySourceLink(repoCoordinates, relayHint);

  // Without an argument the source is left out of the request, and only the repository links are
  // asked for. With one, the application is also to name that address as its source.
  const link = (repository?: string) =>
    submit(async () => {
      // Read when the work starts, not when the dialog was rendered, as the account may have been
      // switched in the meantime.
      const { active } = accounts;
      if (!active || !chosen) return;
      // Only the key that published an application can replace it: an event signed by another
      // account would be a different application with the same ID.
      if (chosen.pubkey !== active.pubkey) throw new Error("Only the application publisher can link it.");
      // Linked applications can't be picked in the list, but the chosen one may have become linked
      // after it was picked.
      if (sharesRepositoryCoordinate(chosen, repoCoordinates))
        throw new Error("This application is already linked to the repository.");
      if (!publisherPreflight) throw new Error("Software publication checks are not ready yet.");
      // The ID and the event ID say which version was chosen. What is changed below is `current`,
      // the event handed back, and not the record from the list.
      await publisherPreflight.executeApplication(chosen.appId, chosen.event.id, async (current) => {
        if (!current) throw new Error("This software application is no longer available to link.");
        // Relays keep only the newest version of such an event, so the time is worked out from the
        // one being replaced.
        const createdAt = replacementTime(current);
        // Runs with the same account that was compared with the publisher above.
        await runnerOf(active).run(() => async ({ sign, publish }) => {
          const event = await sign(
            await SoftwareApplicationFactory.linkRepositories(current, {
              repoCoordinates,
              relayHint,
              createdAt,
              repository,
            }),
          );
          // The groups are worked out from the signed event together with the coordinates of this
          // repository.
          await publish(event, publicationGroups(event, repoCoordinates));
        });
      });
      // Reached only if nothing above has thrown; after a failure the dialog neither reports
      // success nor closes.
      toast({
        title: "Application linked",
        description: `${chosen.name} now appears in this repository's releases.`,
      });
      onLinked?.(chosen);
      onOpenChange(false);
    });
  // Also used for the retry, so another attempt after a failure may ask the question again.
  const linkOrAsk = () => {
    const source = sourceCoordinate(chosen?.repository);
    // An application whose source is already one of these coordinates is linked without a
    // question. One that names another repository, a web address or nothing at all leads to the
    // question, provided there is a link to offer.
    const pointsHere = source !== undefined && repoCoordinates.includes(source);
    return sourceLink === undefined || pointsHere ? link() : setIsConfirming(true);
  };

  // Closing is ignored while busy, so that the dialog can't disappear in the middle of signing or
  // publishing.
  return (
    <Dialog open onOpenChange={() => !busy && onOpenChange(false)}>
      <DialogContent className="max-w-xl">
        <DialogHeader>
          <DialogTitle>All your applications</DialogTitle>
          <DialogDescription>
            Choose an application you already publish to associate it with this repository. Existing releases
            and application metadata are kept unless you choose to replace its source link.
          </DialogDescription>
        </DialogHeader>
        {applications.length > 0 ? (
          <RadioGroup
            aria-label="Software application"
            value={chosenCoordinate}
            onValueChange={setChosenCoordinate}
            disabled={busy}
          >
            {applications.map((application) => (
              <ApplicationChoice
                key={application.coordinate}
                application={application}
                isLinked={sharesRepositoryCoordinate(application, repoCoordinates)}
              />
            ))}
          </RadioGroup>
        ) : settled ? (
          <div className="rounded-md border border-dashed px-4 py-8 text-center">
            <p className="font-medium">No applications found</p>
            <p className="mt-1 text-sm text-muted">
              No software applications published by this account were found on its outbox relays or Zapstore.
            </p>
          </div>
        ) : (
          <div role="status" aria-label="Loading applications" className="space-y-2">
            {["first", "second", "third"].map((row) => (
              <Skeleton key={row} className="h-16 w-full" />
            ))}
          </div>
        )}
        <SubmissionFailure submission={submission} onRetry={linkOrAsk} busy={busy || !chosen} />
        <DialogFooter>
          <Button variant="outline" disabled={busy} onClick={() => onOpenChange(false)}>
            Cancel
          </Button>
          <Button busy={busy} disabled={!chosen} onClick={linkOrAsk}>
            Link to repository
          </Button>
        </DialogFooter>
        <AlertDialog open={isConfirming} onOpenChange={setIsConfirming}>
          <AlertDialogContent>
            <AlertDialogHeader>
              <AlertDialogTitle>
                {chosen?.repository ? "Replace application link?" : "Link application?"}
              </AlertDialogTitle>
              <AlertDialogDescription className="wrap-anywhere" title={chosen?.repository}>
                {chosen?.repository
                  ? `Replace link to “${displayUrlHostPath(chosen.repository)}” with this Nostr Git repository?`
                  : "Link this application to this Nostr Git repository?"}
              </AlertDialogDescription>
            </AlertDialogHeader>
            <AlertDialogFooter>
              <AlertDialogCancel>Go back</AlertDialogCancel>
              <AlertDialogAction onClick={() => link(sourceLink)}>
                {chosen?.repository ? "Replace link" : "Link repository"}
              </AlertDialogAction>
            </AlertDialogFooter>
          </AlertDialogContent>
        </AlertDialog>
      </DialogContent>
    </Dialog>
  );
}

function ApplicationChoice({
  application,
  isLinked,
}: {
  application: SoftwareApplication;
  isLinked: boolean;
}) {
  // Ties the label to its radio button, so that a click on the name chooses the application.
  const id = useId();
  const { coordinate, name, appId, repository } = application;
  // A source that can be read as a repository coordinate is shown as a chip, other text just as it
  // was written, and an empty source not at all.
  const source = sourceCoordinate(repository);
  return (
    <div className="flex items-center gap-3 rounded-md border p-3 has-data-[state=checked]:border-accent">
      <RadioGroupItem id={id} value={coordinate} disabled={isLinked} />
      <ApplicationIcon application={application} size="md" />
      <div className="min-w-0 flex-1 text-sm">
        <p className="flex items-center gap-2">
          <Label htmlFor={id} className="truncate">
            {name}
          </Label>
          {isLinked && <Badge variant="secondary">Linked</Badge>}
        </p>
        <p className="truncate text-muted">{appId}</p>
        {source ? (
          <RepoCoordinateChip coord={source} />
        ) : (
          repository && (
            <p className="truncate text-muted" title={repository}>
              {repository}
            </p>
          )
        )}
      </div>
    </div>
  );
}
