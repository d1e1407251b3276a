import { isPrivateRelay } from "@/device/private-repository-registry";
import type { SignerAccount } from "@/identity/accounts/use-signer-account";
import { failureMessage } from "../wire/git-errors";
import { type GitAuthorizationProvider, getOrCreateAuthorizationProvider } from "./git-authorization";
import { gitServerRelayUrl, probeMembershipOverHttp, SignatureRefusedError } from "./membership-probes";
import { isPrivateGitService } from "./private-service-detection";

/** Which servers of a private repository may be read, and with whose signature; or why none. */
export type PrivateAccess =
  | { cloneUrls: readonly string[]; authorizationProvider: GitAuthorizationProvider; error?: undefined }
  | { cloneUrls?: undefined; authorizationProvider?: undefined; error: string };

/** Whether the relay beside a git server is one on which the account keeps private repositories. */
export function isAdmittedServer(cloneUrl: string): boolean {
  const relayUrl = gitServerRelayUrl(cloneUrl);
  return relayUrl !== undefined && isPrivateRelay(relayUrl);
}

/**
 * Finds the clone URLs that a signed request may go to: an announcement can name any server, but only a private
 * service that the account uses, and that lets it in, may learn of it. Generation is that of the account's
 * private session.
 */
export async function verifyPrivateAccess(
  cloneUrls: readonly string[],
  account: SignerAccount | undefined,
  generation: number,
  signal: AbortSignal,
): Promise<PrivateAccess> {
  if (!account) return { error: "Log in to access this private repository's Git data." };
  if (cloneUrls.length === 0) return { error: "This private repository does not announce a Git server." };
  const providerFor = (roots: readonly string[]) =>
    getOrCreateAuthorizationProvider(account.pubkey, account.signer, roots, String(generation));
  try {
    const services = await filterWaiting(cloneUrls, async (url) => {
      const relayUrl = gitServerRelayUrl(url);
      return relayUrl !== undefined && isPrivateRelay(relayUrl) && isPrivateGitService(relayUrl);
    });
    if (services.passed.length === 0) {
      const error =
        "No announced Git server could be verified as an admitted GRASP-08 or Buzz private service.";
      return { error };
    }
    const provider = providerFor(services.passed);
    const members = await filterWaiting(services.passed, async (url) => {
      await probeMembershipOverHttp(url, provider, signal);
      return true;
    });
    if (members.passed.length === 0) {
      const unsure = members.failures.find((failure) => failure instanceof SignatureRefusedError);
      if (unsure) return { error: unsure.message };
      const reason = members.failures[0] ? ` ${failureMessage(members.failures[0])}` : "";
      return { error: `This account was not accepted by any announced private Git server.${reason}` };
    }
    return { cloneUrls: members.passed, authorizationProvider: providerFor(members.passed) };
  } catch (failure) {
    return { error: failureMessage(failure) || "Private Git access verification failed." };
  }
}

/** Those that pass a test; a test that fails is not passed. */
async function filterWaiting(urls: readonly string[], test: (url: string) => Promise<boolean>) {
  const results = await Promise.allSettled(urls.map(test));
  return {
    passed: urls.filter((_, i) => results[i]?.status === "fulfilled" && results[i].value),
    failures: results.flatMap((result): unknown[] => (result.status === "rejected" ? [result.reason] : [])),
  };
}
