const LONGEST_WAIT_MS = 3000;

/**
 * The time in Unix seconds by the server that the client comes from, which tells it with every answer; undefined when it
 * doesn't. An answer that lay in a cache tells one that is long past: it shows only that a clock is slow.
 */
export async function servedTime(): Promise<number | undefined> {
  const signal = AbortSignal.timeout(LONGEST_WAIT_MS);
  const answer = await fetch("/", { method: "HEAD", cache: "no-store", signal }).catch(() => undefined);
  const time = Date.parse(answer?.headers.get("date") ?? "");
  return Number.isNaN(time) ? undefined : Math.floor(time / 1000);
}
