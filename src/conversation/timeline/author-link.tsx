import type { ComponentProps } from "react";
import { useIsNamesake } from "@/identity/people/use-is-namesake";
import { UserLink } from "@/identity/people/user-link";
import { useOptionalRepoContext } from "@/repo/repo-context";

const NOBODY: readonly string[] = [];

/** Who says something about a repository: told from its maintainers, where their name is that of one. */
export function AuthorLink({ pubkey, ...look }: Omit<ComponentProps<typeof UserLink>, "withAddress">) {
  const maintainers = useOptionalRepoContext()?.repo.confirmedMaintainers ?? NOBODY;
  return <UserLink pubkey={pubkey} withAddress={useIsNamesake(pubkey, maintainers)} {...look} />;
}
