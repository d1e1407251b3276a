/** The distinct values in text order. */
export function sortedUnique<Text extends string>(values: Iterable<Text>): Text[] {
  return [...new Set(values)].sort();
}

/** One text for a set of values, whatever their order: for keys of caches and memos. */
export function sortedSetKey(values: Iterable<string>): string {
  return [...values].sort().join(",");
}

/** Whether both hold the same distinct values, whatever their order and repetitions. */
export function sameStringSet(a: Iterable<string>, b: Iterable<string>): boolean {
  const left = new Set(a);
  const right = new Set(b);
  return left.size === right.size && [...left].every((value) => right.has(value));
}

/** Whether both hold the same values in the same order. */
export function sameStringList(a: readonly string[], b: readonly string[]): boolean {
  return a.length === b.length && a.every((value, i) => value === b[i]);
}

export function sameTagLists(a: readonly (readonly string[])[], b: readonly (readonly string[])[]): boolean {
  return a.length === b.length && a.every((tag, i) => sameStringList(tag, b[i] ?? []));
}

/** The distinct values in the order in which each first occurs. */
export function unique<Value>(values: Iterable<Value>): Value[] {
  return [...new Set(values)];
}

/** The values that aren't among the others. */
export function without<Value>(values: readonly Value[], others: readonly Value[]): Value[] {
  return values.filter((value) => !others.includes(value));
}
