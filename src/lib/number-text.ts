/** A whole number with its thousands apart: 1234 reads 1,234. The browser's own way holds the page up for a while. */
export function formatCount(value: number): string {
  return String(value).replace(/\B(?=(\d{3})+$)/g, ",");
}

/** A number with its word: "1 run", "2,000 runs". */
export function countedText(count: number, one: string, many = `${one}s`): string {
  return `${formatCount(count)} ${count === 1 ? one : many}`;
}

let compact: Intl.NumberFormat | undefined;

/** A number in few characters: 1234 reads 1.2k. */
export function formatCompactNumber(value: number): string {
  if (value < 1000) return String(value);
  compact ??= new Intl.NumberFormat(undefined, { notation: "compact", maximumFractionDigits: 1 });
  return compact.format(value).toLowerCase();
}

const LARGER_UNITS = ["KB", "MB", "GB", "TB"];

export function formatByteSize(bytes: number): string;
export function formatByteSize(bytes: number | undefined): string | undefined;
export function formatByteSize(bytes: number | undefined): string | undefined {
  if (bytes === undefined) return undefined;
  if (bytes < 1024) return `${bytes} B`;
  let value = bytes / 1024;
  let unit = 0;
  while (value >= 1024 && unit < LARGER_UNITS.length - 1) {
    value /= 1024;
    unit += 1;
  }
  return `${value.toFixed(value >= 10 ? 0 : 1)} ${LARGER_UNITS[unit]}`;
}
