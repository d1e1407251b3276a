import type { RepositoryView } from "@/events/authority/repository-view";
import { openGitServers } from "@/git/access/open-git-servers";
import { useGitReadState } from "@/git/pool/use-git-read";
import { readRefsAfterMove } from "@/git/push/refs-on-servers";
import { type SignerAccount, useSignerAccount } from "@/identity/accounts/use-signer-account";
import { shortRefName } from "@/lib/ref-name";
import { useRepoContext, useRepoState } from "@/repo/repo-context";
import { Names } from "@/ui/name";

interface BranchesLeftBehindProps {
  repo: RepositoryView;
  /** Where the code is once people are gone. */
  cloneUrls: readonly string[];
}

/** What goes with somebody's git servers: later on, nobody could bring it back from there. */
export function BranchesLeftBehind(props: BranchesLeftBehindProps) {
  const account = useSignerAccount();
  return account ? <Reading {...props} account={account} /> : null;
}

function Reading({ repo, cloneUrls, account }: BranchesLeftBehindProps & { account: SignerAccount }) {
  const { pool } = useRepoContext().git;
  const latest = useRepoState().repoState?.event;
  const { state } = useGitReadState(pool, [latest?.id, ...cloneUrls].join(), {
    read: () =>
      readRefsAfterMove(repo, latest, cloneUrls, (urls, signal) =>
        openGitServers(urls, repo.isPrivate, account, signal),
      ),
  });
  const refs = state.status === "read" ? state.value.leftBehind : []; // saving fails with the same reason
  if (refs.length === 0) return null;
  return (
    <p>
      Only git servers of people who go have the last push to{" "}
      <Names>{refs.map(({ name }) => shortRefName(name))}</Names>. To keep it here, push it to another server
      first.
    </p>
  );
}
