import type { AuthoritativeRef, GitPoolState } from "@/git/pool/pool-state";
import type { SignedRef } from "@/git/pool/signed-refs";
import { groupBy } from "@/lib/group-by";
import { compareNames } from "@/lib/name-order";
import { branchName, branchRef, type RefName, shortRefName, tagRef } from "@/lib/ref-name";
import { resolveRefAndPath } from "./ref-resolution";

/** A branch or tag, with the commit that it is shown at. */
export interface RefListItem {
  /** In short. */
  name: string;
  /** How addresses name it: in full where its short name means something else. */
  linkName: string;
  /** The commit, also for an annotated tag. */
  hash: string;
  isBranch: boolean;
  isTag: boolean;
  isDefault: boolean;
  /** The id of the annotated tag itself. */
  rawTagOid?: string;
  /** Nobody has read that tag: the hash is its own. */
  isUnread?: true;
  /** What the maintainers signed for it, if they did. */
  signed?: SignedRef;
  /** No server has the signed commit: this one is shown in its place. */
  isSubstitute?: boolean;
  /** Set for a tag that names no commit. */
  targetType?: AuthoritativeRef["targetType"];
  /** Something is still to be read that may change the commit. */
  isPending?: boolean;
}

type EffectiveRefs = GitPoolState["effectiveRefs"];

export function fullRefName({ name, isBranch }: Pick<RefListItem, "name" | "isBranch">): RefName {
  return isBranch ? branchRef(name) : tagRef(name);
}

/** Follows the name of a tag that has no commit; undefined for all others. */
export function noCommitText(ref: Pick<AuthoritativeRef, "targetType"> | undefined): string | undefined {
  return ref?.targetType && `names a ${ref.targetType === "blob" ? "file" : "directory"}, not a commit`;
}

function itemOf(
  fullName: RefName,
  ref: AuthoritativeRef,
  refs: EffectiveRefs,
  defaultBranch?: string,
): RefListItem {
  const name = shortRefName(fullName);
  const isBranch = branchName(fullName) !== undefined;
  const { commitId, tagId, isUnread, signed, isSubstitute, targetType, isPending } = ref;
  return {
    name,
    linkName: name !== "HEAD" && resolveRefAndPath(name, refs)?.fullName === fullName ? name : fullName,
    hash: commitId,
    isBranch,
    isTag: !isBranch,
    isDefault: isBranch && name === defaultBranch,
    rawTagOid: tagId,
    isUnread,
    signed,
    isSubstitute,
    targetType,
    isPending,
  };
}

type RefSource = Pick<GitPoolState, "effectiveRefs" | "defaultBranch">;

/** What was made of the refs so far. Many repositories have thousands, and a page mostly shows one of them. */
interface RefTable {
  defaultBranch: string | undefined;
  items: Map<RefName, RefListItem>;
  list?: readonly RefListItem[];
  namesByCommit?: ReadonlyMap<string, readonly RefName[]>;
  itemsByCommit: Map<string, readonly RefListItem[]>;
}

const tables = new WeakMap<EffectiveRefs, RefTable>();

function tableOf({ effectiveRefs, defaultBranch }: RefSource): RefTable {
  const known = tables.get(effectiveRefs);
  if (known?.defaultBranch === defaultBranch && known) return known;
  const table: RefTable = { defaultBranch, items: new Map(), itemsByCommit: new Map() };
  tables.set(effectiveRefs, table);
  return table;
}

const isListed = (fullName: RefName) => shortRefName(fullName) !== fullName;

/** Whether there is any branch or tag. */
export function hasRefs({ effectiveRefs }: Pick<GitPoolState, "effectiveRefs">): boolean {
  for (const name of effectiveRefs.keys()) if (isListed(name)) return true;
  return false;
}

/** The branch or tag of that full name; the same object for as long as no ref changes. */
export function findRefItem(source: RefSource, fullName: RefName): RefListItem | undefined {
  const ref = source.effectiveRefs.get(fullName);
  if (!ref || !isListed(fullName)) return undefined;
  const { items } = tableOf(source);
  const item = items.get(fullName) ?? itemOf(fullName, ref, source.effectiveRefs, source.defaultBranch);
  items.set(fullName, item);
  return item;
}

export function findDefaultBranch(source: RefSource): RefListItem | undefined {
  const { defaultBranch } = source;
  return defaultBranch === undefined ? undefined : findRefItem(source, branchRef(defaultBranch));
}

/** The default branch first, then branches before tags. */
const byPlace = (a: RefListItem, b: RefListItem) =>
  Number(b.isDefault) - Number(a.isDefault) ||
  Number(b.isBranch) - Number(a.isBranch) ||
  compareNames(a.name, b.name);

const listItems = (source: RefSource, names: Iterable<RefName>) =>
  [...names].flatMap((name) => findRefItem(source, name) ?? []).sort(byPlace);

/** All branches and tags, in order. */
export function listRefs(source: RefSource): readonly RefListItem[] {
  const table = tableOf(source);
  table.list ??= listItems(source, source.effectiveRefs.keys());
  return table.list;
}

/** The branches and tags that stand at a commit, in the same order; undefined for most commits. */
export function refsAt(source: RefSource, commitId: string): readonly RefListItem[] | undefined {
  const table = tableOf(source);
  table.namesByCommit ??= namesByCommit(source.effectiveRefs);
  const names = table.namesByCommit.get(commitId);
  if (!names) return undefined;
  const items = table.itemsByCommit.get(commitId) ?? listItems(source, names);
  table.itemsByCommit.set(commitId, items);
  return items;
}

function namesByCommit(refs: EffectiveRefs): ReadonlyMap<string, readonly RefName[]> {
  return groupBy(refs.keys(), (name) => refs.get(name)?.commitId ?? "");
}
