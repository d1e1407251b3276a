import { type RefName, tagName } from "@/lib/ref-name";
import { objectIdOf } from "@/lib/ref-object";
import { isAbbreviationOf } from "../objects/commit-ids";
import type { GitCommit } from "../objects/commit-objects";
import type { AnsweringServer } from "./answering-servers";
import { Findings } from "./findings";
import {
  type DescentOf,
  findSubstitute,
  findUnsignedRef,
  pickGroupSource,
  type RefEvidence,
  rivalGroups,
  type ServerRefCandidate,
} from "./ref-authority";
import type { TaggedObject, TaggedObjectOf } from "./signed-refs";

/** How far back a server's commit may lie ahead of the signed one. */
export const ANCESTRY_HISTORY_DEPTH = 500;

/** What proofs are read with. Each gives undefined when no server supplies enough to decide. */
interface ProofReaders {
  /** Reads from the candidate back to the stop commit, or as far as `ANCESTRY_HISTORY_DEPTH`. */
  readAncestry: (
    candidate: ServerRefCandidate,
    stopCommit: string,
  ) => Promise<readonly GitCommit[] | undefined>;
  /** What an annotated tag stands for; anything else stands for itself. */
  readTaggedObject: (id: string) => Promise<TaggedObject | undefined>;
  /** Whether all servers say that they lack a commit. */
  findLoss: (commitId: string) => Promise<boolean | undefined>;
}

/** Whoever says to have a lost commit is a reason to look for it again: a push may have brought it. */
const lossKey = (ref: RefName, commitId: string, servers: readonly AnsweringServer[]) =>
  [commitId, ...servers.flatMap(({ url, refs }) => (refs.get(ref)?.commitId === commitId ? url : []))].join(
    " ",
  );

const keyOf = (ancestor: string, commitId: string) => `${ancestor} ${commitId}`;

/** Proves what refs stand for: by the signed tags themselves, and by the history of commits that go beyond signed ones. */
export class RefProofs {
  private readonly descents = new Findings<"unrelated" | ReadonlySet<string>>();
  private readonly taggedObjects = new Findings<TaggedObject>();
  private readonly losses = new Findings<boolean>();

  constructor(private readonly readers: ProofReaders) {}

  /** Changes with every new proof. */
  get revision(): number {
    return this.descents.revision + this.taggedObjects.revision + this.losses.revision;
  }

  /** Changes with every tag that was read. */
  get tagRevision(): number {
    return this.taggedObjects.revision;
  }

  readonly descentOf: DescentOf = (ancestor, commitId) =>
    this.descents.get(keyOf(ancestor, commitId)) ?? "pending";

  readonly taggedObjectOf: TaggedObjectOf = (id) => this.taggedObjects.get(id);

  readonly isLost: RefEvidence["isLost"] = (ref, commitId, servers) =>
    this.losses.revision > 0 && this.losses.get(lossKey(ref, commitId, servers)) === true;

  /** Servers are asked anew: what they lacked they may have by now. All that hashes prove still holds. */
  doubtLosses(): void {
    this.losses.doubt();
  }

  /** Completes once all that servers have for the ref has been judged, as far as they let it. */
  async ensure(ref: RefName, evidence: RefEvidence): Promise<void> {
    const { servers, signed, winnerUrl } = evidence;
    const signedRef = signed?.get(ref);
    if (tagName(ref) !== undefined) {
      const id = objectIdOf(signedRef ?? findUnsignedRef(ref, evidence));
      if (id !== undefined) await this.taggedObjects.ensure(id, () => this.readers.readTaggedObject(id));
      return;
    }
    if (!signedRef) return;
    const { commitId } = signedRef;
    const rivals = rivalGroups(ref, signedRef, servers);
    const verdicts = rivals.map((group) => {
      const judge = () => this.judgeDescent(pickGroupSource(group, winnerUrl), commitId);
      return this.descents.ensure(keyOf(commitId, group.commitId), judge);
    });
    await Promise.all(verdicts);
    if (this.mayBeLost(ref, commitId, rivals, evidence))
      await this.losses.ensure(lossKey(ref, commitId, servers), () => this.readers.findLoss(commitId));
  }

  /** Whoever has a commit that follows it has the signed one too. Others may only say so, against most servers. */
  private mayBeLost(
    ref: RefName,
    commitId: string,
    rivals: readonly { commitId: string }[],
    evidence: RefEvidence,
  ): boolean {
    const { servers } = evidence;
    if (rivals.some((rival) => typeof this.descentOf(commitId, rival.commitId) === "object")) return false;
    const isCalledServed = servers.some(({ refs }) => refs.get(ref)?.commitId === commitId);
    return servers.length > 0 && (!isCalledServed || findSubstitute(ref, commitId, evidence) !== undefined);
  }

  private async judgeDescent(candidate: ServerRefCandidate, signedCommit: string) {
    const history = await this.readers.readAncestry(candidate, signedCommit);
    if (!history) return undefined;
    const ids = new Set(history.map(({ hash }) => hash));
    const isSigned = (id: string) => id === signedCommit || isAbbreviationOf(signedCommit, id);
    return [...ids].some(isSigned) ? ids : "unrelated";
  }
}
