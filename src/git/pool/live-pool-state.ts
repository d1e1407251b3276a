import { BehaviorSubject } from "rxjs";
import { isSameMap } from "@/lib/same-map";
import type { InfoRefs } from "../wire/ref-advertisement";
import type { CloneUrlManager } from "./clone-url-tracker";
import { deriveEffectiveInfoRefs } from "./effective-info-refs";
import { type AuthoritativeRef, createInitialGitPoolState, type GitPoolState } from "./pool-state";
import {
  type AnsweringServer,
  answeringServers,
  type DescentOf,
  deriveAuthoritativeHead,
  deriveAuthoritativeRefs,
  deriveEffectiveRefs,
  type RefEvidence,
} from "./ref-authority";
import type { RepositoryStateTracker } from "./repository-state-tracker";

/** What others decide; the rest of the record follows from it. */
export type PoolStateChange = Partial<
  Omit<GitPoolState, "urls" | "retryAt" | "authoritativeRefs" | "authoritativeHead" | "effectiveRefs">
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
  return a?.commitId === b?.commitId && a?.source === b?.source && a?.sourceUrl === b?.sourceUrl;
}

const isSameRefMap = (a: GitPoolState["effectiveRefs"], b: GitPoolState["effectiveRefs"]) =>
  isSameMap(a, b, isSameRef);

function isSameInfoRefs(a: InfoRefs | undefined, b: InfoRefs | undefined): boolean {
  return a !== undefined && b !== undefined && isSameMap(a.refs, b.refs) && isSameMap(a.symrefs, b.symrefs);
}

function isSameRecord(a: GitPoolState, b: GitPoolState): boolean {
  return (Object.keys(b) as (keyof GitPoolState)[]).every((key) => a[key] === b[key]);
}

/** The published state of a pool. Each change brings along what follows from the servers and the signed state. */
export class LivePoolState {
  readonly changes = new BehaviorSubject(createInitialGitPoolState());
  private readonly answering = new Derived<readonly AnsweringServer[]>([], Object.is);
  private readonly authoritativeRefs = new Derived(this.value.authoritativeRefs, isSameRefMap);
  private readonly effectiveRefs = new Derived(this.value.effectiveRefs, isSameRefMap);
  private readonly effectiveInfoRefs = new Derived<InfoRefs | undefined>(undefined, isSameInfoRefs);

  constructor(
    private readonly servers: CloneUrlManager,
    private readonly signed: RepositoryStateTracker,
    private readonly descent: { descentOf: DescentOf; readonly revision: number },
  ) {}

  get value(): GitPoolState {
    return this.changes.value;
  }

  /** What the authority of refs rests on; its list of servers stays the same while they say nothing new. */
  get evidence(): RefEvidence {
    return this.evidenceOf(this.value);
  }

  private evidenceOf({ urls, winnerUrl }: GitPoolState): RefEvidence {
    const servers = answeringServers(urls.values());
    return {
      servers: this.answering.get(
        servers.flatMap(({ url, infoRefs }) => [url, infoRefs]),
        () => servers,
      ),
      state: this.signed.currentState,
      winnerUrl,
      descentOf: this.descent.descentOf,
    };
  }

  publish(change: PoolStateChange = {}): void {
    const next = {
      ...this.value,
      ...change,
      urls: this.servers.toStateRecord(),
      retryAt: this.signed.retryAt,
    };
    const evidence = this.evidenceOf(next);
    const { servers, state, winnerUrl } = evidence;
    next.authoritativeRefs = this.authoritativeRefs.get(
      [servers, state, winnerUrl, this.descent.revision],
      () => deriveAuthoritativeRefs(evidence),
    );
    const head = deriveAuthoritativeHead(next, state);
    if (!isSameRef(head, next.authoritativeHead)) next.authoritativeHead = head;
    next.effectiveRefs = this.effectiveRefs.get(
      [next.viewSource, next.authoritativeRefs, servers, state, next.urls.get(next.viewSource)?.infoRefs],
      () => deriveEffectiveRefs(next.viewSource, next.authoritativeRefs, evidence, next.urls),
    );
    if (!isSameRecord(this.value, next)) this.changes.next(next);
  }

  /** What the servers have, as it is shown. The same object while nothing has changed. */
  getEffectiveInfoRefs(): InfoRefs | undefined {
    const { value, signed } = this;
    const { urls, winnerUrl, effectiveRefs, viewSource } = value;
    const advertised = [...urls.values()].map(({ infoRefs }) => infoRefs);
    return this.effectiveInfoRefs.get(
      [winnerUrl, effectiveRefs, viewSource, signed.currentState, ...advertised],
      () => deriveEffectiveInfoRefs(value, signed.currentState),
    );
  }
}
