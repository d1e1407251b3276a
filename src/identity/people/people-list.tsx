import { Fragment, type ReactNode } from "react";
import { UserAvatar } from "./user-avatar";
import { UserLink, UserName } from "./user-link";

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

/** The same without links, as texts about people's roles name them. */
export function UserNames({ pubkeys }: { pubkeys: readonly string[] }) {
  return pubkeys.map((pubkey, position) => (
    <Fragment key={pubkey}>
      {listSeparator(position, pubkeys.length)}
      <UserName pubkey={pubkey} />
    </Fragment>
  ));
}

const NAMES_SHOWN = 2;
const AVATARS_SHOWN = 4;

/** People in a sentence that has no room for all of them, within something that is a link itself. */
export function ActorList({ pubkeys }: { pubkeys: readonly string[] }) {
  const namedUpTo = pubkeys.length > NAMES_SHOWN + 1 ? NAMES_SHOWN : pubkeys.length;
  const named = pubkeys.slice(0, namedUpTo);
  const pictured = pubkeys.slice(namedUpTo, namedUpTo + AVATARS_SHOWN);
  const others = pubkeys.length - named.length - pictured.length;
  return (
    <>
      {named.map((pubkey, position) => (
        <Fragment key={pubkey}>
          {listSeparator(position, namedUpTo === pubkeys.length ? namedUpTo : namedUpTo + 1)}
          <UserLink pubkey={pubkey} variant="inline" noLink />
        </Fragment>
      ))}
      {pictured.length > 0 && (
        <span className="whitespace-nowrap">
          {" and "}
          {pictured.map((pubkey) => (
            <span key={pubkey} className="mr-0.5 inline-flex align-middle">
              <UserAvatar pubkey={pubkey} size="xs" noHoverCard />
            </span>
          ))}
          {others > 0 && ` +${others}`}
        </span>
      )}
    </>
  );
}
