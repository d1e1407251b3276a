import { commitIdsMatch } from "../objects/commit-ids";
import type { GitCommit } from "../objects/commit-objects";
import {
  type DescentVerdict,
  getStateRefAnchor,
  groupServerRefCandidates,
  pickGroupSource,
  type RefEvidence,
  type ServerRefCandidate,
} from "./ref-authority";

/** How far back a server's commit may lie ahead of the signed one. */
export const ANCESTRY_HISTORY_DEPTH = 500;

/**
 * Reads from the candidate back to the stop commit, or as far as `ANCESTRY_HISTORY_DEPTH`; undefined when no
 * server gives enough to decide.
 */
export type ReadAncestry = (
  candidate: ServerRefCandidate,
  stopCommit: string,
) => Promise<readonly GitCommit[] | undefined>;

/** Proves by their history which of the servers' commits descend from the signed ones. */
export class AncestryVerifier {
  private readonly verdicts = new Map<string, DescentVerdict>();
  private readonly walks = new Map<string, Promise<void>>();
  /** Grows with every new verdict, so that what rests on them can be worked out again. */
  revision = 0;

  constructor(private readonly readAncestry: ReadAncestry) {}

  readonly descentOf = (ref: string, ancestor: string, commitId: string): DescentVerdict =>
    this.verdicts.get(keyOf(ref, ancestor, commitId)) ?? "pending";

  /** Completes once every server's commit for the ref has been judged, as far as the servers let it. */
  async ensureRefVerification(ref: string, { servers, state, winnerUrl }: RefEvidence): Promise<void> {
    const signed = state?.refs.find(({ name }) => name === ref);
    if (!signed) return;
    const groups = groupServerRefCandidates(servers, ref);
    const anchor = getStateRefAnchor(signed.commitId, groups);
    await Promise.all(
      groups
        .filter(({ commitId }) => !commitIdsMatch(commitId, anchor))
        .map((group) => this.ensureCandidateVerification(ref, anchor, pickGroupSource(group, winnerUrl))),
    );
  }

  private async ensureCandidateVerification(
    ref: string,
    anchor: string,
    candidate: ServerRefCandidate,
  ): Promise<void> {
    const key = keyOf(ref, anchor, candidate.commitId);
    const known = this.verdicts.get(key);
    // What could not be read is tried again; until then the earlier verdict stands, or the ref would flicker.
    if (known !== undefined && known !== "unavailable") return;
    const walk = this.walks.get(key) ?? this.walk(key, anchor, candidate);
    this.walks.set(key, walk);
    await walk;
  }

  private async walk(key: string, anchor: string, candidate: ServerRefCandidate): Promise<void> {
    const history = await this.readAncestry(candidate, anchor).catch(() => undefined);
    const ids = history?.map(({ hash }) => hash);
    const verdict = !ids
      ? "unavailable"
      : ids.some((id) => commitIdsMatch(id, anchor))
        ? new Set(ids)
        : "unrelated";
    if (verdict !== this.verdicts.get(key)) this.revision++;
    this.verdicts.set(key, verdict);
    this.walks.delete(key);
  }
}

function keyOf(ref: string, ancestor: string, commitId: string): string {
  return `${ref}\0${ancestor}\0${commitId}`;
}
