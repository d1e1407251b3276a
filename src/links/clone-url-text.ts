import { getGraspCloneUrlNpub } from "@/lib/grasp-clone-url";

export function shortenNpub(text: string): string {
  return text.length <= 12 ? text : `${text.slice(0, 8)}…${text.slice(-2)}`;
}

/** A GRASP clone URL with its owner's npub shortened; any other URL as it is. */
export function shortenGraspUrlNpub(url: string): string {
  const npub = getGraspCloneUrlNpub(url);
  return npub ? url.replace(npub, shortenNpub(npub)) : url;
}

function parseUrl(text: string): URL | undefined {
  return URL.canParse(text) ? new URL(text) : undefined;
}

/** The host of a clone URL in any form that git takes, "user@host:path" included. */
function cloneUrlHost(url: string): string | undefined {
  const written =
    /^[a-z][a-z0-9+.-]*:\/\/(?:[^@/]*@)?([^/:]+)/i.exec(url) ??
    /^(?:[^@/\s]+@)?([^@:/\s]+):(?!\/\/)./.exec(url);
  return parseUrl(url)?.hostname || written?.[1];
}

export function cloneUrlLabel(url: string): string {
  return cloneUrlHost(url) ?? url;
}

/** What to call a clone URL that browsers can't fetch from. */
export function cloneUrlProtocolLabel(url: string): string {
  if (url.includes("@") && url.includes(":")) return "SSH";
  return parseUrl(url)?.protocol.slice(0, -1).toUpperCase() ?? "SSH";
}

export function usesOnlyHtreeUrls(urls: readonly string[]): boolean {
  return urls.length > 0 && urls.every((url) => parseUrl(url)?.protocol === "htree:");
}

export function isNonHttpCloneUrl(url: string): boolean {
  const parsed = parseUrl(url);
  return parsed ? !/^https?:$/.test(parsed.protocol) : url.includes("@") && url.includes(":");
}

const KNOWN_GIT_HOSTS = [
  ["gitlab", "GitLab"],
  ["github", "GitHub"],
  ["bitbucket", "Bitbucket"],
  ["codeberg", "Codeberg"],
  ["sr.ht", "SourceHut"],
  ["sourcehut", "SourceHut"],
] as const;

function knownGitHostName(host: string): string | undefined {
  return KNOWN_GIT_HOSTS.find(([part]) => host.toLowerCase().includes(part))?.[1];
}

export function isKnownGitHost(host: string): boolean {
  return knownGitHostName(host) !== undefined;
}

/** How a sentence names the server behind these clone URLs. */
export function describeNonGraspServer(urls: readonly string[]): string {
  const host = urls.map(cloneUrlHost).find(Boolean);
  return host ? (knownGitHostName(host) ?? host) : "a non-GRASP git server";
}
