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

const LOCAL_NAME = /^[^.]+$|\.(?:localhost|local|internal|lan|home\.arpa)$/;
const LOCAL_IPV4 =
  /^(?:0|10|127|169\.254|192\.168|172\.(?:1[6-9]|2\d|3[01])|100\.(?:6[4-9]|[7-9]\d|1[01]\d|12[0-7]))(?:\.\d+)+$/;
/** Loopback, unique local and link-local addresses, and IPv4 addresses in new clothes. */
const LOCAL_IPV6 = /^\[(?:::|f[cd]|fe[89ab])/;

function isLocalHost(host: string): boolean {
  const name = host.replace(/\.$/, "");
  return LOCAL_IPV6.test(name) || LOCAL_IPV4.test(name) || (!name.startsWith("[") && LOCAL_NAME.test(name));
}

/** Any page on the web: addresses that leave the scheme out mean the same host on all of them. */
const ANY_PAGE = "https://page.example";

/**
 * Whether the address lies in the reader's own network, where what strangers have a page fetch may switch something off.
 * Whoever runs the client there has such pictures of their own.
 */
export function isInReadersNetwork(url: string, page = globalThis.location?.hostname ?? ""): boolean {
  return URL.canParse(url, ANY_PAGE) && isLocalHost(new URL(url, ANY_PAGE).hostname) && !isLocalHost(page);
}
