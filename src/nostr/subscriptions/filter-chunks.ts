import type { Filter } from "applesauce-core/helpers/filter";
import { sortedUnique, unique } from "@/lib/sets";

/** Filters that join a running subscription together, once for each key. */
export interface AdditiveFilterChunk {
  key: string;
  filters: Filter[];
  /** The filters don't depend on when they are asked, so they can be sent beside those that run. */
  deltaSafe?: boolean;
  /** The oldest events count as much as the newest: what relays leave out of their first answer is asked for too. */
  allPages?: boolean;
}

class AdditiveFilterConflictError extends Error {
  override name = "AdditiveFilterConflictError";
  constructor(key: string) {
    super(`additive filter chunk "${key}" was reused with different clauses`);
  }
}

/** The chunks of one subscription, each known by its key and by what it asks for. */
export class FilterChunks {
  #known = new Map<string, { text: string; chunk: AdditiveFilterChunk }>();

  get size(): number {
    return this.#known.size;
  }

  /** What to ask a relay for: everything about these chunks, or only what older pages are wanted of. */
  filtersOf(keys: string[], onlyPaged = false): Filter[] {
    const chunks = keys.flatMap((key) => this.#known.get(key)?.chunk ?? []);
    return joinFilters(chunks.flatMap(({ filters, allPages }) => (allPages || !onlyPaged ? filters : [])));
  }

  /** Takes the chunk in; false when it is known already. */
  register(chunk: AdditiveFilterChunk, hasStarted: boolean): boolean {
    const text = canonicalText(chunk);
    const known = this.#known.get(chunk.key);
    if (known?.text === text) return false;
    if (known !== undefined) throw new AdditiveFilterConflictError(chunk.key);
    if (chunk.deltaSafe) assertDeltaSafe(chunk);
    else if (hasStarted) {
      throw new Error(
        `additive filter chunk "${chunk.key}" must declare deltaSafe: true to be added after subscription start`,
      );
    }
    this.#known.set(chunk.key, { text, chunk });
    return true;
  }
}

/** The same text for filters that ask for the same, in whatever order they are written. */
function canonicalText({ key, filters }: AdditiveFilterChunk): string {
  if (!key) throw new Error("additive filter chunk keys must not be empty");
  if (filters.length === 0) throw new Error(`additive filter chunk "${key}" has no clauses`);
  return canonicalJson(filters);
}

function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${sortedUnique(value.map(canonicalJson)).join(",")}]`;
  if (typeof value !== "object" || value === null) return JSON.stringify(value);
  const fields = Object.entries(value).filter(([, content]) => content !== undefined);
  return `{${sortedUnique(fields.map(([name, content]) => `${JSON.stringify(name)}:${canonicalJson(content)}`)).join(",")}}`;
}

function assertDeltaSafe({ key, filters }: AdditiveFilterChunk): void {
  const complain = (problem: string) => {
    throw new Error(`additive filter chunk "${key}" is declared deltaSafe but uses ${problem}`);
  };
  for (const filter of filters) {
    for (const field of ["limit", "since", "until", "search"] as const) {
      if (filter[field] !== undefined) complain(`"${field}"`);
    }
    if (filter.ids?.some((id) => id.length !== 64)) complain("prefix ids");
  }
}

/** Joins filters that differ in one list only: relays allow some ten of them in a request. */
function joinFilters(filters: Filter[]): Filter[] {
  const lists = unique(filters.flatMap((filter) => Object.keys(filter))).filter(isListField);
  return [...lists, ...lists].reduce(joinedBy, filters); // what one list has joined may be alike in another
}

/** Not the kinds: of two kinds in one filter, a relay that gives the newest only would give the more frequent one. */
type ListField = "authors" | `#${string}`;

function isListField(field: string): field is ListField {
  return field === "authors" || field.startsWith("#");
}

function joinedBy(filters: Filter[], field: ListField): Filter[] {
  const groups = new Map<string, { filter: Filter; values: Set<unknown> }>();
  for (const filter of filters) {
    const key = canonicalJson({ ...filter, [field]: field in filter });
    const group = groups.get(key) ?? { filter, values: new Set() };
    groups.set(key, group);
    for (const value of filter[field] ?? []) group.values.add(value);
  }
  return Array.from(groups.values(), ({ filter, values }) =>
    field in filter ? { ...filter, [field]: [...values] } : filter,
  );
}
