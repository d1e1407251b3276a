/*
 * Keeps the one record of a pool's state and emits a new one only when some field of it has
 * changed. A publish lays the change over the current record, gathers evidence from servers,
 * signed state and proofs, and then derives the other fields in an order where later ones read
 * earlier ones. The costly steps are cached by the identity of their inputs, so unchanged inputs
 * give back the same object, and the final comparison by reference can tell that nothing is new.
 */
import { BehaviorSubject } from "rxjs";
import { branchName } from "@/lib/ref-name";
import { isSameMap } from "@/lib/same-map";
import { serversWithRefs } from "./answering-servers";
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
    | "headRef"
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
  /**
   * Empty at first, which equals an empty list of inputs: while no server has given refs, `told`
   * returns its initial value without deriving.
   */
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
    // An equal result is dropped in favour of the old object, so a later step that takes this
    // value as an input isn't worked out again either.
    if (!this.isEqual(this.value, next)) this.value = next;
    return this.value;
  }
}

/**
 * Two undefined refs are the same. `ahead` is compared by its joined text, so a new array with the
 * same ids in the same order makes no difference, but another order does.
 */
function isSameRef(a: AuthoritativeRef | undefined, b: AuthoritativeRef | undefined): boolean {
  return (
    a?.commitId === b?.commitId &&
    a?.tagId === b?.tagId &&
    a?.isUnread === b?.isUnread &&
    a?.source === b?.source &&
    a?.sourceUrl === b?.sourceUrl &&
    a?.isPending === b?.isPending &&
    a?.isLost === b?.isLost &&
    a?.isSubstitute === b?.isSubstitute &&
    a?.targetType === b?.targetType &&
    a?.ahead?.join() === b?.ahead?.join() &&
    a?.signed?.commitId === b?.signed?.commitId &&
    a?.signed?.tagId === b?.signed?.tagId
  );
}

const isSameRefMap = (a: GitPoolState["effectiveRefs"], b: GitPoolState["effectiveRefs"]) =>
  isSameMap(a, b, isSameRef);

/**
 * Shallow: a map built anew with equal content counts as a change, which is why the ref maps go
 * through Derived first.
 */
function isSameRecord(a: GitPoolState, b: GitPoolState): boolean {
  return (Object.keys(b) as (keyof GitPoolState)[]).every((key) => a[key] === b[key]);
}

/** The published state of a pool. Each change brings along what follows from the servers and the signed state. */
export class LivePoolState {
  /**
   * Has to stay above the fields that start from `this.value`, since initializers run in order and
   * that getter reads this subject.
   */
  readonly changes = new BehaviorSubject(createInitialGitPoolState());
  private readonly told = new Derived(serversWithRefs([]), Object.is);
  private readonly signedRefs = new Derived<SignedRefs>(undefined, Object.is);
  private readonly discrepancies = new Derived(this.value.crossRefDiscrepancies, Object.is);
  private readonly authoritativeRefs = new Derived(this.value.authoritativeRefs, isSameRefMap);
  private readonly effectiveRefs = new Derived(this.value.effectiveRefs, isSameRefMap);

  constructor(
    private readonly servers: CloneUrlManager,
    private readonly signed: RepositoryStateTracker,
    private readonly proofs: Pick<
      RefProofs,
      "descentOf" | "taggedObjectOf" | "isLost" | "revision" | "tagRevision"
    >,
  ) {}

  get value(): GitPoolState {
    return this.changes.value;
  }

  /** What the authority of refs rests on. Its parts stay the same while servers and signed state say nothing new. */
  get evidence(): RefEvidence {
    return this.gatherEvidence(this.value);
  }

  /**
   * Takes the winner as an argument because publish passes the record in the making, whose winner
   * may differ from the published one.
   */
  private gatherEvidence({ winnerUrl }: Pick<GitPoolState, "winnerUrl">): RefEvidence {
    const { currentState } = this.signed;
    const { descentOf, taggedObjectOf, isLost, tagRevision } = this.proofs;
    const states = this.servers.getAll().map(({ state }) => state);
    // A server with refs adds three inputs, one without adds none. The status counts only as ok or
    // not, so a change from one failure to another derives nothing anew.
    const { servers, lostServers } = this.told.get(
      states.flatMap(({ url, status, infoRefs }) => (infoRefs ? [url, status === "ok", infoRefs] : [])),
      () => serversWithRefs(states),
    );
    // `taggedObjectOf` stays the same function when its answers change, so `tagRevision` is the
    // input that stands for them.
    const signed = this.signedRefs.get([currentState, servers, tagRevision], () =>
      resolveSignedRefs(currentState, servers, taggedObjectOf),
    );
    return {
      servers,
      lostServers,
      signed,
      signedHeadRef: currentState?.headRef,
      winnerUrl,
      isLost,
      descentOf,
      taggedObjectOf,
    };
  }

  /**
   * Without an argument it only works out again what follows from servers, signed state and
   * proofs.
   */
  publish(change: PoolStateChange = {}): void {
    const next = { ...this.value, ...change };
    const evidence = this.gatherEvidence(next);
    const { servers, lostServers, signed, winnerUrl } = evidence;

    const trackers = this.servers.getAll();
    const told = trackers.flatMap(({ state: { url, status, infoRefs } }) => [url, status, infoRefs]);
    // The callback also sets the ref status on each tracker, and only when an input has changed.
    // It comes before the trackers are turned into `urls` below.
    next.crossRefDiscrepancies = this.discrepancies.get([signed, ...told], () => {
      const states = trackers.map(({ state }) => state);
      const { statuses, discrepancies } = compareServers(states, signed);
      for (const tracker of trackers) tracker.updateRefStatus(statuses.get(tracker.url));
      return discrepancies;
    });
    next.urls = this.servers.toStateRecord();
    next.retryAt = this.signed.retryAt;

    next.authoritativeRefs = this.authoritativeRefs.get(
      [servers, lostServers, signed, winnerUrl, this.proofs.revision],
      () => deriveAuthoritativeRefs(evidence, this.value.authoritativeRefs),
    );
    next.effectiveRefs = this.effectiveRefs.get(
      [next.viewSource, next.authoritativeRefs, signed, servers, lostServers],
      () => deriveEffectiveRefs(next.viewSource, next.authoritativeRefs, evidence),
    );
    next.headRef = headRefOf(evidence);
    const head = next.headRef && next.authoritativeRefs.get(next.headRef);
    // The head from the previous record was copied into `next`; keeping that object when its
    // fields are equal avoids an emission for nothing.
    if (!isSameRef(head, next.authoritativeHead)) next.authoritativeHead = head;
    const ownHeadRef = next.urls.get(next.viewSource)?.headRef;
    // The HEAD of the viewed server counts only if the refs on show contain it; otherwise the
    // authoritative head ref names the default branch.
    const isOwnShown = ownHeadRef !== undefined && next.effectiveRefs.has(ownHeadRef);
    next.defaultBranch = branchName(isOwnShown ? ownHeadRef : next.headRef);
    if (!isSameRecord(this.value, next)) this.changes.next(next);
  }
}
