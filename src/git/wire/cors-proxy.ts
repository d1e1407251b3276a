import { ALWAYS_PROXIED_HOSTS, CORS_PROXY_URL } from "@/device/built-in-services";
import { failureMessage } from "./git-errors";

/** The server is down. */
const DOWN = /address.?unreachable|connection.?refused|err_failed/i;
/** How Chromium, Firefox and Safari word a read that the server doesn't allow to other origins. */
const BLOCKED = /failed to fetch|networkerror when attempting to fetch|load failed|cors|cross.?origin/i;

function hostOf(url: string): string | undefined {
  return URL.canParse(url) ? new URL(url).hostname : undefined;
}

/**
 * As git asks for it: a slash at the end means nothing, and a name or password isn't sent unasked. Browsers refuse to
 * read an address that has one.
 */
function plainAddress(url: string): string {
  return url.replace(/^(https?:\/\/)[^/]*@/i, "$1").replace(/\/+$/, "");
}

/**
 * Decides, host by host, whether a git server is read directly or through the CORS proxy, and remembers what
 * worked.
 */
export class CorsProxyResolver {
  private readonly needsProxy = new Map<string, boolean>();

  /** Without a base there is no proxy: private repositories are only ever read directly. */
  constructor(
    private readonly proxyBase: string | null = CORS_PROXY_URL,
    private readonly knownBlocked: ReadonlySet<string> = ALWAYS_PROXIED_HOSTS,
  ) {}

  get enabled(): boolean {
    return this.proxyBase !== null;
  }

  isCorsLikeError(failure: unknown): boolean {
    const message = failureMessage(failure);
    return !DOWN.test(message) && BLOCKED.test(message);
  }

  originNeedsProxy(url: string): boolean {
    const host = this.enabled ? hostOf(url) : undefined;
    return host !== undefined && (this.knownBlocked.has(host) || this.needsProxy.get(host) === true);
  }

  toProxyUrl(url: string): string {
    const address = plainAddress(url);
    return this.proxyBase === null ? address : `${this.proxyBase}/${address.replace(/^https?:\/\//, "")}`;
  }

  /** The URL to request. */
  resolveUrl(url: string): string {
    return this.originNeedsProxy(url) ? this.toProxyUrl(url) : plainAddress(url);
  }

  markOriginDirect(url: string): void {
    this.mark(url, false);
  }

  markOriginNeedsProxy(url: string): void {
    this.mark(url, true);
  }

  private mark(url: string, needsProxy: boolean): void {
    const host = hostOf(url);
    if (host !== undefined) this.needsProxy.set(host, needsProxy);
  }
}
