import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useRepoContext } from "@/repo/repo-context";

/** Coordinators run a workflow again when a maintainer asks for it. */
export function useCanRetry(): boolean {
  const visitor = useActivePubkey();
  const { confirmedMaintainers } = useRepoContext().repo;
  return visitor !== undefined && confirmedMaintainers.includes(visitor);
}
