/*
 * Puts the preview of a staged roster into words, before it is saved. It decides nothing itself:
 * the preview has already sorted people into groups, and each group that isn't empty gets its own
 * sentence.
 */
import { RefusalText } from "@/admin/membership/refusal-text";
import type { RosterPreview } from "@/admin/membership/roster-preview";
import { UserNames } from "@/identity/people/people-list";
import { UserName } from "@/identity/people/user-link";

/** Nobody is to be surprised by what a removal or an invitation brings with it. */
export function RosterSideEffects({
  preview: { leaving, askedAgain, kept, backAtOnce },
  basePath,
}: {
  preview: RosterPreview;
  basePath: string;
}) {
  // The people in kept get a paragraph each, unlike the other groups, because each has their own
  // way on. That text goes through RefusalText, which also needs the base path.
  return (
    <>
      {leaving.length > 0 && (
        <p>
          <UserNames pubkeys={leaving} /> will lose the role as well: only people who go list them. To keep
          somebody, invite them too.
        </p>
      )}
      {askedAgain.length > 0 && (
        <p>
          <UserNames pubkeys={askedAgain} /> will have to accept your invitation again: their own announcement
          names only people who go.
        </p>
      )}
      {kept.map(({ pubkey, wayOn }) => (
        <p key={pubkey}>
          <UserName pubkey={pubkey} /> will stay a maintainer for now, since others list them too. After
          saving, ask <RefusalText text={wayOn} basePath={basePath} />.
        </p>
      ))}
      {backAtOnce.length > 0 && (
        <p>
          <UserNames pubkeys={backAtOnce} /> will be back at once, without having to accept: their own
          announcement still has the role.
        </p>
      )}
    </>
  );
}
