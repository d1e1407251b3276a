/** The host without its port; a text that is no URL stays as it is, as in all functions here. */
export function urlHostname(text: string): string {
  return URL.parse(text)?.hostname ?? text;
}

/** Short text for a clone URL: host and path, without the port. */
export function urlHostAndPath(text: string): string {
  const url = URL.parse(text);
  return url ? url.hostname + (url.pathname === "/" ? "" : url.pathname) : text;
}

/** Host, port and path, enough to tell two links apart. */
export function displayUrlHostPath(text: string): string {
  const url = URL.parse(text);
  return url ? url.host + url.pathname.replace(/\/$/, "") : text;
}
