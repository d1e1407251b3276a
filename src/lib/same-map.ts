/** Whether two tables hold the same values under the same keys. */
export function isSameMap<Value>(
  a: ReadonlyMap<string, Value>,
  b: ReadonlyMap<string, Value>,
  isSameValue: (a: Value | undefined, b: Value | undefined) => boolean = Object.is,
): boolean {
  if (a === b) return true;
  if (a.size !== b.size) return false;
  for (const [key, value] of a) if (!isSameValue(value, b.get(key))) return false;
  return true;
}
