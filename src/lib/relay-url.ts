/** The one normal form of relay and server addresses; whatever compares or keys them compares this text. */
export function normalizeRelayUrl(url: string): string {
  if (!URL.canParse(url)) return withoutTrailingSlashes(url);
  const parsed = new URL(url); // puts scheme and host in lower case and drops default ports
  parsed.pathname = parsed.pathname.replace(/\/{2,}/g, "/");
  return withoutTrailingSlashes(parsed.href);
}

/** A loop, since a pattern takes quadratic time on the long runs of slashes a stranger may send. */
export function withoutTrailingSlashes(text: string): string {
  let end = text.length;
  while (text[end - 1] === "/") end--;
  return text.slice(0, end);
}

/** Normalised, each address once, in the order first seen. */
export function normalizeRelayUrlList(urls: Iterable<string>): string[] {
  return [...new Set(Array.from(urls, normalizeRelayUrl))];
}

export function isWebSocketUrl(text: string): boolean {
  return URL.canParse(text) && /^wss?:$/.test(new URL(text).protocol);
}

/** The addresses a relay connection can be opened to, normalised, each once, in the order first seen. */
export function uniqueWebSocketRelayUrls(urls: Iterable<string>): string[] {
  return normalizeRelayUrlList(urls).filter(isWebSocketUrl);
}

/** Normalised, each once, sorted: two lists name the same relays exactly when this form is equal. */
export function sortedRelayUrlSet(urls: Iterable<string>): string[] {
  return normalizeRelayUrlList(urls).sort();
}

/**
 * The relay that somebody means: names without a scheme and web addresses will do. Nothing when it can't be one. Some
 * browsers escape blanks in the name of a host, and so take any words for an address.
 */
export function relayUrlFromText(text: string): string | undefined {
  const [, scheme = "wss", rest = ""] = /^(?:([a-z][a-z\d+.-]*):\/\/)?(.*)$/is.exec(text.trim()) ?? [];
  const url = `${/^(http|ws)$/i.test(scheme) ? "ws" : "wss"}://${rest}`;
  return URL.canParse(url) && !new URL(url).host.includes("%") ? normalizeRelayUrl(url) : undefined;
}

/** As people read it: without what all relays have in common. */
export function relayDisplayText(relayUrl: string): string {
  return relayUrl.replace(/^wss?:\/\//, "").replace(/\/$/, "");
}
