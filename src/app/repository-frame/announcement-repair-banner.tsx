import { Wrench } from "lucide-react";
import { useId, useState } from "react";
import { AdvancedRepairLink } from "@/admin/membership/advanced-repair-link";
import type { MembershipMutation } from "@/admin/membership/membership-intent";
import type { InvalidSelfDeferWarning } from "@/events/authority/announcement-roles";
import { relevantWarnings } from "@/events/authority/relevant-warnings";
import type { RepositoryView } from "@/events/authority/repository-view";
import { localDateTimeInputValue } from "@/lib/date-text";
import { unixNow } from "@/lib/newest-first";
import { Input } from "@/ui/controls/input";
import { Label } from "@/ui/controls/label";
import { type RepairChoice, repairChoice } from "./announcement-repair";
import { MembershipButton, MembershipNews } from "./membership-button";

/** Who is held up by the faults, and what comes next. */
function consequenceOf({ repaired, byAcceptance, hasSelfDefers }: RepairChoice): string {
  if (!repaired) {
    return hasSelfDefers
      ? "Only the affected signer is gated; repository reads and other maintainers continue normally."
      : "Authority remains fail-closed until the affected history is repaired.";
  }
  if (repaired.selfDefer.superseded) {
    return byAcceptance
      ? "Your later signed active role remains authoritative. Accepting the current invitation will close the invalid interval at that signed boundary and open your maintainer role at the acceptance time."
      : "Your later signed active role remains authoritative, so this warning does not block current writes.";
  }
  return byAcceptance
    ? "Only your role-dependent writes are blocked; accepting the current invitation explicitly closes this interval and opens the new role."
    : "Only your role-dependent writes are blocked; choose how your signed role interval should end.";
}

interface AnnouncementRepairBannerProps {
  repo: RepositoryView;
  accountPubkey: string | undefined;
  basePath: string;
  stateSettled: boolean;
  membership: MembershipMutation | undefined;
}

/** Tells of role records that grant nothing since they are malformed, and guides their author through the repair. */
export function AnnouncementRepairBanner(props: AnnouncementRepairBannerProps) {
  const { accountPubkey, basePath, stateSettled, membership } = props;
  const repo = { ...props.repo, repositoryHealth: relevantWarnings(props.repo, accountPubkey) };
  if (repo.repositoryHealth.length === 0) return null;
  const choice = repairChoice(repo, accountPubkey, unixNow());
  const { repaired, byAcceptance, isAmbiguous, isBlockedByDuplicates, hasSelfDefers } = choice;
  const isGuided = repaired && !byAcceptance && !isAmbiguous && !isBlockedByDuplicates;
  return (
    <div role="alert" className="border-b bg-warning-soft text-sm">
      <div className="mx-auto flex max-w-[1280px] gap-3 px-4 py-2.5">
        <Wrench className="mt-0.5 size-4 shrink-0 text-warning" aria-hidden />
        <div className="min-w-0 space-y-1.5">
          <h2 className="font-semibold">Repository announcement needs repair</h2>
          <p>
            {hasSelfDefers
              ? "A self-authored role ends in defer, so its unresolved interval grants no authority."
              : "One or more maintainer role records are malformed or inconsistent."}{" "}
            {consequenceOf(choice)}
          </p>
          {isAmbiguous && (
            <p>
              Multiple invalid self-{repaired?.role} records prevent Brambleport from choosing which interval
              to repair.
            </p>
          )}
          {isBlockedByDuplicates && !isAmbiguous && (
            <p>
              Duplicate role records in your announcement need separate reconciliation before this interval
              can be repaired.
            </p>
          )}
          {isGuided && (
            <SelfDeferRepairForm
              warning={repaired}
              basePath={basePath}
              disabled={!stateSettled}
              membership={membership}
            />
          )}
          {hasSelfDefers && choice.hasOtherFaults && (
            <p>Other malformed or inconsistent records still require a separate repair.</p>
          )}
          {choice.needsAdvancedRepair && (
            <p>
              No guided repair covers this part of your announcement's history.{" "}
              <AdvancedRepairLink basePath={basePath}>Open advanced repair</AdvancedRepairLink> to review and
              rewrite your raw role records.
            </p>
          )}
        </div>
      </div>
    </div>
  );
}

interface SelfDeferRepairFormProps {
  basePath: string;
  warning: InvalidSelfDeferWarning;
  disabled: boolean;
  membership: MembershipMutation | undefined;
}

function SelfDeferRepairForm({ warning, basePath, disabled, membership }: SelfDeferRepairFormProps) {
  const { role, selfDefer } = warning;
  const { proposedEnd, successorRole, superseded, lastValidStart } = selfDefer;
  const [isDone, setIsDone] = useState(false);
  const button = { membership, disabled: disabled || isDone, onDone: () => setIsDone(true) };
  if (proposedEnd !== undefined) {
    return (
      <div className="space-y-2">
        <p>
          The later signed self-{successorRole} role supplies an unambiguous boundary. Approving this changes
          only the final value of the invalid self-{role} record from <code className="font-mono">defer</code>{" "}
          to <code className="font-mono">{proposedEnd}</code>.
        </p>
        <MembershipButton
          {...button}
          intent={{
            type: "repair-self-defer",
            role,
            repair: { action: "end", boundary: proposedEnd },
          }}
          doneText="Repair published"
        >
          Approve signed repair
        </MembershipButton>
        <MembershipNews membership={membership} basePath={basePath} />
      </div>
    );
  }
  return (
    <div className="space-y-2">
      {!superseded && (
        <div className="flex flex-wrap items-center gap-2">
          <span>Continue the self-{role} interval as active.</span>
          <MembershipButton
            {...button}
            intent={{ type: "repair-self-defer", role, repair: { action: "continue" } }}
            doneText="Repair published"
          >
            Continue role
          </MembershipButton>
        </div>
      )}
      <RoleEndForm role={role} earliest={lastValidStart} button={button} />
      <MembershipNews membership={membership} basePath={basePath} />
    </div>
  );
}

interface RoleEndFormProps {
  role: InvalidSelfDeferWarning["role"];
  /** In Unix seconds. */
  earliest: number;
  button: { membership: MembershipMutation | undefined; disabled: boolean; onDone: () => void };
}

function RoleEndForm({ role, earliest, button }: RoleEndFormProps) {
  const now = unixNow();
  const [value, setValue] = useState(() => localDateTimeInputValue(now));
  const inputId = useId();
  const boundary = Math.trunc(new Date(value).getTime() / 1000);
  const isValid = boundary >= earliest && boundary <= now; // false for NaN as well
  return (
    <div className="flex flex-wrap items-center gap-2">
      <Label htmlFor={inputId} className="font-normal">
        Or choose the signed time when the interval ended
      </Label>
      <Input
        id={inputId}
        type="datetime-local"
        className="w-56"
        value={value}
        min={localDateTimeInputValue(earliest)}
        max={localDateTimeInputValue(now)}
        aria-invalid={!isValid}
        onChange={(event) => setValue(event.target.value)}
      />
      <MembershipButton
        {...button}
        disabled={button.disabled || !isValid}
        variant="outline"
        intent={{ type: "repair-self-defer", role, repair: { action: "end", boundary } }}
        doneText="Repair published"
      >
        End role at this time
      </MembershipButton>
    </div>
  );
}
