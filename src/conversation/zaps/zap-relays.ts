const MOST_RELAYS = 8;

interface KnownRelays {
  readonly recipientInboxes: readonly string[];
  readonly senderOutboxes: readonly string[];
  readonly repository: readonly string[];
  readonly fallback: readonly string[];
}

/** Where the receipt of a zap is to be published: where both sides look, and whoever reads the repository. */
export function chooseZapRelays({
  recipientInboxes,
  senderOutboxes,
  repository,
  fallback,
}: KnownRelays): string[] {
  const first = [...recipientInboxes.slice(0, 1), ...senderOutboxes.slice(0, 1)];
  const chosen = new Set(first.length > 0 ? first : fallback.slice(0, 1));
  for (const relay of [...repository, ...recipientInboxes, ...senderOutboxes, ...fallback]) {
    if (chosen.size >= MOST_RELAYS) break;
    chosen.add(relay);
  }
  return [...chosen];
}
