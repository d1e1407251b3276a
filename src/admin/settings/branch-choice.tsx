import { type BranchFallBack, compareStates, type RefChanges } from "@/events/repository/standing-branches";
import { UserName } from "@/identity/people/user-link";
import { shortRefName } from "@/lib/ref-name";
import { RadioGroup, RadioGroupItem } from "@/ui/controls/radio-group";
import { nameText } from "@/ui/name";
import { useRelativeTime } from "@/ui/ticking-time";

interface BranchChoiceProps {
  fallBack: BranchFallBack;
  restores: boolean;
  onChoose: (restores: boolean) => void;
}

/** Whoever is removed may have put the branches where they are for good or for bad. */
export function BranchChoice({ fallBack: { state, older }, restores, onChoose }: BranchChoiceProps) {
  const changes = older && compareStates(state, older);
  const isSame = !changes || Object.values(changes).every(({ length }) => length === 0);
  return (
    <div className="space-y-2">
      <p>
        <UserName pubkey={state.pubkey} /> was the last to change branches and tags, <Time of={state} />.{" "}
        {isSame && "They stay where they are: you sign them in your name."}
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
              Go back to where <UserName pubkey={older.pubkey} noHoverCard /> had them, <Time of={older} />:{" "}
              {describe(changes)}
            </span>
          </label>
        </RadioGroup>
      )}
    </div>
  );
}

function Time({ of: { created_at } }: { of: { created_at: number } }) {
  return useRelativeTime(created_at);
}

const MOST_NAMES = 5;

function describe({ added, removed, moved }: RefChanges): string {
  const list = (names: readonly string[], what: string) => {
    if (names.length === 0) return [];
    const shown = names.slice(0, MOST_NAMES).map((name) => nameText(shortRefName(name)));
    const more = names.length > MOST_NAMES ? ` and ${names.length - MOST_NAMES} more` : "";
    return [`${shown.join(", ")}${more} ${what}`];
  };
  return `${[...list(added, "come back"), ...list(removed, "go"), ...list(moved, "move back")].join("; ")}.`;
}
