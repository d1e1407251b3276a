import type { NostrEvent } from "nostr-tools/pure";
import { groupBy } from "@/lib/group-by";
import { LOWER_HEX64_PATTERN } from "@/lib/identifier-patterns";
import { legacyMaintainers } from "./announcement-roles";
import type { MaintainerGraph } from "./maintainer-graph";
import { isRole, parseValidRoleRecord, type RoleRecord, roleKey } from "./role-record";

/** The roles that one announcement ever granted. */
export interface AuthorRoleHistory {
  readonly author: string;
  readonly records: readonly RoleRecord[];
  /** Role keys for which the announcement holds no single readable record: they grant nothing. */
  readonly disputedKeys: readonly string[];
  /** No record names the author, who then maintains for as long as the announcement stands. */
  readonly implicitMaintainer: boolean;
}

export interface ResolvedRoleRecord extends RoleRecord {
  readonly sourceDistance: number;
  /** What the announcements of others, or another version of the author's, say under the same key. */
  readonly conflicts: readonly RoleRecord[];
}

/** Who held which role when, as seen from one maintainer of a repository. */
export interface RoleHistory {
  readonly selectedMaintainer: string;
  readonly dTag: string;
  readonly currentConfirmedMaintainers: readonly string[];
  readonly authorHistories: readonly AuthorRoleHistory[];
  readonly resolvedRecords: readonly ResolvedRoleRecord[];
}

function keyOf(record: RoleRecord): string {
  return roleKey(record.role, record.subject);
}

function alwaysMaintainer(author: string, subject: string): RoleRecord {
  return { author, role: "m", subject, boundaries: [], active: true };
}

/** A deleted announcement grants nothing from its deletion on. */
function endActiveRoleRecordsAt(records: readonly RoleRecord[], time: number | undefined): RoleRecord[] {
  return records.map((record) => {
    if (time === undefined || !record.active) return record;
    const started = record.boundaries.length === 0 ? [0] : record.boundaries;
    return { ...record, boundaries: [...started, time], active: false };
  });
}

export function buildAuthorRoleHistory(announcement: NostrEvent, deletedAt?: number): AuthorRoleHistory {
  const author = announcement.pubkey;
  const roleTags = announcement.tags.filter((tag) => isRole(tag[0]));
  if (roleTags.length === 0) {
    const records = legacyMaintainers(announcement).map((subject) => alwaysMaintainer(author, subject));
    return {
      author,
      records: endActiveRoleRecordsAt(records, deletedAt),
      disputedKeys: [],
      implicitMaintainer: true,
    };
  }
  const records: RoleRecord[] = [];
  const seen = new Set<string>();
  const disputed = new Set<string>();
  for (const tag of roleTags) {
    const [role = "", subject = ""] = tag;
    if (!LOWER_HEX64_PATTERN.test(subject)) continue;
    const key = roleKey(role, subject);
    const record = parseValidRoleRecord(author, tag);
    if (record) records.push(record);
    if (!record || seen.has(key)) disputed.add(key);
    seen.add(key);
  }
  const implicitMaintainer = !roleTags.some((tag) => tag[1] === author);
  if (implicitMaintainer) records.push(alwaysMaintainer(author, author));
  return {
    author,
    records: endActiveRoleRecordsAt(records, deletedAt),
    disputedKeys: [...disputed].sort(),
    implicitMaintainer,
  };
}

/** How many listings lie between the selected maintainer and each confirmed member. */
export function memberDistances(graph: MaintainerGraph): Map<string, number> {
  const members = new Set(graph.confirmedMembers);
  const edges = [...graph.maintainerEdges, ...graph.moderatorEdges];
  const edgesFrom = groupBy(
    edges.filter(({ from, to }) => members.has(from) && members.has(to)),
    (edge) => edge.from,
  );
  // A map is walked in the order of insertion, additions made on the way included.
  const distances = new Map([[graph.selectedMaintainer, 0]]);
  for (const [pubkey, distance] of distances)
    for (const { to } of edgesFrom.get(pubkey) ?? []) if (!distances.has(to)) distances.set(to, distance + 1);
  return distances;
}

/**
 * One record for each role and person: the one of the authority closest to the selected maintainer. Where that one
 * contradicts itself there is none, and nobody further away is asked.
 */
function resolveRecords(
  graph: MaintainerGraph,
  histories: readonly AuthorRoleHistory[],
): ResolvedRoleRecord[] {
  const distances = memberDistances(graph);
  const distanceOf = (author: string) =>
    author === graph.selectedMaintainer ? -1 : (distances.get(author) ?? Number.MAX_SAFE_INTEGER);
  const members = new Set([graph.selectedMaintainer, ...graph.confirmedMembers]);
  // The histories are in text order already, which decides between equally distant authors.
  const authorities = histories
    .filter(({ author }) => members.has(author))
    .toSorted((a, b) => distanceOf(a.author) - distanceOf(b.author));

  const winners = new Map<string, RoleRecord | undefined>();
  for (const { records, disputedKeys } of authorities) {
    const own = new Map<string, RoleRecord | undefined>(records.map((record) => [keyOf(record), record]));
    for (const key of disputedKeys) own.set(key, undefined);
    for (const [key, record] of own) if (!winners.has(key)) winners.set(key, record);
  }

  const recordsByKey = groupBy(
    histories.flatMap(({ records }) => records),
    keyOf,
  );
  return [...winners.keys()].sort().flatMap((key) => {
    const record = winners.get(key);
    if (!record) return [];
    const boundaries = record.boundaries.join();
    const conflicts = (recordsByKey.get(key) ?? []).filter(
      (other) => other.author !== record.author || other.boundaries.join() !== boundaries,
    );
    return { ...record, sourceDistance: distanceOf(record.author), conflicts };
  });
}

export function buildRoleHistory(graph: MaintainerGraph): RoleHistory {
  const authorHistories = graph.historicalAnnouncements
    .map((event) => buildAuthorRoleHistory(event, graph.deletedAnnouncementTimestamps.get(event.pubkey)))
    .sort((a, b) => (a.author < b.author ? -1 : 1));
  return {
    selectedMaintainer: graph.selectedMaintainer,
    dTag: graph.dTag,
    currentConfirmedMaintainers: graph.confirmedMaintainers,
    authorHistories,
    resolvedRecords: resolveRecords(graph, authorHistories),
  };
}

/** Equal texts mean an unchanged history. */
export function roleHistoryKey(history: RoleHistory | undefined): string {
  return history ? JSON.stringify(history) : "";
}
