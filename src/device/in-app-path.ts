import { parseUrl } from "@/lib/url-text";
import { singleLeadingSlash } from "@/links/path-segments";
import { IN_APP_HOSTS } from "./built-in-services";

/** Path, query and hash of a web address that leads into this client, otherwise nothing. */
export function inAppPathFromUrl(address: string): string | undefined {
  const url = parseUrl(address);
  if (!url) return undefined;
  const { protocol, host } = window.location;
  const isHere = url.protocol === protocol && url.host === host;
  if (!isHere && !(url.protocol === "https:" && IN_APP_HOSTS.has(url.host))) return undefined;
  return singleLeadingSlash(url.pathname) + url.search + url.hash;
}
