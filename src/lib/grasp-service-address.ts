import { withoutTrailingSlashes } from "./relay-url";
import { parseUrl } from "./url-text";

/**
 * A GRASP service is a Nostr relay and a git host at one address. People and events write that address in many
 * forms; the canonical one, made here, is how services are compared, stored and told apart.
 */
interface GraspServiceAddress {
  /** In lower case, with the port when it isn't the scheme's own. */
  host: string;
  /** Empty for the root, otherwise without a slash at its end. */
  pathname: string;
  secure: boolean;
}

export interface GraspServiceEndpoint {
  serviceAddress: string;
  wsUrl: string;
}

const SECURE_BY_SCHEME = new Map([
  ["wss:", true],
  ["https:", true],
  ["ws:", false],
  ["http:", false],
]);

function parseGraspServiceAddress(address: string): GraspServiceAddress | undefined {
  const text = address.trim();
  if (!text) return undefined;
  const url = parseUrl(/^[a-z][a-z0-9+.-]*:\/\//i.test(text) ? text : `wss://${text}`);
  const secure = SECURE_BY_SCHEME.get(url?.protocol ?? "");
  if (!url || secure === undefined) return undefined;
  if (!url.hostname || url.username || url.password || url.search || url.hash) return undefined;
  return { host: url.host, pathname: withoutTrailingSlashes(url.pathname), secure };
}

/** The one text that names a service; empty when the address names none. */
export function canonicalGraspServiceAddress(address: string): string {
  const parsed = parseGraspServiceAddress(address);
  return parsed ? `${parsed.secure ? "" : "http://"}${parsed.host}${parsed.pathname}` : "";
}

function urlOfService(address: string, scheme: "ws" | "http"): string {
  const parsed = parseGraspServiceAddress(address);
  if (!parsed) throw new Error(`Invalid GRASP service address: ${address}`);
  return `${scheme}${parsed.secure ? "s" : ""}://${parsed.host}${parsed.pathname}`;
}

export function graspServiceWsUrl(address: string): string {
  return urlOfService(address, "ws");
}

export function graspServiceHttpUrl(address: string): string {
  return urlOfService(address, "http");
}

export function graspServiceEndpoint(address: string): GraspServiceEndpoint | undefined {
  const serviceAddress = canonicalGraspServiceAddress(address);
  return serviceAddress ? { serviceAddress, wsUrl: graspServiceWsUrl(serviceAddress) } : undefined;
}

/** The identifier stands in the URL as given: whoever names a new repository encodes it first. */
export function graspCloneUrl(serviceAddress: string, npub: string, identifier: string): string {
  return `${graspServiceHttpUrl(serviceAddress)}/${npub}/${identifier}.git`;
}

export function graspServiceListIncludes(address: string, list: readonly string[]): boolean {
  const canonical = canonicalGraspServiceAddress(address);
  return canonical !== "" && list.some((other) => canonicalGraspServiceAddress(other) === canonical);
}

export function uniqueGraspServiceAddresses(addresses: readonly string[]): string[] {
  return [...new Set(addresses.map(canonicalGraspServiceAddress))].filter(Boolean);
}

function hasDomainAndPort(host: string): boolean {
  const match = /^[a-z0-9.-]+\.[a-z]{2,}(?::(\d{1,5}))?$/.exec(host);
  if (!match) return false;
  const port = match[1] === undefined ? 1 : Number(match[1]);
  return port >= 1 && port <= 65535;
}

/** The check of the input fields, which hold the canonical form: a public domain name, a port, a path. */
export function isValidGraspServiceAddress(address: string): boolean {
  const parsed = parseGraspServiceAddress(address);
  if (!parsed || canonicalGraspServiceAddress(address) !== address) return false;
  return !parsed.pathname.includes("//") && hasDomainAndPort(parsed.host);
}

/** The host of a secure service that stands at the root of its own domain. */
export function graspServiceDomain(address: string): string | undefined {
  const parsed = parseGraspServiceAddress(address);
  return parsed?.secure && !parsed.pathname && hasDomainAndPort(parsed.host) ? parsed.host : undefined;
}
