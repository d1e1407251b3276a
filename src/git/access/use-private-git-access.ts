/*
 * Runs the access check of a private repository as an effect and keeps the result in state beside
 * the key it was made for. That key joins what the result depends on, so a change of account,
 * session or URLs turns the answer back to undefined until another check has ended.
 */
import { use$ } from "applesauce-react/hooks/use-$";
import { useEffect, useState } from "react";
import { privateRegistryVersion } from "@/device/private-repository-registry";
import { useSignerAccount } from "@/identity/accounts/use-signer-account";
import { endedPrivateGitAccesses, privateGitRelayListState } from "./private-relay-session";
import { isAdmittedServer, type PrivateAccess, verifyPrivateAccess } from "./verify-private-access";

/** The servers of a private repository that the signed-in person may read; undefined while that is verified. */
export function usePrivateGitAccess(
  cloneUrls: readonly string[],
  isPrivate: boolean,
): PrivateAccess | undefined {
  const account = useSignerAccount();
  const { generation, status } = use$(privateGitRelayListState);
  const ended = use$(endedPrivateGitAccesses);
  // The value goes unused: the subscription renders the component again, so that the filter below
  // reads the registry anew.
  use$(privateRegistryVersion);
  const urlList = cloneUrls.join("\n");
  const admitted = isPrivate ? cloneUrls.filter(isAdmittedServer).join("\n") : "";
  // Relays are admitted once the person's list of private relays has been read.
  const isWaiting = !isPrivate || (admitted === "" && status === "loading");
  const key = isWaiting ? undefined : [generation, ended, account?.pubkey, urlList, admitted].join("\0");
  const [verified, setVerified] = useState<{ key: string; access: PrivateAccess }>();
  useEffect(() => {
    if (key === undefined) return;
    const run = new AbortController();
    // Splitting an empty string would give one empty URL instead of none.
    const urls = urlList === "" ? [] : urlList.split("\n");
    verifyPrivateAccess(urls, account, generation, run.signal).then((access) => {
      // A check that a newer key or unmounting has aborted must not overwrite later state.
      if (!run.signal.aborted) setVerified({ key, access });
    });
    return () => run.abort();
  }, [key, urlList, account, generation]);
  return verified && verified.key === key ? verified.access : undefined;
}
