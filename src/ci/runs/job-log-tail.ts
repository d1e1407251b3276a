/** CI services put this before a log of which they kept only the end. */
const LOG_TAIL_MARKER = /^\[log-tail omitted=(\d+)\]\n/;

interface SavedLog {
  text: string;
  /** Undefined when nothing is missing, or nobody can tell how much. */
  omittedBytes?: number;
}

export function splitLogTail(savedLog: string): SavedLog {
  const [marker, count] = LOG_TAIL_MARKER.exec(savedLog) ?? [];
  if (marker === undefined) return { text: savedLog };
  const omittedBytes = Number(count);
  const text = savedLog.slice(marker.length);
  return Number.isFinite(omittedBytes) ? { text, omittedBytes } : { text };
}
