export function parseUrl(text: string): URL | undefined {
  return URL.canParse(text) ? new URL(text) : undefined;
}

/** The host without its port; a text that is no URL stays as it is, here and below. */
export function urlHostname(text: string): string {
  return parseUrl(text)?.hostname ?? text;
}

/** Short text for a clone URL: host and path, without the port. */
export function urlHostAndPath(text: string): string {
  const url = parseUrl(text);
  return url ? url.hostname + (url.pathname === "/" ? "" : url.pathname) : text;
}

/** Host, port and path, enough to tell two links apart. */
export function displayUrlHostPath(text: string): string {
  const url = parseUrl(text);
  return url ? url.host + url.pathname.replace(/\/$/, "") : text;
}
