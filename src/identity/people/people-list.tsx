import { Fragment, type ReactNode } from "react";
import { UserLink } from "./user-link";

/** What stands before an entry of a list within a sentence. */
export function listSeparator(position: number, length: number): ReactNode {
  if (position === 0) return null;
  return position === length - 1 ? " and " : ", ";
}

/** People in a sentence. */
export function UserLinkList({ pubkeys }: { pubkeys: readonly string[] }) {
  return pubkeys.map((pubkey, position) => (
    <Fragment key={pubkey}>
      {listSeparator(position, pubkeys.length)}
      <UserLink pubkey={pubkey} variant="inline" />
    </Fragment>
  ));
}
