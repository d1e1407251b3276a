/*
 * Edits a form for one software application and publishes it as a signed event. Saving first
 * checks the form; a new application then needs a confirmation, while an edit is published
 * directly. Publishing passes through the preflight, which hands back the current application to
 * build on, and then signs, sends and reports the result before the dialog closes. If a newer
 * version of the edited application arrives meanwhile, the form is carried over to it. While a
 * submission is busy, the fields and the ways to close the dialog are blocked.
 */
import { type FormEvent, useState } from "react";
import type { RepoCoordinate } from "@/events/coordinates";
import { SoftwareApplicationFactory } from "@/events/software/software-event-factories";
import { SoftwareApplication } from "@/events/software/software-records";
import { accounts } from "@/identity/accounts/accounts";
import { runnerOf } from "@/identity/accounts/action-runner";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { UserLink } from "@/identity/people/user-link";
import { publicationGroups } from "@/nostr/outbox/publish-groups";
import { useOwnRights } from "@/repo/use-own-rights";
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
import { Button } from "@/ui/controls/button";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "@/ui/controls/dialog";
import { Field } from "@/ui/controls/field";
import { Input } from "@/ui/controls/input";
import { Textarea } from "@/ui/controls/textarea";
import { toast } from "@/ui/feedback/toast-store";
import { useUnsavedWork } from "@/ui/use-unsaved-work";
import type { SoftwarePublicationPreflight } from "../publishing/publication-preflight";
import {
  type ApplicationForm,
  applicationForm,
  applicationInput,
  applicationProblem,
  carryOver,
} from "./application-form";
import { SubmissionFailure } from "./submission-failure";
import { useSubmission } from "./use-submission";

interface ApplicationEditorDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** Those of the repository. */
  existingApplications: readonly SoftwareApplication[];
  /** Those of the confirmed maintainers. */
  repoCoordinates: readonly RepoCoordinate[];
  relayHint: string | undefined;
  /** The one to edit; left out for a new one. */
  application?: SoftwareApplication | undefined;
  /**
   * May be undefined while the checks aren't ready; the form can be filled in by then, but
   * publishing throws.
   */
  publisherPreflight: SoftwarePublicationPreflight | undefined;
  /**
   * Called with the application built from the signed event once publish has resolved, before the
   * dialog is asked to close.
   */
  onPublished?: (application: SoftwareApplication) => void;
}

/** Describes software that a repository releases. */
export function ApplicationEditorDialog(props: ApplicationEditorDialogProps) {
  // The editor is mounted only while open, so its state starts afresh from the application each
  // time and nothing typed survives closing.
  return props.open && <OpenEditor {...props} />;
}

function OpenEditor({
  onOpenChange,
  existingApplications,
  repoCoordinates,
  relayHint,
  application,
  publisherPreflight,
  onPublished,
}: ApplicationEditorDialogProps) {
  const pubkey = useActivePubkey();
  const rights = useOwnRights();
  const [isConfirming, setIsConfirming] = useState(false);
  // The version that the form was last based on, kept to notice when the application prop moves on
  // to another event.
  const [shown, setShown] = useState(application);
  // Given as a function so that the form is built on mount only, not on each render.
  const [form, setForm] = useState(() => applicationForm(application));
  // Compares event ids, since a new object for the same event must not touch the form. The state
  // is set during render, so React renders again before anything of the old version is painted.
  if (application?.event.id !== shown?.event.id) {
    // Has to go along with the form: if it kept the old version, the condition would hold again on
    // the next render, without end.
    setShown(application);
    // Takes the form as it stands, the fields of the old version and those of the new one: the
    // first two together tell which fields were changed by hand.
    setForm(carryOver(form, applicationForm(shown), applicationForm(application)));
  }

  // The problem is worked out from the form, the active account, its right to release and the
  // other applications. The edited one is passed along too, so that it can be told apart from the
  // others in the list.
  const submission = useSubmission("Failed to publish application", () =>
    applicationProblem(form, {
      pubkey,
      mayPublish: rights.releases,
      existingApplications,
      edited: application,
    }),
  );
  const { busy, check, submit } = submission;
  // Builds on the form of this render and replaces just the fields that are named.
  const change = (changes: Partial<ApplicationForm>) => setForm({ ...form, ...changes });
  // Ties an input to one field of the form. What follows the spread in the markup wins, which is
  // how the application ID stays disabled during an edit.
  const text = (field: keyof ApplicationForm) => ({
    value: form[field],
    disabled: busy,
    onChange: (event: { target: { value: string } }) => change({ [field]: event.target.value }),
  });

  // Everything runs inside submit, and each step awaits the one before. A failure in the checks,
  // the signing or the sending skips the success message and the closing, so the typed form stays
  // open for another try.
  const publish = () =>
    submit(async () => {
      // Taken before the checks are awaited, so it belongs to the account that was active when
      // publishing began.
      const runner = runnerOf(accounts.active);
      if (!publisherPreflight) throw new Error("Software publication checks are not ready yet.");
      // Tells the preflight which version the form was based on; null says that no earlier one was
      // seen.
      const seenId = application?.event.id ?? null;
      // The ID is trimmed here, so spaces around it don't make it another application in the
      // checks.
      await publisherPreflight.executeApplication(form.appId.trim(), seenId, (current) =>
        runner.run(() => async ({ sign, publish }) => {
          // Builds on the application that the preflight hands over, not on the prop, which may be
          // older. The coordinates and the relay hint come last and replace any of the same name
          // in the input.
          const input = { ...applicationInput(form, current), repoCoordinates, relayHint };
          const event = await sign(await SoftwareApplicationFactory.create(input));
          // The groups are derived from the signed event, so this can't move ahead of signing.
          await publish(event, publicationGroups(event, repoCoordinates));
          onPublished?.(new SoftwareApplication(event));
        }),
      );
      const name = form.name.trim();
      toast(
        application
          ? { title: "Application updated", description: `${name} has been updated.` }
          : { title: "Application published", description: `${name} can now receive software releases.` },
      );
      // Comes last, after the work has succeeded. It calls the prop directly, because the dialog's
      // own handler refuses to close while busy.
      onOpenChange(false);
    });
  // Also serves as the retry after a failure, so a new application passes through the check and
  // the confirmation again.
  const save = () => {
    if (!check()) return;
    // The publisher of an existing application is already settled. For a new one it is the active
    // account, which the confirmation shows before anything is signed.
    return application ? publish() : setIsConfirming(true);
  };

  // Compares values with the saved ones rather than noting keystrokes: a letter typed and deleted
  // again leaves the form unchanged. A new application is compared with the form of an undefined
  // one.
  const isChanged = Object.entries(applicationForm(application)).some(
    ([field, saved]) => form[field as keyof ApplicationForm] !== saved,
  );
  const unsavedWork = useUnsavedWork(isChanged);
  // An existing application keeps its own publisher, even when another account is active; a new
  // one shows the active account.
  const publisher = application?.pubkey ?? pubkey;
  return (
    <Dialog open onOpenChange={() => !busy && onOpenChange(false)}>
      <DialogContent className="max-w-2xl" {...unsavedWork}>
        <DialogHeader>
          <DialogTitle>
            {application ? "Edit software application" : "Add a software application"}
          </DialogTitle>
          <DialogDescription>
            {application
              ? "Update the shared metadata used across this application's releases."
              : "Applications hold the shared name, description, artwork, and platform metadata for their releases."}
          </DialogDescription>
        </DialogHeader>
        {pubkey && publisher && (
          <section className="space-y-1.5 rounded-md border bg-raised px-3 py-2.5 text-sm">
            <p className="flex flex-wrap items-center gap-x-2 gap-y-1 font-medium">
              Application publisher <UserLink pubkey={publisher} avatarSize="xs" />
            </p>
            <p className="text-muted">
              Only this pubkey can edit the application or publish its releases and software assets.
              Repository maintainers do not share that authority.
            </p>
          </section>
        )}
        <form
          className="grid gap-4 sm:grid-cols-2"
          noValidate
          onSubmit={(event: FormEvent) => {
            // Keeps the browser from submitting the form itself, which would reload the page and
            // lose what was typed.
            event.preventDefault();
            void save();
          }}
        >
          <Field label="Name" required>
            {(field) => <Input {...field} {...text("name")} placeholder="Brambleport" autoFocus />}
          </Field>
          <Field label="Application ID" required>
            {(field) => (
              <Input
                {...field}
                {...text("appId")}
                disabled={busy || application !== undefined}
                placeholder="com.example.application"
                spellCheck={false}
                autoCapitalize="none"
              />
            )}
          </Field>
          <Field label="Summary" className="sm:col-span-2">
            {(field) => (
              <Input {...field} {...text("summary")} placeholder="A short, plain-text description" />
            )}
          </Field>
          <Field label="Description" className="sm:col-span-2">
            {(field) => (
              <Textarea
                {...field}
                {...text("description")}
                rows={4}
                placeholder="Full description in Markdown"
              />
            )}
          </Field>
          <Field label="Icon URL">
            {(field) => <Input {...field} {...text("icon")} type="url" placeholder="https://…" />}
          </Field>
          <Field label="Website">
            {(field) => <Input {...field} {...text("website")} type="url" placeholder="https://…" />}
          </Field>
          <Field label="Source repository">
            {(field) => <Input {...field} {...text("repository")} placeholder="https://… or git clone URL" />}
          </Field>
          <Field label="SPDX license">
            {(field) => <Input {...field} {...text("license")} placeholder="MIT" />}
          </Field>
          <Field label="Topics">
            {(field) => <Input {...field} {...text("topics")} placeholder="nostr, developer-tools" />}
          </Field>
          <Field label="Platforms">
            {(field) => <Input {...field} {...text("platforms")} placeholder="linux-x86_64, darwin-arm64" />}
          </Field>
          <Field label="Screenshot URLs" hint="One URL per line." className="sm:col-span-2">
            {(field) => (
              <Textarea
                {...field}
                {...text("screenshots")}
                rows={3}
                placeholder={"https://example.com/screenshot-1.png\nhttps://example.com/screenshot-2.png"}
              />
            )}
          </Field>
          <div className="space-y-4 sm:col-span-2">
            <SubmissionFailure submission={submission} onRetry={save} busy={busy} />
            <DialogFooter>
              <Button variant="outline" disabled={busy} onClick={() => onOpenChange(false)}>
                Cancel
              </Button>
              <Button type="submit" busy={busy}>
                {application ? "Save changes" : "Publish application"}
              </Button>
            </DialogFooter>
          </div>
        </form>
        <AlertDialog open={isConfirming} onOpenChange={setIsConfirming}>
          <AlertDialogContent>
            <AlertDialogHeader>
              <AlertDialogTitle>Publish with this account?</AlertDialogTitle>
              {pubkey && (
                <div className="flex max-sm:justify-center">
                  <UserLink pubkey={pubkey} noLink />
                </div>
              )}
              <AlertDialogDescription>
                This pubkey alone will control the application and publish its releases and software assets.
                Other repository maintainers will not be able to do so.
              </AlertDialogDescription>
            </AlertDialogHeader>
            <AlertDialogFooter>
              <AlertDialogCancel>Go back</AlertDialogCancel>
              <AlertDialogAction onClick={publish}>Publish application</AlertDialogAction>
            </AlertDialogFooter>
          </AlertDialogContent>
        </AlertDialog>
      </DialogContent>
    </Dialog>
  );
}
