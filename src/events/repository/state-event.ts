import type { EventFactory } from "applesauce-core/factories";
import { getOrComputeCachedValue } from "applesauce-core/helpers/cache";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { REPO_STATE_KIND } from "@/events/event-kinds";
import { eventTemplate } from "@/events/event-template";
import { tagValue } from "@/events/tag-values";
import { MOST_CLOCK_LEAD_SECONDS, replacementTime, unixNow } from "@/lib/newest-first";
import { branchName, branchRef, isRefName, type RefName } from "@/lib/ref-name";

/** Where a branch or tag is. */
export interface PlacedRef {
  name: RefName;
  /** For an annotated tag the commit it stands for, when that is told. */
  commitId: string;
  /** The annotated tag itself, where both are told. */
  tagId?: string;
}

interface RepoStateRef extends PlacedRef {
  parentCommitIds: string[];
}

const RefsSymbol = Symbol.for("repo-state-ev-refs");
const HeadSymbol = Symbol.for("repo-state-ev-head");
/** Git's mark for what an annotated tag points at. */
const PEELED = "^{}";

export function isRepositoryStateEvent(event: NostrEvent): boolean {
  return event.kind === REPO_STATE_KIND && Boolean(tagValue(event, "d"));
}

export function getStateRefs(state: NostrEvent): RepoStateRef[] {
  return getOrComputeCachedValue(state, RefsSymbol, () => {
    const peeled = new Map<string, string>();
    for (const [name = "", commit] of state.tags)
      if (commit && name.endsWith(PEELED)) peeled.set(name.slice(0, -PEELED.length), commit);
    return state.tags.flatMap(([name = "", value = "", ...parents]) => {
      if (!isRefName(name) || name === "HEAD" || name.endsWith(PEELED)) return [];
      const commitId = peeled.get(name) ?? value;
      const tagId = value !== "" && value !== commitId ? { tagId: value } : undefined;
      return commitId ? [{ name, commitId, ...tagId, parentCommitIds: parents.filter(Boolean) }] : [];
    });
  });
}

export function getStateCommit(state: NostrEvent | undefined, refName: RefName): string | undefined {
  return state && getStateRefs(state).find(({ name }) => name === refName)?.commitId;
}

/** The ref that HEAD names, which the event need not list. */
export function getStateHeadRef(state: NostrEvent): string | undefined {
  return getOrComputeCachedValue(
    state,
    HeadSymbol,
    () => /^ref:\s*(\S.*)$/.exec(tagValue(state, "HEAD") ?? "")?.[1],
  );
}

export function getStateHeadCommit(state: NostrEvent): string | undefined {
  const head = getStateHeadRef(state);
  return getStateRefs(state).find((ref) => ref.name === head)?.commitId;
}

/** What one maintainer signed as the branches and tags of a repository. */
export class RepositoryState {
  constructor(readonly event: NostrEvent) {
    if (!isRepositoryStateEvent(event)) throw new Error("Invalid repository state event");
  }

  get identifier(): string {
    return tagValue(this.event, "d") ?? "";
  }
  get refs(): RepoStateRef[] {
    return getStateRefs(this.event);
  }
  get headRef(): string | undefined {
    return getStateHeadRef(this.event);
  }
  get headCommitId(): string | undefined {
    return getStateHeadCommit(this.event);
  }
  get headBranch(): string | undefined {
    return branchName(this.headRef) ?? this.headRef;
  }
  get publisherPubkey(): string {
    return this.event.pubkey;
  }
}

export const RepositoryStateFactory = {
  create(identifier: string, commitId: string, branch = "main"): EventFactory<typeof REPO_STATE_KIND> {
    return RepositoryStateFactory.updateBranch(identifier, undefined, commitId, branch);
  },

  /** Moves one branch and keeps all else that the previous state says, but for refs that are elsewhere. */
  updateBranch(
    identifier: string,
    previous: NostrEvent | undefined,
    commitId: string,
    branch = "main",
    setHead = true,
    elsewhere: readonly PlacedRef[] = [],
  ): EventFactory<typeof REPO_STATE_KIND> {
    const base = previous?.kind === REPO_STATE_KIND ? previous : undefined;
    const ref = branchRef(branch);
    const replaced = new Set(["d", ref, ref + PEELED, ...(setHead ? ["HEAD"] : [])]);
    const kept = placeRefs(base?.tags ?? [], elsewhere).filter(([name = ""]) => !replaced.has(name));
    const tags = [["d", identifier], ...kept, [ref, commitId]];
    if (setHead) tags.push(["HEAD", `ref: ${ref}`]);
    return stateTemplate(base, tags);
  },

  /** Makes another branch the default one; `state` may be another maintainer's. */
  switchHead(
    state: NostrEvent,
    branch: string,
    elsewhere: readonly PlacedRef[] = [],
  ): EventFactory<typeof REPO_STATE_KIND> {
    const head = ["HEAD", `ref: ${branchRef(branch)}`];
    const tags = placeRefs(state.tags, elsewhere).map((tag) => (tag[0] === "HEAD" ? head : tag));
    return stateTemplate(state, tags.includes(head) ? tags : [...tags, head]);
  },

  /**
   * Says in one's own name what others had signed; newer than all that has to give way to it. A push at the same moment,
   * which isn't in it, counts for more, whatever clocks show.
   */
  takeOver(
    identifier: string,
    state: NostrEvent | undefined,
    elsewhere: readonly PlacedRef[],
    outdone: readonly (NostrEvent | undefined)[],
    /** The default branch by the word of git servers, where no state says it. */
    servedHeadRef?: string,
  ): EventFactory<typeof REPO_STATE_KIND> {
    const said = placeRefs(state?.tags ?? [], elsewhere).filter(([name]) => name !== "d");
    const names = said.map(([name]) => name);
    if (servedHeadRef !== undefined && names.includes(servedHeadRef) && !names.includes("HEAD"))
      said.push(["HEAD", `ref: ${servedHeadRef}`]);
    const earliest = unixNow() - MOST_CLOCK_LEAD_SECONDS;
    const time = Math.max(...[undefined, ...outdone].map((event) => replacementTime(event, earliest)));
    return stateTemplate(state, [["d", identifier], ...said]).created(time);
  },
};

function placeRefs(tags: readonly string[][], refs: readonly PlacedRef[]): string[][] {
  const placed = new Set(refs.flatMap(({ name }) => [name, name + PEELED]));
  return [
    ...tags.filter(([name = ""]) => !placed.has(name)),
    ...refs.flatMap(({ name, commitId, tagId }) =>
      tagId
        ? [
            [name, tagId],
            [name + PEELED, commitId],
          ]
        : [[name, commitId]],
    ),
  ];
}

function stateTemplate(previous: NostrEvent | undefined, tags: string[][]) {
  return eventTemplate({
    kind: REPO_STATE_KIND,
    created_at: replacementTime(previous),
    tags,
    content: previous?.content ?? "",
  });
}
