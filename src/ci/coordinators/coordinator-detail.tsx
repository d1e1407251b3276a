/*
 * Draws one coordinator of a repository: identity and trust on top, then the requests maintainers
 * can make, its runners and workflows, and last its secrets. What it reports for this repository
 * takes precedence over what it advertises in general. The secrets part holds the state of this
 * view: whether the dialog is open, and the changes that were delivered but aren't yet seen in a
 * repository status. A change enters that list when the dialog submits it and leaves when a status
 * confirms it.
 */
import { KeyRound, LockKeyhole } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { CiHeldSecret, CiServiceControl } from "@/events/ci/coordinator-records";
import { WORKFLOW_SECRETS_DECRYPTION_BUNKER } from "@/events/ci/secret-rules";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { EventActionBar } from "@/repo/event-action-bar";
import { Badge } from "@/ui/controls/badge";
import { Button, LONG_LABEL_CLASSES } from "@/ui/controls/button";
import { Card } from "@/ui/controls/card";
import {
  isSecretChangeConfirmed,
  type PendingSecretChange,
  pendingChangeText,
  withDeliveredUpdate,
} from "../secrets/pending-secret-changes";
import { RepositorySecretsDialog } from "../secrets/secrets-dialog";
import { CiTrustBadge } from "../trust/ci-trust-badge";
import type { CoordinatorRelationship } from "../trust/coordinator-relationships";
import { type CiTrustResolutionSet, lookupCiTrustResolution } from "../trust/trust-classification";
import { AvailabilityBadge } from "./coordinator-availability";
import { CoordinatorChip } from "./coordinator-chip";
import type { RepositoryCoordinatorEntry } from "./coordinator-state";
import { RunnerCapabilities } from "./runner-capabilities";
import { ServiceRequestControls } from "./service-request-controls";
import { WarningNotice } from "./warning-notice";

interface CoordinatorDetailProps {
  /**
   * Its advertisement is read without a check, so a coordinator that has none can't be shown here.
   * The repository status may be missing.
   */
  summary: RepositoryCoordinatorEntry;
  repo: RepositoryView;
  isMaintainer: boolean;
  relationship: CoordinatorRelationship;
  /** What maintainers asked of it, newest first. */
  controls: readonly CiServiceControl[];
  trust: CiTrustResolutionSet;
  /** Told whether somebody may be typing secrets. */
  onSecretsOpenChange: (areOpen: boolean) => void;
}

/**
 * Keyed by the billing policies that can be advertised: a new policy needs a text here. Without a
 * policy, the line is left out.
 */
const BILLING_TEXTS = {
  "not-required": "No billing required",
  "out-of-band": "Billing handled out of band",
} as const;

/** A coordinator that is there: what it can do, what it does for the repository, and which secrets it holds. */
export function CoordinatorDetail({
  summary,
  repo,
  isMaintainer,
  relationship,
  controls,
  trust,
  onSecretsOpenChange,
}: CoordinatorDetailProps) {
  const { pubkey, advertisement, repositoryStatus, availability } = summary;
  const { billingPolicy } = advertisement;
  // The status speaks of this repository, the advertisement of the coordinator as a whole, so the
  // status wins. It replaces the advertised runners outright: the two are not merged, and a status
  // with empty lists shows empty lists.
  const runners = repositoryStatus ?? advertisement;
  // Without a status the list is empty, and the whole "Watching workflows" part is left out
  // instead of standing there with nothing in it.
  const workflows = repositoryStatus?.workflowPaths ?? [];
  // Serves as the key of SecretsPart below. A changed key makes React drop that component and
  // mount a new one, which closes the dialog and empties the list of pending changes; the cleanup
  // of its effect then reports that no secrets are open. The key must be set from out here, since
  // a component can't reset itself this way.
  const user = useActivePubkey();
  return (
    <Card className="space-y-4 p-4 shadow-none">
      <div className="flex items-start gap-2">
        <div className="flex min-w-0 flex-1 flex-wrap items-center gap-x-3 gap-y-1.5">
          <CoordinatorChip pubkey={pubkey} avatarSize="md" nameClassName="text-lg font-semibold" />
          <CiTrustBadge resolution={lookupCiTrustResolution(trust, pubkey)} />
          {advertisement.version && (
            <span className="max-w-full truncate text-sm text-muted">v{advertisement.version}</span>
          )}
          <AvailabilityBadge availability={availability} />
        </div>
        <EventActionBar event={advertisement.event} />
      </div>
      <ServiceRequestControls
        coordinatorPubkey={pubkey}
        controls={controls}
        repo={repo}
        isMaintainer={isMaintainer}
        relationship={relationship}
        trust={trust}
        executionPolicy={advertisement.executionPolicy}
        availability={availability}
      />
      <div className="grid gap-4 md:grid-cols-2">
        <Part title="Runner capabilities">
          <RunnerCapabilities families={runners.runnerFamilies} selectors={runners.runnerSelectors} />
          {billingPolicy && <p className="text-sm text-muted">{BILLING_TEXTS[billingPolicy]}</p>}
        </Part>
        {workflows.length > 0 && (
          <Part title="Watching workflows">
            <ul className="space-y-1">
              {workflows.map((path) => (
                <li key={path} title={path} className="truncate font-mono text-sm">
                  {path}
                </li>
              ))}
            </ul>
          </Part>
        )}
      </div>
      {/* Another window may change who is signed in: nobody else shall find what was typed, nor what is under way. */}
      <SecretsPart
        key={user}
        summary={summary}
        repo={repo}
        isMaintainer={isMaintainer}
        trust={trust}
        onOpenChange={onSecretsOpenChange}
      />
    </Card>
  );
}

/**
 * The min-w-0 lets the part shrink below the width of its content inside the grid. Without it, a
 * long workflow path would widen the column instead of being truncated.
 */
function Part({ title, children }: { title: ReactNode; children: ReactNode }) {
  return (
    <section className="min-w-0 space-y-2">
      <h3 className="flex flex-wrap items-center gap-2 font-semibold">{title}</h3>
      {children}
    </section>
  );
}

/**
 * Everybody sees whether secrets are in use; names, their number, the pending changes in detail
 * and the button to manage them are for maintainers. Names come from the repository status, while
 * the ability to take updates comes from the advertisement, so either can be there without the
 * other.
 */
function SecretsPart({
  summary,
  repo,
  isMaintainer,
  trust,
  onOpenChange,
}: Pick<CoordinatorDetailProps, "summary" | "repo" | "isMaintainer" | "trust"> & {
  onOpenChange: CoordinatorDetailProps["onSecretsOpenChange"];
}) {
  const { advertisement, repositoryStatus } = summary;
  const secrets = repositoryStatus?.secrets ?? [];
  // The bunker binding is stored among the secrets under a reserved name. It is told apart here
  // and shown as a badge, so that it is neither listed nor counted as a secret of the workflows.
  const hasBinding = secrets.some(({ name }) => name === WORKFLOW_SECRETS_DECRYPTION_BUNKER);
  // The filter makes a new array, so sorting in place leaves the status untouched. Order goes by
  // code units, not by locale: "Z" comes before "a". The comparison has no case for equal names,
  // which are expected to be unique, as they are also the keys in SecretNames.
  const inventory = secrets
    .filter(({ name }) => name !== WORKFLOW_SECRETS_DECRYPTION_BUNKER)
    .sort((a, b) => (a.name < b.name ? -1 : 1));

  const [isManaging, setIsManaging] = useState(false);
  // Tells the parent on each change, and says false on unmount, so that it isn't left believing
  // that somebody is typing. The callback is a dependency and should keep its identity between
  // renders: a new function each time would report false and then true again while the dialog is
  // open.
  useEffect(() => {
    onOpenChange(isManaging);
    return () => onOpenChange(false);
  }, [isManaging, onOpenChange]);
  // Lives here and not in the dialog, which is unmounted on closing while its changes are still
  // awaited. The dialog adds to it through the function form of the setter, so that two
  // submissions in a row both count.
  const [pending, setPending] = useState<readonly PendingSecretChange[]>([]);
  // Once confirmed, a change is done with, whatever later statuses say.
  const unconfirmed = pending.filter(
    (change) => !repositoryStatus || !isSecretChangeConfirmed(change, repositoryStatus),
  );
  // Setting state while rendering makes React render again at once, before children show the
  // outdated list. The length check ends this: with three pending and one confirmed, 2 < 3 stores
  // the two, and in the next pass 2 < 2 is false. Without a status nothing is confirmed, so
  // nothing is dropped.
  if (unconfirmed.length < pending.length) setPending(unconfirmed);

  // Counts without the binding: a coordinator that holds nothing else shows the binding's badge
  // together with the text that no active secrets are reported.
  const isInUse = inventory.length > 0;
  const maintainersTitle = isInUse ? `Secrets in use (${inventory.length})` : "Secrets in use";
  return (
    <div className="border-t pt-4">
      <Part
        title={
          <>
            <span>{isMaintainer ? maintainersTitle : isInUse ? "Uses secrets" : "Secrets in use"}</span>
            {hasBinding && <Badge variant="secondary">Bunker binding reported</Badge>}
            {pending.length > 0 && <Badge>{pending.length} pending</Badge>}
          </>
        }
      >
        {!isInUse && (
          <p className="text-sm text-muted">No active secrets are reported for this repository.</p>
        )}
        {isMaintainer && isInUse && <SecretNames secrets={inventory} />}
        {isMaintainer && pending.length > 0 && (
          <div aria-live="polite" className="rounded-md bg-raised px-3 py-2 text-sm">
            <p className="text-muted">Delivered to the coordinator’s relays; awaiting their confirmation</p>
            <p className="font-mono wrap-anywhere">{pending.map(pendingChangeText).join(" · ")}</p>
          </div>
        )}
        {isMaintainer && advertisement.secretsRecipient && (
          <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
            <div className="min-w-0 flex-1 basis-72 text-sm">
              <p className="font-medium">Secret updates via Nostr available</p>
              <p className="text-muted">
                Relay delivery is shown as pending until coordinator repository status reports the change.
              </p>
            </div>
            <Button variant="outline" className={LONG_LABEL_CLASSES} onClick={() => setIsManaging(true)}>
              <KeyRound aria-hidden />
              Manage secrets
            </Button>
          </div>
        )}
        {isMaintainer && !advertisement.secretsRecipient && (
          <WarningNotice title="Secret updates via Nostr unavailable">
            <p>Update secrets in the coordinator directly.</p>
          </WarningNotice>
        )}
      </Part>
      {isManaging && (
        <RepositorySecretsDialog
          open
          onOpenChange={setIsManaging}
          coordinator={summary}
          repo={repo}
          pendingChanges={pending}
          trust={trust}
          onSubmitted={(receipt, baseline) =>
            setPending((earlier) => withDeliveredUpdate(earlier, receipt, baseline))
          }
        />
      )}
    </div>
  );
}

/**
 * Shows names and whether a secret is sealed. The lock is an image with a label because it is the
 * only sign of that.
 */
function SecretNames({ secrets }: { secrets: readonly CiHeldSecret[] }) {
  return (
    <ul className="flex flex-wrap gap-1.5">
      {secrets.map(({ name, sealed }) => (
        <li key={name} className="min-w-0">
          <Badge variant="secondary" className="font-mono">
            {sealed && <LockKeyhole role="img" aria-label="Bunker-sealed" />}
            <span className="truncate">{name}</span>
          </Badge>
        </li>
      ))}
    </ul>
  );
}
