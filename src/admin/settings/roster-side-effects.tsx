import { Fragment } from "react";
import type { RosterPreview } from "@/admin/membership/roster-preview";
import { UserName } from "@/identity/people/user-link";

function Names({ pubkeys }: { pubkeys: readonly string[] }) {
  return pubkeys.map((pubkey, position) => (
    <Fragment key={pubkey}>
      {position > 0 && (position === pubkeys.length - 1 ? " and " : ", ")}
      <UserName pubkey={pubkey} />
    </Fragment>
  ));
}

/** Nobody is to be surprised by what a removal or an invitation brings with it. */
export function RosterSideEffects({
  preview: { leaving, askedAgain, kept, backAtOnce },
}: {
  preview: RosterPreview;
}) {
  return (
    <>
      {leaving.length > 0 && (
        <p>
          <Names pubkeys={leaving} /> will lose the role as well: only people who go list them. To keep
          somebody, invite them too.
        </p>
      )}
      {askedAgain.length > 0 && (
        <p>
          <Names pubkeys={askedAgain} /> will have to accept your invitation again: their own announcement
          names only people who go.
        </p>
      )}
      {kept.map(({ pubkey, listedBy }) => (
        <p key={pubkey}>
          <UserName pubkey={pubkey} /> will stay a maintainer for now, since others list them too. After
          saving, ask <Names pubkeys={listedBy} /> to remove them here as well.
        </p>
      ))}
      {backAtOnce.length > 0 && (
        <p>
          <Names pubkeys={backAtOnce} /> will be back at once, without having to accept: their own
          announcement still has the role.
        </p>
      )}
    </>
  );
}
