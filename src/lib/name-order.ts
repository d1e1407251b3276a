let collator: Intl.Collator | undefined;

/** As people sort names. The order is only fetched when it is needed: that takes browsers some 10 ms. */
export function compareNames(a: string, b: string): number {
  collator ??= new Intl.Collator();
  return collator.compare(a, b);
}
