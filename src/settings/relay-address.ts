import { normalizeRelayUrl } from "@/lib/relay-url";

/** The relay that somebody means: names without a scheme and web addresses will do. Nothing when it can't be one. */
export function relayUrlFromText(text: string): string | undefined {
  const [, scheme = "wss", rest = ""] = /^(?:([a-z][a-z\d+.-]*):\/\/)?(.*)$/is.exec(text.trim()) ?? [];
  const url = `${/^(http|ws)$/i.test(scheme) ? "ws" : "wss"}://${rest}`;
  return URL.canParse(url) ? normalizeRelayUrl(url) : undefined;
}

/** Where a relay shows itself to a browser. */
export function relayWebAddress(relayUrl: string): string {
  return relayUrl.replace(/^ws(s?):/i, "http$1:");
}
