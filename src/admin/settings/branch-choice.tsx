import type { NostrEvent } from "nostr-tools/pure";
import { Fragment } from "react";
import { compareStates, type RefChanges, type StandingBranches } from "@/events/repository/counting-state";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { UserName } from "@/identity/people/user-link";
import { isDatedAhead } from "@/lib/newest-first";
import { shortRefName } from "@/lib/ref-name";
import { RadioGroup, RadioGroupItem } from "@/ui/controls/radio-group";
import { Names } from "@/ui/name";
import { useRelativeTime } from "@/ui/ticking-time";

interface BranchChoiceProps {
  branches: StandingBranches;
  restores: boolean;
  onChoose: (restores: boolean) => void;
}

/** Whoever is removed may have put the branches where they are for good or for bad. */
export function BranchChoice({ branches: { state, older }, restores, onChoose }: BranchChoiceProps) {
  const user = useActivePubkey();
  if (!state) return null;
  const changes = older && compareStates(state, older);
  const isSame = !changes || Object.values(changes).every(({ length }) => length === 0);
  return (
    <div className="space-y-2">
      <p>
        <UserName pubkey={state.pubkey} /> was the last to change branches and tags
        <Time of={state} />. {isSame && "They stay where they are: you sign them in your name."}
      </p>
      {older && changes && !isSame && (
        <RadioGroup
          aria-label="Branches and tags"
          value={restores ? "restore" : "keep"}
          onValueChange={(value) => onChoose(value === "restore")}
        >
          {/* biome-ignore lint/a11y/noLabelWithoutControl: the radio button inside is one */}
          <label className="flex items-start gap-2">
            <RadioGroupItem value="keep" className="mt-0.5" />
            <span>Keep them as they are, and sign them in your name</span>
          </label>
          {/* biome-ignore lint/a11y/noLabelWithoutControl: the radio button inside is one */}
          <label className="flex items-start gap-2">
            <RadioGroupItem value="restore" className="mt-0.5" />
            <span className="min-w-0 wrap-anywhere">
              Go back to where{" "}
              {older.pubkey === user ? "you" : <UserName pubkey={older.pubkey} noHoverCard />} had them
              <Time of={older} />. This <Changes {...changes} />.
            </span>
          </label>
        </RadioGroup>
      )}
    </div>
  );
}

/** A date that is still to come doesn't tell when that was. */
function Time({ of: state }: { of: NostrEvent }) {
  const time = useRelativeTime(state.created_at);
  return isDatedAhead(state) ? null : `, ${time}`;
}

function Changes({ added, removed, moved }: RefChanges) {
  const parts = [
    { what: "brings back", names: added },
    { what: "removes", names: removed },
    { what: "moves back", names: moved },
  ].filter(({ names }) => names.length > 0);
  return parts.map(({ names, what }, position) => (
    <Fragment key={what}>
      {position > 0 && "; "}
      {what} <Names>{names.map(shortRefName)}</Names>
    </Fragment>
  ));
}
