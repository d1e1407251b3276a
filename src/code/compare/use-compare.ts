/*
 * Works out what two refs have apart from each other and offers it to components as a state.
 * useCompare turns the resolved refs and the attempt into one string, and a change of that string
 * starts another read through compareRefs. This asks the servers about the refs, resolves the
 * names again from the state that results, and only then compares commits. Expected failures come
 * back as error states, not as exceptions.
 */
import type { MergeBases } from "@/git/commit-graph";
import type { GitCommit } from "@/git/objects/commit-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { compareToShow, MOST_COMMITS_APART, type NoAnswer } from "@/git/pool/history-queries";
import { useGitReadState } from "@/git/pool/use-git-read";
import { formatCount } from "@/lib/number-text";
import { noCommitText } from "../refs/ref-list";
import { type CompareRefResolution, resolveCompareRef } from "../refs/ref-resolution";

/** How many commits are listed. */
const COMPARE_COMMIT_LIMIT = 200;

export type CompareState =
  | { kind: "idle" }
  | { kind: "loading" }
  | {
      kind: "ready";
      mergeBases: MergeBases;
      headCommit: GitCommit;
      /** The newest of those that only the head has. */
      commits: readonly GitCommit[];
      /** Counts all commits that only the head has. */
      ahead: number;
      /**
       * Counts the commits that only the base has; they aren't listed.
       */
      behind: number;
    }
  | {
      kind: "error";
      message: string;
      /** Another attempt can't change it. */
      isFinal?: boolean;
    };

const IDLE: CompareState = { kind: "idle" };
const LOADING: CompareState = { kind: "loading" };

/**
 * Limited to these methods so that a plain object which has them can serve as the pool, as it does
 * in the tests.
 */
type Pool = Pick<
  GitServerPool,
  | "resolveRef"
  | "getState"
  | "isWholeHistory"
  | "getCommitHistory"
  | "getSingleCommit"
  | "getCommits"
  | "getCommitsBeyond"
>;

/** What one commit has that the other has not. The refs are checked first: they may have moved meanwhile. */
export async function compareRefs(
  pool: Pool,
  sides: readonly [base: CompareRefResolution, head: CompareRefResolution],
  signal: AbortSignal,
): Promise<CompareState> {
  // Commit ids and HEAD aren't asked about. The results are dropped, because what counts is the
  // state of the pool: it must be read after this wait, or a ref that moved would be compared at
  // its old commit.
  await Promise.all(
    sides.map(
      ({ kind, fullName }) => (kind === "branch" || kind === "tag") && fullName && pool.resolveRef(fullName),
    ),
  );
  const state = pool.getState();
  // HEAD takes along the commit it was resolved with. A branch or tag is given none, so it
  // resolves to where it points now.
  const [base, head] = sides.map(({ requested, kind, commitId }) =>
    resolveCompareRef(requested, state, kind === "head" ? commitId : undefined),
  );
  if (!base || !head) return { kind: "error", message: "One of the selected refs is no longer available." };
  for (const { requested, fullName } of [base, head]) {
    // When there is such a text for a ref, no comparison is tried. A side without a full name has
    // no entry to look up and passes.
    const noCommit = noCommitText(fullName && state.effectiveRefs.get(fullName));
    if (noCommit) return { kind: "error", message: `The tag ${requested} ${noCommit}.`, isFinal: true };
  }
  const comparison = await compareToShow(pool, base.commitId, head.commitId, signal);
  // A string is the reason why there is no answer; a comparison is an object.
  if (typeof comparison === "string") return explain(comparison);
  const { mergeBases, headCommit, baseOnlyCommits, headOnlyCommits } = comparison;
  // Both counts are taken from the uncut lists, so ahead can be larger than the number of commits
  // handed over.
  return {
    kind: "ready",
    mergeBases,
    headCommit,
    commits: headOnlyCommits.slice(0, COMPARE_COMMIT_LIMIT),
    ahead: headOnlyCommits.length,
    behind: baseOnlyCommits.length,
  };
}

function explain(reason: NoAnswer): CompareState {
  const limit = formatCount(MOST_COMMITS_APART);
  // There is no default case, so that strict type checks demand an answer here for each new
  // reason.
  switch (reason) {
    case "aborted":
      // An aborted read has found nothing out, so it is no error to show.
      return LOADING;
    case "unread":
      // The one reason here that isn't final: another attempt may reach a server that has the
      // commits.
      return { kind: "error", message: "The commits of these refs could not be loaded from any Git server." };
    case "too-far":
      return { kind: "error", message: `These refs are more than ${limit} commits apart.`, isFinal: true };
    case "missing":
      return {
        kind: "error",
        message: "No Git server has enough of the commits of these refs to compare them.",
        isFinal: true,
      };
    case "unrelated":
      return {
        kind: "error",
        message: `No common ancestor was found within ${limit} commits.`,
        isFinal: true,
      };
  }
}

/** Compares anew whenever one of the refs has moved, and with each attempt. */
export function useCompare(
  pool: GitServerPool | undefined,
  base: CompareRefResolution | undefined,
  head: CompareRefResolution | undefined,
  attempt: number,
): CompareState {
  // Refs are resolved on every render: only what they stand for makes another comparison.
  const subject = pool && base && head && JSON.stringify([base, head, attempt]);
  const { state } = useGitReadState<CompareState>(pool, subject, {
    read: base && head && ((pool, signal) => compareRefs(pool, [base, head], signal)),
  });
  // Comes before the state is looked at: without a pool and two refs there is nothing that it
  // could tell about.
  if (!subject) return IDLE;
  if (state.status === "reading") return LOADING;
  if (state.status === "read") return state.value;
  // Reached when the read itself failed instead of returning an error state. It isn't marked as
  // final, so it may be tried again.
  return { kind: "error", message: state.reason ?? "Could not compare these refs." };
}
