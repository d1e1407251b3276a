/** The schemes that links and images of rendered text may use. */
const LINK_SCHEMES = new Set(["http", "https", "irc", "ircs", "mailto", "xmpp", "nostr", "commit"]);

/** The address as it may stand in rendered Markdown; the empty text when it must not. */
export function sanitizeLinkUrl(url: string): string {
  if (/^data:image\//i.test(url)) return url;
  const colon = url.indexOf(":");
  if (colon === -1) return url;
  return LINK_SCHEMES.has(url.slice(0, colon).toLowerCase()) ? url : "";
}

/** The URL when it parses and its scheme is http or https. */
export function webUrl(text: string): URL | null {
  const url = URL.canParse(text) ? new URL(text) : null;
  return url?.protocol === "http:" || url?.protocol === "https:" ? url : null;
}

export function isHttpUrl(text: string): boolean {
  return webUrl(text) !== null;
}

/** As `webUrl`, but refuses an address that carries a user name or password, which can pass for a host name. */
export function parseSafeHttpUrl(text: string): URL | null {
  const url = webUrl(text);
  return url && url.username === "" && url.password === "" ? url : null;
}
