import { BehaviorSubject } from "rxjs";
import { isSameMap } from "@/lib/same-map";
import { type AnsweringServer, answeringServers } from "./answering-servers";
import type { CloneUrlManager } from "./clone-url-tracker";
import { compareServers } from "./compare-servers";
import { type AuthoritativeRef, createInitialGitPoolState, type GitPoolState } from "./pool-state";
import { deriveAuthoritativeRefs, deriveEffectiveRefs, headRefOf, type RefEvidence } from "./ref-authority";
import type { RefProofs } from "./ref-proofs";
import type { RepositoryStateTracker } from "./repository-state-tracker";
import { resolveSignedRefs, type SignedRefs } from "./signed-refs";

/** What others decide; the rest of the record follows from it. */
export type PoolStateChange = Partial<
  Omit<
    GitPoolState,
    | "urls"
    | "retryAt"
    | "defaultBranch"
    | "authoritativeRefs"
    | "authoritativeHead"
    | "effectiveRefs"
    | "crossRefDiscrepancies"
  >
>;

/**
 * Works a value out again only when one of its inputs is another object, and keeps the old value when the new
 * one equals it: whoever watches it can compare references.
 */
class Derived<T> {
  private inputs: readonly unknown[] = [];

  constructor(
    private value: T,
    private readonly isEqual: (a: T, b: T) => boolean,
  ) {}

  get(inputs: readonly unknown[], derive: () => T): T {
    const before = this.inputs;
    if (inputs.length === before.length && inputs.every((input, i) => input === before[i])) return this.value;
    this.inputs = inputs;
    const next = derive();
    if (!this.isEqual(this.value, next)) this.value = next;
    return this.value;
  }
}

function isSameRef(a: AuthoritativeRef | undefined, b: AuthoritativeRef | undefined): boolean {
  return (
    a?.commitId === b?.commitId &&
    a?.tagId === b?.tagId &&
    a?.source === b?.source &&
    a?.sourceUrl === b?.sourceUrl &&
    a?.isPending === b?.isPending &&
    a?.ahead?.join() === b?.ahead?.join() &&
    a?.signed?.commitId === b?.signed?.commitId &&
    a?.signed?.tagId === b?.signed?.tagId
  );
}

const isSameRefMap = (a: GitPoolState["effectiveRefs"], b: GitPoolState["effectiveRefs"]) =>
  isSameMap(a, b, isSameRef);

function isSameRecord(a: GitPoolState, b: GitPoolState): boolean {
  return (Object.keys(b) as (keyof GitPoolState)[]).every((key) => a[key] === b[key]);
}

/** The published state of a pool. Each change brings along what follows from the servers and the signed state. */
export class LivePoolState {
  readonly changes = new BehaviorSubject(createInitialGitPoolState());
  private readonly answering = new Derived<readonly AnsweringServer[]>([], Object.is);
  private readonly signedRefs = new Derived<SignedRefs>(undefined, Object.is);
  private readonly discrepancies = new Derived(this.value.crossRefDiscrepancies, Object.is);
  private readonly authoritativeRefs = new Derived(this.value.authoritativeRefs, isSameRefMap);
  private readonly effectiveRefs = new Derived(this.value.effectiveRefs, isSameRefMap);

  constructor(
    private readonly servers: CloneUrlManager,
    private readonly signed: RepositoryStateTracker,
    private readonly proofs: Pick<
      RefProofs,
      "descentOf" | "commitOfTag" | "isUnreadable" | "revision" | "tagRevision"
    >,
  ) {}

  get value(): GitPoolState {
    return this.changes.value;
  }

  /** What the authority of refs rests on. Its parts stay the same while servers and signed state say nothing new. */
  get evidence(): RefEvidence {
    return this.gatherEvidence(this.value.winnerUrl);
  }

  private gatherEvidence(winnerUrl: string | undefined): RefEvidence {
    const { currentState } = this.signed;
    const { descentOf, commitOfTag, isUnreadable, tagRevision } = this.proofs;
    const answering = answeringServers(this.servers.getAll().map(({ state }) => state));
    const servers = this.answering.get(
      answering.flatMap(({ url, infoRefs }) => [url, infoRefs]),
      () => answering,
    );
    const signed = this.signedRefs.get([currentState, servers, tagRevision], () =>
      resolveSignedRefs(currentState, servers, commitOfTag),
    );
    return { servers, signed, signedHeadRef: currentState?.headRef, winnerUrl, descentOf, isUnreadable };
  }

  publish(change: PoolStateChange = {}): void {
    const next = { ...this.value, ...change };
    const evidence = this.gatherEvidence(next.winnerUrl);
    const { servers, signed, winnerUrl } = evidence;

    const trackers = this.servers.getAll();
    const told = trackers.flatMap(({ state: { url, status, infoRefs } }) => [url, status, infoRefs]);
    next.crossRefDiscrepancies = this.discrepancies.get([signed, ...told], () => {
      const states = trackers.map(({ state }) => state);
      const { statuses, discrepancies } = compareServers(states, signed);
      for (const tracker of trackers) tracker.updateRefStatus(statuses.get(tracker.url));
      return discrepancies;
    });
    next.urls = this.servers.toStateRecord();
    next.retryAt = this.signed.retryAt;

    next.authoritativeRefs = this.authoritativeRefs.get(
      [servers, signed, winnerUrl, this.proofs.revision],
      () => deriveAuthoritativeRefs(evidence),
    );
    next.effectiveRefs = this.effectiveRefs.get(
      [next.viewSource, next.authoritativeRefs, signed, ...told],
      () => deriveEffectiveRefs(next.viewSource, next.authoritativeRefs, signed, next.urls),
    );
    const headRef = headRefOf(evidence);
    const head = next.authoritativeRefs.get(headRef ?? "") ?? shownHead(next);
    if (!isSameRef(head, next.authoritativeHead)) next.authoritativeHead = head;
    next.defaultBranch =
      branchName(next.urls.get(next.viewSource)?.headRef ?? headRef) ?? this.value.defaultBranch;
    if (!isSameRecord(this.value, next)) this.changes.next(next);
  }
}

const branchName = (ref: string | undefined) => /^refs\/heads\/(.+)$/.exec(ref ?? "")?.[1];

/** Without any HEAD, the commit that the servers are read at. */
function shownHead({ latestCommit, winnerUrl }: GitPoolState): AuthoritativeRef | undefined {
  return latestCommit && { commitId: latestCommit.hash, source: "git", sourceUrl: winnerUrl };
}
