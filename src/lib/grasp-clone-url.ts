/*
 * Recognises repository URLs by an npub in their path and takes from them the owner, the host and
 * the address of the service. The path is parsed in one place; the other lookups build on that and
 * add a check of the scheme or make the address canonical.
 */
import { decode } from "nostr-tools/nip19";
import { canonicalGraspServiceAddress } from "./grasp-service-address";
import { parseUrl } from "./url-text";

/** GRASP servers keep each repository under its owner: "<service path>/<npub>/<identifier>.git". */
interface GraspCloneUrl {
  npub: string;
  /** Empty when the service stands at the root of its host. */
  servicePath: string;
}

/**
 * Decode throws on text that is no valid identifier, which here just means no.
 */
function isNpub(segment: string): boolean {
  try {
    return decode(segment).type === "npub";
  } catch {
    return false;
  }
}

export function parseGraspCloneUrl(url: string): GraspCloneUrl | undefined {
  const segments = parseUrl(url)?.pathname.replace(/\/$/, "").split("/") ?? [];
  // Goes from right to left and stops before the empty segment ahead of the first slash:
  // "/git/<npub>/group/repo.git" matches at index 2, which leaves "/git" as service path.
  for (let i = segments.length - 2; i >= 1; i--) {
    const npub = segments[i] ?? "";
    const repository = segments.slice(i + 1).join("/");
    if (repository.endsWith(".git") && repository !== ".git" && isNpub(npub))
      return { npub, servicePath: segments.slice(0, i).join("/") };
  }
  return undefined;
}

export function isGraspCloneUrl(url: string): boolean {
  return /^https?:\/\/.*\.git\/?$/.test(url) && parseGraspCloneUrl(url) !== undefined;
}

export function getGraspCloneUrlHost(url: string): string | undefined {
  return isGraspCloneUrl(url) ? parseUrl(url)?.host : undefined;
}

export function getGraspCloneUrlNpub(url: string): string | undefined {
  return isGraspCloneUrl(url) ? parseGraspCloneUrl(url)?.npub : undefined;
}

/** The canonical address of the service that hosts the repository. */
export function getGraspServiceAddress(url: string): string | undefined {
  const parsed = parseUrl(url);
  const clone = parseGraspCloneUrl(url);
  if (!parsed || !clone) return undefined;
  return canonicalGraspServiceAddress(`${parsed.protocol}//${parsed.host}${clone.servicePath}`) || undefined;
}
