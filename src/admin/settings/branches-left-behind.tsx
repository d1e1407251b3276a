/*
 * Warns which refs would be left only on git servers that drop out of the repository. Up to two
 * readings are mounted side by side, one for the state as it stands and one for an older state
 * that could be restored. Both ask the servers at once, and `restores` decides which of them may
 * show its result. A reading compares the repository's present clone URLs with those that remain
 * and turns the answer into at most two warnings.
 */
import type { NostrEvent } from "nostr-tools/pure";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { PlacedRef } from "@/events/repository/state-event";
import { openGitServers } from "@/git/access/open-git-servers";
import { useGitReadState } from "@/git/pool/use-git-read";
import type { OpenServers } from "@/git/push/read-refs-to-keep";
import { findSignedLeftBehind, readRefsAfterMove } from "@/git/push/refs-on-servers";
import { type SignerAccount, useSignerAccount } from "@/identity/accounts/use-signer-account";
import { shortRefName } from "@/lib/ref-name";
import { without } from "@/lib/sets";
import { useRepoContext, useRepoState } from "@/repo/repo-context";
import { Names } from "@/ui/name";

interface BranchesLeftBehindProps {
  /**
   * Still the repository before the change: its clone URLs include the ones about to go, which is
   * how `Reading` finds them.
   */
  repo: RepositoryView;
  /** Where the code is once people are gone. */
  cloneUrls: readonly string[];
  /** The state that the branches can go back to. */
  older: NostrEvent | undefined;
  /**
   * Picks the reading on show. If this is true while `older` is undefined, nothing is shown at
   * all.
   */
  restores: boolean;
}

/** What goes with somebody's git servers: later on, nobody could bring it back from there. */
export function BranchesLeftBehind({ older, restores, ...place }: BranchesLeftBehindProps) {
  const account = useSignerAccount();
  // Without an account no reading is mounted, so no server is asked.
  if (!account) return null;
  // Both are read from the start: whoever switches between them waits for no server.
  return (
    <>
      <Reading {...place} account={account} restored={undefined} isChosen={!restores} />
      {older && <Reading {...place} account={account} restored={older} isChosen={restores} />}
    </>
  );
}

interface ReadingProps extends Pick<BranchesLeftBehindProps, "repo" | "cloneUrls"> {
  account: SignerAccount;
  /** Undefined where the branches stay as they are. */
  restored: NostrEvent | undefined;
  /**
   * Hides the result only; the reading itself runs either way.
   */
  isChosen: boolean;
}

function Reading({ repo, cloneUrls, restored, isChosen, account }: ReadingProps) {
  const { pool } = useRepoContext().git;
  const latest = useRepoState().repoState?.event;
  const { state } = useGitReadState(pool, [latest?.id, restored?.id, ...cloneUrls].join(), {
    read: async () => {
      const openServers: OpenServers = (urls, signal) =>
        openGitServers(urls, repo.isPrivate, account, signal);
      // With clone URLs A, B and C now and A and C remaining, this is B.
      const going = without(repo.cloneUrls, cloneUrls);
      // Both questions go out together. When restoring, the second is skipped and `leftBehind`
      // falls back to an empty list, so the warning about the last push belongs to the unrestored
      // state alone.
      const [signed, moved] = await Promise.all([
        findSignedLeftBehind(restored ?? latest, going, cloneUrls, openServers),
        restored ? undefined : readRefsAfterMove(repo, latest, cloneUrls, openServers),
      ]);
      return { signed, leftBehind: moved?.leftBehind ?? [] };
    },
  });
  if (!isChosen || state.status !== "read") return null; // saving fails with the same reason
  const { signed, leftBehind } = state.value;
  return (
    <>
      {signed.length > 0 && (
        <p className="mt-2 rounded-md bg-warning-soft px-3 py-2">
          Only git servers of people who go have <RefNames refs={signed} />. Push that to another server, or
          delete it with git, before you save.
        </p>
      )}
      {leftBehind.length > 0 && (
        <p className="mt-2 rounded-md bg-warning-soft px-3 py-2">
          Only git servers of people who go have the last push to <RefNames refs={leftBehind} />. To keep it
          here, push it to another server first.
        </p>
      )}
    </>
  );
}

function RefNames({ refs }: { refs: readonly PlacedRef[] }) {
  return <Names>{refs.map(({ name }) => shortRefName(name))}</Names>;
}
