import { type Rights, rightsIn } from "@/events/authority/rights";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useRepoContext } from "./repo-context";

/** What whoever is signed in may do in the repository that is open. */
export function useOwnRights(): Rights {
  return rightsIn(useRepoContext().repo, useActivePubkey());
}
