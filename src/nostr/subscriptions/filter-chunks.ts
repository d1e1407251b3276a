import type { Filter } from "applesauce-core/helpers/filter";
import { sortedUnique } from "@/lib/sets";

/** Filters that join a running subscription together, once for each key. */
export interface AdditiveFilterChunk {
  key: string;
  filters: Filter[];
  /** The filters don't depend on when they are asked, so they can be sent beside those that run. */
  deltaSafe?: boolean;
}

export class AdditiveFilterConflictError extends Error {
  override name = "AdditiveFilterConflictError";
  constructor(key: string) {
    super(`additive filter chunk "${key}" was reused with different clauses`);
  }
}

/** The chunks of one subscription, each known by its key and by what it asks for. */
export class FilterChunks {
  #texts = new Map<string, string>();

  get size(): number {
    return this.#texts.size;
  }

  /** Takes the chunk in; false when it is known already. */
  register(chunk: AdditiveFilterChunk, hasStarted: boolean): boolean {
    const text = canonicalText(chunk);
    const known = this.#texts.get(chunk.key);
    if (known === text) return false;
    if (known !== undefined) throw new AdditiveFilterConflictError(chunk.key);
    if (chunk.deltaSafe) assertDeltaSafe(chunk);
    else if (hasStarted) {
      throw new Error(
        `additive filter chunk "${chunk.key}" must declare deltaSafe: true to be added after subscription start`,
      );
    }
    this.#texts.set(chunk.key, text);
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

/** Joins filters that only name different commits, of which a repository has hundreds. */
export function joinCommitFilters(filters: Filter[]): Filter[] {
  const joined = new Map<string, Filter>();
  for (const filter of filters) {
    const { "#c": commits, ...rest } = filter;
    const key = commits ? canonicalJson(rest) : `${joined.size}`;
    const known = joined.get(key)?.["#c"] ?? [];
    joined.set(key, commits ? { ...rest, "#c": [...new Set([...known, ...commits])] } : filter);
  }
  return [...joined.values()];
}
