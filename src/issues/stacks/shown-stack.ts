import {
  getAmbiguousStackChildren,
  getStackChain,
  getStackChildren,
  getStackPosition,
  type PrStackMap,
  type StackItem,
} from "@/events/threads/pull-request-stacks";

/** What the page of a pull request tells of those that it stands on, or that stand on it. */
export interface ShownStack {
  readonly title: string;
  readonly caption: string;
  /** Nobody can tell which of them it is. */
  readonly isDoubtful: boolean;
  /** Whether each stands on the one before it. */
  readonly isChain: boolean;
  readonly members: readonly (StackItem & { readonly marker: string })[];
}

/** Undefined for a pull request that stands alone. */
export function shownStack(stacks: PrStackMap, prId: string): ShownStack | undefined {
  const entry = stacks.get(prId);
  const chain = getStackChain(stacks, prId);
  const branches = getStackChildren(stacks, prId);
  const possibleChildren = getAmbiguousStackChildren(stacks, prId);
  const doubtful = { isDoubtful: true, isChain: false };
  const marked = (items: readonly StackItem[], marker: string) => items.map((item) => ({ ...item, marker }));
  const numbered = chain.map((item, index) => ({ ...item, marker: String(index + 1) }));

  if (entry?.status === "ambiguous") {
    return {
      ...doubtful,
      title: "Possible stack parents",
      caption: "Multiple PRs advertise the matching Git commit.",
      members: marked(entry.parents, "?"),
    };
  }
  if (possibleChildren.length > 0) {
    return {
      ...doubtful,
      title: "Possible stacked children",
      caption: "This PR may be their parent; another root advertises the same commit.",
      members: marked(possibleChildren, "?"),
    };
  }
  if (branches.length > 1) {
    return {
      title: "Inferred stack branches",
      caption: "Multiple PRs are built directly on this Git commit.",
      isDoubtful: false,
      isChain: false,
      members: [...numbered, ...marked(branches, "↳")],
    };
  }
  const place = getStackPosition(stacks, prId);
  if (!place) return undefined;
  return {
    title: `Part of an inferred ${place.size}-PR stack · ${place.position} of ${place.size}`,
    caption: "Based on Git commit topology",
    isDoubtful: false,
    isChain: true,
    members: numbered,
  };
}
