import { isAbbreviationOf } from "../objects/commit-ids";
import type { GitCommit } from "../objects/commit-objects";
import { Findings } from "./findings";
import {
  type DescentOf,
  pickGroupSource,
  type RefEvidence,
  rivalGroups,
  type ServerRefCandidate,
} from "./ref-authority";
import { type CommitOfTag, isUnreadTag } from "./signed-refs";

/** How far back a server's commit may lie ahead of the signed one. */
export const ANCESTRY_HISTORY_DEPTH = 500;

/** What proofs are read with. Each gives undefined when no server supplies enough to decide. */
export interface ProofReaders {
  /** Reads from the candidate back to the stop commit, or as far as `ANCESTRY_HISTORY_DEPTH`. */
  readAncestry: (
    candidate: ServerRefCandidate,
    stopCommit: string,
  ) => Promise<readonly GitCommit[] | undefined>;
  /** The commit that an annotated tag stands for; a commit stands for itself. */
  readTaggedCommit: (tagId: string) => Promise<string | undefined>;
}

const keyOf = (ancestor: string, commitId: string) => `${ancestor} ${commitId}`;

/** Proves what refs stand for: by the signed tags themselves, and by the history of commits that go beyond signed ones. */
export class RefProofs {
  private readonly descents = new Findings<"unrelated" | ReadonlySet<string>>();
  private readonly taggedCommits = new Findings<string>();

  constructor(private readonly readers: ProofReaders) {}

  /** Changes with every new proof. */
  get revision(): number {
    return this.descents.revision + this.taggedCommits.revision;
  }

  /** Changes with every signed tag that was read. */
  get tagRevision(): number {
    return this.taggedCommits.revision;
  }

  readonly descentOf: DescentOf = (ancestor, commitId) =>
    this.descents.get(keyOf(ancestor, commitId)) ?? "pending";

  readonly commitOfTag: CommitOfTag = (tagId) =>
    this.isUnreadable(tagId) ? undefined : this.taggedCommits.get(tagId);

  readonly isUnreadable = (tagId: string): boolean => this.taggedCommits.get(tagId) === "unavailable";

  /** Completes once all that servers have for the ref has been judged, as far as they let it. */
  async ensure(ref: string, { servers, signed, winnerUrl }: RefEvidence): Promise<void> {
    const signedRef = signed?.get(ref);
    if (!signedRef) return;
    const { commitId } = signedRef;
    const mayBeTag = signedRef.tagId === undefined && ref.startsWith("refs/tags/");
    if (mayBeTag || isUnreadTag(signedRef)) {
      return this.taggedCommits.ensure(commitId, () => this.readers.readTaggedCommit(commitId));
    }
    await Promise.all(
      rivalGroups(ref, signedRef, servers).map((group) => {
        const judge = () => this.judgeDescent(pickGroupSource(group, winnerUrl), commitId);
        return this.descents.ensure(keyOf(commitId, group.commitId), judge);
      }),
    );
  }

  private async judgeDescent(candidate: ServerRefCandidate, signedCommit: string) {
    const history = await this.readers.readAncestry(candidate, signedCommit);
    if (!history) return undefined;
    const ids = new Set(history.map(({ hash }) => hash));
    const isSigned = (id: string) => id === signedCommit || isAbbreviationOf(signedCommit, id);
    return [...ids].some(isSigned) ? ids : "unrelated";
  }
}
