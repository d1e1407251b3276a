import { useEffect, useId, useState } from "react";
import { UserName } from "@/identity/people/user-link";
import { messageOf } from "@/lib/error-message";
import { useRepoContext } from "@/repo/repo-context";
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
import { Checkbox } from "@/ui/controls/checkbox";
import { Names } from "@/ui/name";
import { RefusalText } from "../membership/refusal-text";
import type { RepairedBranches } from "./repaired-branches";

interface PublishRepairDialogProps {
  identifier: string;
  isOpen: boolean;
  readBranches: () => Promise<RepairedBranches>;
  onCancel: () => void;
  onConfirm: (branches: RepairedBranches) => void;
}

export function PublishRepairDialog({ isOpen, onCancel, ...confirmation }: PublishRepairDialogProps) {
  return (
    <AlertDialog open={isOpen} onOpenChange={onCancel}>
      <AlertDialogContent>
        {/* Made anew each time the dialog opens, so that the box isn't ticked. */}
        <Confirmation {...confirmation} />
      </AlertDialogContent>
    </AlertDialog>
  );
}

type Branches = RepairedBranches | { readonly failure: string } | undefined;

function Confirmation({
  identifier,
  readBranches,
  onConfirm,
}: Pick<PublishRepairDialogProps, "identifier" | "readBranches" | "onConfirm">) {
  const id = useId();
  const [isReviewed, setIsReviewed] = useState(false);
  const [branches, setBranches] = useState<Branches>();
  // What is published is what was read as the dialog opened, and is told here.
  const [reading] = useState(readBranches);
  useEffect(() => {
    reading.then(setBranches, (error) => setBranches({ failure: messageOf(error, "no server answers") }));
  }, [reading]);
  const known =
    branches &&
    !("failure" in branches) &&
    branches.problem === undefined &&
    branches.onlyThere.length + branches.leftBehind.length === 0
      ? branches
      : undefined;
  return (
    <>
      <AlertDialogHeader>
        <AlertDialogTitle>Publish rewritten role records?</AlertDialogTitle>
        <AlertDialogDescription className="text-left">
          This rewrites your signed membership history for {identifier}. Other clients resolve authority from
          what you publish, not from this preview. The deprecated maintainers projection is regenerated from
          your edited records.
        </AlertDialogDescription>
      </AlertDialogHeader>
      <div role="status" className="space-y-2 text-sm wrap-anywhere">
        {branches ? <BranchesAfterRepair branches={branches} /> : "Looking where the branches will stand…"}
      </div>
      <div className="flex items-start gap-3 text-sm">
        <Checkbox
          id={id}
          aria-label="Confirm you reviewed the preview"
          className="mt-0.5"
          checked={isReviewed}
          onCheckedChange={(checked) => setIsReviewed(checked === true)}
        />
        <label htmlFor={id}>
          I have reviewed the preview above and understand this replaces the role records of my announcement.
        </label>
      </div>
      <AlertDialogFooter>
        <AlertDialogCancel>Cancel</AlertDialogCancel>
        <Button
          variant="destructive"
          disabled={!isReviewed || !known}
          onClick={() => known && onConfirm(known)}
        >
          Publish replacement
        </Button>
      </AlertDialogFooter>
    </>
  );
}

function BranchesAfterRepair({ branches }: { branches: NonNullable<Branches> }) {
  const { basePath } = useRepoContext();
  if ("failure" in branches)
    return (
      <p className="text-danger">
        Nobody can tell where the branches will stand ({branches.failure}). Close this and try again in a
        moment.
      </p>
    );
  const { takeOver, ownAgain, fallBack, dropped, onlyThere, leftBehind, toPush, problem, isUnread } =
    branches;
  if (problem !== undefined)
    return (
      <p className="text-danger">
        <RefusalText text={problem} basePath={basePath} />
      </p>
    );
  if (ownAgain)
    return (
      <>
        <p>
          {ownAgain === "as-signed-last"
            ? "Your branches and tags are where you signed them last."
            : "Your repository gets back the name, description, branches and tags that it had before you joined the other one. If you have pushed anything since, push it again."}
        </p>
        <p>
          If the other one still lists you, ask its lead to remove you first: some git servers would show your
          branches there, too.
        </p>
      </>
    );
  if (onlyThere.length > 0)
    return (
      <p className="text-danger">
        These branches and tags are only on the git server of whoever joins, which would drop them:{" "}
        <Names>{onlyThere}</Names>. Propose them here as a pull request first, or delete them there.
      </p>
    );
  if (leftBehind.length > 0)
    return (
      <p className="text-danger">
        These branches and tags are only on git servers that the repository would no longer name:{" "}
        <Names>{leftBehind}</Names>. Push them to a server of those who stay first. If they have none, ask
        them to add one in the settings.
      </p>
    );
  if (!takeOver && !fallBack && dropped.length === 0 && !isUnread)
    return <p>The repository’s branches and tags stay where they are.</p>;
  return (
    <>
      {takeOver && <p>The repository’s branches and tags stay where they are: you sign them in your name.</p>}
      {takeOver && toPush.length > 0 && (
        <p>
          Your own git servers don’t have all of them yet: push <Names>{toPush}</Names> there afterwards.
          Until then, nobody can be invited.
        </p>
      )}
      {dropped.map(({ pubkey, names }) => (
        <p key={pubkey}>
          The git servers of <UserName pubkey={pubkey} /> follow this repository from then on. They drop the
          branches and tags that are only there: <Names>{names}</Names>.
        </p>
      ))}
      {fallBack && (
        <p>
          You were the last to sign the branches. Until another maintainer merges or pushes, they show as they
          were signed before. The next merge keeps what you pushed, unless the git servers have gone back as
          well: to be sure, publish this once another maintainer has merged or pushed.
        </p>
      )}
      {isUnread && (
        <p className="text-warning">
          Too few git servers answer now, so branches that former maintainers pushed may be lost. To be sure,
          close this and try again later.
        </p>
      )}
    </>
  );
}
