/*
 * Collects changes to one coordinator's secrets in a single form and sends them as one update. On
 * submit, the form is read into changes or a refusal; changes go through useSecretDelivery to
 * deliver, which sends them, tells the parent and shows a notice. The dialog closes only after a
 * delivery succeeds, so a failed one leaves the form as typed. Delivery isn't storage: the
 * inventory still shows the last reported status, and what was sent counts as pending until a
 * newer status bears it out.
 */
import { LockKeyhole } from "lucide-react";
import { type RefObject, useEffect, useId, useRef, useState } from "react";
import { CiTrustBadge } from "@/ci/trust/ci-trust-badge";
import { type CiTrustResolutionSet, lookupCiTrustResolution } from "@/ci/trust/trust-classification";
import type { RepositoryView } from "@/events/authority/repository-view";
import { WORKFLOW_SECRETS_DECRYPTION_BUNKER } from "@/events/ci/secret-rules";
import { repoCoordinate } from "@/events/coordinates";
import { type SignerAccount, useSignerAccount } from "@/identity/accounts/use-signer-account";
import { messageOf } from "@/lib/error-message";
import type { Dated } from "@/lib/newest-first";
import { firstLinkRelay } from "@/links/relay-segment";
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
import { Textarea } from "@/ui/controls/textarea";
import { toast } from "@/ui/feedback/toast-store";
import { openDialogElement, useRecoveryToast } from "@/ui/feedback/use-recovery-toast";
import { useUnsavedWork } from "@/ui/use-unsaved-work";
import { CoordinatorChip } from "../coordinators/coordinator-chip";
import type { RepositoryCoordinatorEntry } from "../coordinators/coordinator-state";
import { DecryptionBunkerSection } from "./decryption-bunker-section";
import { type PendingSecretChange, pendingChangeText } from "./pending-secret-changes";
import { SecretInventory } from "./secret-inventory";
import { SecretRecipient } from "./secret-recipient";
import { SecretRowsSection } from "./secret-rows-section";
import {
  EMPTY_SECRETS_FORM,
  hasSecretsInput,
  parseSecretNameList,
  readSecretsForm,
  type SecretChanges,
} from "./secrets-form";
import { type CiSecretUpdateReceipt, sendCiSecretUpdate } from "./send-secret-update";

interface RepositorySecretsDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  coordinator: RepositoryCoordinatorEntry;
  repo: RepositoryView;
  pendingChanges: readonly PendingSecretChange[];
  trust: CiTrustResolutionSet;
  /** Told once an inbox has the update, with the coordinator's status from before. */
  onSubmitted: (receipt: CiSecretUpdateReceipt, baseline: Dated | undefined) => void;
}

/**
 * Sets and removes what one coordinator holds for the repository. Show it only while it is open: what was typed goes
 * with it.
 */
export function RepositorySecretsDialog({
  open,
  onOpenChange,
  coordinator,
  repo,
  pendingChanges,
  trust,
  onSubmitted,
}: RepositorySecretsDialogProps) {
  const account = useSignerAccount();
  const [form, setForm] = useState(EMPTY_SECRETS_FORM);
  // Merges into the form of the current render. Two calls in one event would both start from the
  // same form and the second would undo the first, so fields that change together go in one call.
  const change = (changes: Partial<typeof form>) => setForm({ ...form, ...changes });
  const removalField = useId();
  // A click outside does close it, and clears away what was typed.
  const { onEscapeKeyDown } = useUnsavedWork(hasSecretsInput(form));

  // Empty until the coordinator has published a status; the inventory is then left out and no
  // binding is found.
  const reported = coordinator.repositoryStatus?.secrets ?? [];
  // The bunker binding is shown and removed in its own section, so it is kept out of the general
  // list.
  const inventory = reported.filter(({ name }) => name !== WORKFLOW_SECRETS_DECRYPTION_BUNKER);
  // A failed send throws before the parent or the success notice hears of it, and the error goes
  // on to the catch in useSecretDelivery.
  const deliver: Deliver = async (changes, sender) => {
    // The status known as this delivery starts. One that arrives while it is under way is newer
    // than this baseline and can already confirm the change.
    const baseline = coordinator.repositoryStatus?.event;
    // Signer, author and coordinate all come from the account given at submit, so a repeated
    // attempt is sent as the same account even if another one is active by then.
    const receipt = await sendCiSecretUpdate({
      signer: sender.signer,
      author: sender.pubkey,
      repositoryCoordinate: repoCoordinate(sender.pubkey, repo.identifier),
      repositoryRelayHint: firstLinkRelay(repo.relays),
      advertisement: coordinator.advertisement,
      ...changes,
    });
    // Passes on the two things that withDeliveredUpdate needs to turn a receipt into pending
    // changes.
    onSubmitted(receipt, baseline);
    const { acceptedRelays, attemptedRelays } = receipt;
    toast({
      title: "Secret update delivered; confirmation pending",
      description: `${acceptedRelays.length} of ${attemptedRelays.length} coordinator relays accepted it. Waiting for the coordinator to confirm the change.`,
      variant: "success",
    });
  };
  const { isSending, send } = useSecretDelivery(deliver, () => onOpenChange(false));
  // The form is read only now, so mistakes are reported on submit and not while typing.
  const submit = () => {
    if (!account) return;
    const changes = readSecretsForm(form);
    // Only a refusal has a title, which tells it apart from changes. It is shown and nothing is
    // sent.
    if ("title" in changes) toast({ ...changes, variant: "destructive", container: openDialogElement() });
    else void send(changes, account);
  };

  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-w-2xl" onEscapeKeyDown={onEscapeKeyDown}>
        <DialogHeader>
          <DialogTitle>Repository secrets</DialogTitle>
          <DialogDescription asChild>
            <div>
              Send one atomic, end-to-end encrypted update to{" "}
              <CoordinatorChip pubkey={coordinator.pubkey} className="align-middle" />{" "}
              <CiTrustBadge
                resolution={lookupCiTrustResolution(trust, coordinator.pubkey)}
                className="align-middle"
              />{" "}
              using its current one-time recipient.
            </div>
          </DialogDescription>
        </DialogHeader>
        <p className="flex gap-2.5 rounded-md bg-raised px-3 py-2.5 text-sm text-muted">
          <LockKeyhole className="mt-0.5 size-4 shrink-0 text-accent" aria-hidden />
          Names and values are encrypted before signing and sent only to the coordinator’s advertised inboxes.
          The temporary encryption key is discarded immediately. A relay acknowledgement confirms delivery
          only; repository status reports coordinator storage.
        </p>
        {pendingChanges.length > 0 && <PendingChanges changes={pendingChanges} />}
        <DecryptionBunkerSection
          binding={reported.find(({ name }) => name === WORKFLOW_SECRETS_DECRYPTION_BUNKER)}
          pending={pendingChanges.find(({ name }) => name === WORKFLOW_SECRETS_DECRYPTION_BUNKER)}
          text={form.bunkerText}
          removesBinding={form.removesBinding}
          disabled={isSending}
          onChange={change}
        />
        {inventory.length > 0 && (
          <SecretInventory
            secrets={inventory}
            pendingChanges={pendingChanges}
            disabled={isSending}
            onRemove={(name) => {
              // Parsed the same way as on submit, so a name that was typed by hand, say in "OLD,
              // KEY", isn't added a second time.
              if (parseSecretNameList(form.removalText).includes(name)) return;
              // With "OLD\n" in the field, KEY gives "OLD\nKEY". In an empty field the filter
              // drops the empty part, so KEY doesn't start on a second line.
              change({ removalText: [form.removalText.trimEnd(), name].filter(Boolean).join("\n") });
            }}
          />
        )}
        <SecretRowsSection rows={form.rows} disabled={isSending} onChange={(rows) => change({ rows })} />
        <section className="space-y-1.5">
          <Label htmlFor={removalField}>Remove secret names</Label>
          <p id={`${removalField}-help`} className="text-sm text-muted">
            One per line. Removals are ordered tombstones, so an older update cannot restore the value.
          </p>
          <Textarea
            id={removalField}
            aria-describedby={`${removalField}-help`}
            autoComplete="off"
            spellCheck={false}
            placeholder={"OLD_DEPLOY_TOKEN\nLEGACY_API_KEY"}
            className="font-mono"
            value={form.removalText}
            disabled={isSending}
            onChange={(event) => change({ removalText: event.target.value.toUpperCase() })}
          />
        </section>
        <SecretRecipient pubkey={coordinator.pubkey} trust={trust} />
        <DialogFooter>
          <Button variant="outline" disabled={isSending} onClick={() => onOpenChange(false)}>
            Cancel
          </Button>
          <Button
            busy={isSending}
            disabled={isSending || !account || !hasSecretsInput(form)}
            onClick={submit}
          >
            Send encrypted update
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

/**
 * The name serves as key, which relies on one pending change for each name: a new delivery
 * replaces earlier changes to the names it touches, and the form refuses a name that is both set
 * and removed.
 */
function PendingChanges({ changes }: { changes: readonly PendingSecretChange[] }) {
  return (
    <div aria-live="polite" className="space-y-1.5 rounded-md border px-3 py-2.5">
      <p className="font-medium">Awaiting coordinator confirmation</p>
      <p className="text-sm text-muted">
        These changes reached an inbox relay but remain pending until a newer coordinator repository status
        reports them.
      </p>
      <p className="flex flex-wrap gap-1.5">
        {changes.map((change) => (
          <Badge key={change.name} variant="secondary" className="font-mono">
            {pendingChangeText(change)}
          </Badge>
        ))}
      </p>
    </div>
  );
}

/**
 * Rejects when the update wasn't delivered. The send function below has the same type but turns a
 * rejection into a notice, which is why submit can ignore its promise.
 */
type Deliver = (changes: SecretChanges, sender: SignerAccount) => Promise<void>;

/**
 * Runs one delivery at a time. A failure offers to repeat it as long as the dialog is open. Notices are kept for a while
 * after they are gone, so the notice itself must not hold on to the secrets.
 */
function useSecretDelivery(deliver: Deliver, close: () => void) {
  const { toast: toastWithRecovery } = useRecoveryToast();
  const [isSending, setIsSending] = useState(false);
  // The failed attempt, whose closure holds the secrets. In a ref it can be dropped at once, even
  // while a notice still points to the ref.
  const repeat = useRef<() => Promise<void>>(undefined);
  // Set to true in the effect rather than here, so that it is also right again when React runs the
  // effect anew after a cleanup.
  const isOpen = useRef(false);
  // Whoever tries again later does so with what the coordinator has advertised by then.
  const current = useRef({ deliver, close });
  // Renewed on each render: an attempt made in an earlier render then calls the latest deliver and
  // close.
  current.current = { deliver, close };
  useEffect(() => {
    isOpen.current = true;
    // Once the dialog is gone, the secrets of a failed attempt are let go, and the action of a
    // notice that is still around does nothing.
    return () => {
      isOpen.current = false;
      repeat.current = undefined;
    };
  }, []);

  const send: Deliver = async (changes, sender) => {
    repeat.current = undefined; // what failed before must not overtake this
    // A repeat runs this function directly and not send, so if it fails again the rejection goes
    // to the caller of the notice's action. The attempt stays in the ref and can be run once more.
    const attempt = async () => {
      setIsSending(true);
      try {
        await current.current.deliver(changes, sender);
        // A delivery goes on when the dialog is closed in the meantime. Calling close then could
        // shut a dialog that was opened again since.
        if (isOpen.current) current.current.close();
      } finally {
        // Runs on failure too; otherwise the controls would stay disabled and the form couldn't be
        // corrected or sent again.
        setIsSending(false);
      }
    };
    try {
      await attempt();
    } catch (error) {
      const failure = {
        title: "Secret update was not delivered",
        description: messageOf(error, "An unexpected error occurred."),
        variant: "destructive",
      } as const;
      // With the dialog closed, its form is gone and there is nothing to go back to, so the notice
      // offers no repeat.
      if (!isOpen.current) toast(failure);
      else {
        // Stored before the notice appears, so its action finds the attempt from the start.
        repeat.current = attempt;
        toastWithRecovery({ ...failure, recovery: { action: whatIsIn(repeat) } });
      }
    }
  };
  return { isSending, send };
}

/** Made out here, where it can't see more than it needs. */
function whatIsIn(action: RefObject<(() => Promise<void>) | undefined>): () => Promise<void> | undefined {
  // Read at the click, not when the notice is made. An old notice thus runs the latest failed
  // attempt, or nothing once the ref has been cleared.
  return () => action.current?.();
}
