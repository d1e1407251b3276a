import type { SignerAccount } from "@/identity/accounts/use-signer-account";
import { GitServerPool } from "../pool/git-server-pool";
import { privateGitRelayListState } from "./private-relay-session";
import { verifyPrivateAccess } from "./verify-private-access";

/**
 * Servers for one question that isn't about the page's own; the caller disposes of them. Those of a private repository
 * are only asked with the account's signature, and nothing is opened where none of them lets it in.
 */
export async function openGitServers(
  cloneUrls: readonly string[],
  isPrivate: boolean,
  account: SignerAccount,
  signal: AbortSignal,
): Promise<GitServerPool | undefined> {
  if (cloneUrls.length === 0) return undefined;
  if (!isPrivate) return new GitServerPool({ cloneUrls });
  const { generation } = privateGitRelayListState.value;
  const access = await verifyPrivateAccess(cloneUrls, account, generation, signal);
  if (access.error !== undefined) throw new Error(access.error);
  return new GitServerPool(access);
}
