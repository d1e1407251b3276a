import type { ComponentProps } from "react";
import { UserLink } from "@/identity/people/user-link";
import { buildUserPath } from "@/links/person-identifier";

/** Who runs a CI service; leads to what is known of it there. */
export function CoordinatorChip({
  pubkey,
  ...look
}: Pick<
  ComponentProps<typeof UserLink>,
  "pubkey" | "avatarSize" | "className" | "nameClassName" | "withAddress"
>) {
  return <UserLink pubkey={pubkey} profilePath={`/coordinator${buildUserPath(pubkey)}`} {...look} />;
}
