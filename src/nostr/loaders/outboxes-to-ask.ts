/** Anybody can list thousands of relays, and browsers open some 250 sockets in all. */
const MOST_OUTBOXES = 30;

/** The relays of somebody's list that are asked for what they published. */
export function outboxesToAsk(outboxes: readonly string[]): readonly string[] {
  return outboxes.slice(0, MOST_OUTBOXES);
}
