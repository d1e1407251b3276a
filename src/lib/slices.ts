/** The list in parts of at most that length. */
export function slicesOf<Value>(list: readonly Value[], length: number): Value[][] {
  return Array.from({ length: Math.ceil(list.length / length) }, (_, i) =>
    list.slice(i * length, (i + 1) * length),
  );
}
