import { toIdentityLookupResult } from "@/identity/names/nip05-identity";
import { dnsIdentitiesPreloaded, dnsIdentityLoader } from "@/identity/names/nip05-loader";
import { raceWithAbort } from "@/lib/abort-signals";
import { unique } from "@/lib/sets";
import { normalizeNip05 } from "@/links/person-identifier";
import {
  domainOfOperator,
  type IdentityVerification,
  matchRepositoryDomain,
  normalizeDomain,
} from "./repository-domains";

const LOOKUP_TIMEOUT_MS = 5_000;

/**
 * A name at a host, perhaps with its port. Nothing else may stand there: the look-up puts it into a web address, and a
 * path would let anybody who may put a file on that host speak for all of it.
 */
const ADDRESS_PATTERN = /^([a-z0-9._%+-]+)@([a-z0-9.-]+(?::\d+)?)$/;

/** The parts of an address that somebody may have written anyhow; undefined for what is none. */
export function readNip05Address(
  text: string,
): Pick<IdentityVerification, "nip05" | "localPart" | "domain"> | undefined {
  const nip05 = normalizeNip05(text.trim().toLowerCase());
  const [, localPart, domain] = ADDRESS_PATTERN.exec(nip05) ?? [];
  return localPart && domain ? { nip05, localPart, domain } : undefined;
}

/**
 * The addresses that may connect somebody with a repository's git services: the services' own, and that of a domain above
 * these if their profile names it.
 */
export function addressesToVerify(claimed: string | undefined, graspDomains: readonly string[]): string[] {
  const address = claimed === undefined ? undefined : readNip05Address(claimed);
  // Without its port: people would wait for as long as it takes to find that one closed.
  const claimedDomain = normalizeDomain((address && domainOfOperator(address)) ?? "");
  const isAbove = matchRepositoryDomain(claimedDomain, graspDomains).relationship === "subdomain";
  const domains = [...(isAbove ? [claimedDomain] : []), ...graspDomains];
  return unique(domains.flatMap((domain) => readNip05Address(`_@${domain}`)?.nip05 ?? []));
}

/** Asks the domain whether the name is this person's. Undefined for what is no address. */
export async function verifyNip05Identity(
  address: string,
  pubkey: string,
): Promise<IdentityVerification | undefined> {
  const parts = readNip05Address(address);
  if (!parts) return undefined;
  const answer = await lookUp(parts.localPart, parts.domain);
  const hasAnswer = answer !== undefined && answer.status !== "error";
  return {
    ...parts,
    verified: answer?.status === "found" && answer.pubkey === pubkey,
    failed: !hasAnswer && !(await isReachable(parts.domain)),
  };
}

/** Whom the git services name as their own. */
export async function findOperators(graspDomains: readonly string[]): Promise<readonly string[]> {
  const names = addressesToVerify(undefined, graspDomains).flatMap(
    (address) => readNip05Address(address) ?? [],
  );
  const answers = await Promise.all(names.map(({ localPart, domain }) => lookUp(localPart, domain)));
  return answers.flatMap((answer) => (answer?.status === "found" ? answer.pubkey : []));
}

/**
 * Most git services name nobody, and answer with an error that pages may not even read. That is an answer, too: only one
 * that can't be reached leaves the question open.
 */
async function isReachable(domain: string): Promise<boolean> {
  const options = { mode: "no-cors", signal: AbortSignal.timeout(LOOKUP_TIMEOUT_MS) } as const;
  const check = reachability.get(domain) ?? fetch(`https://${domain}/.well-known/nostr.json`, options);
  reachability.set(domain, check);
  try {
    await check;
    return true;
  } catch {
    return false;
  } finally {
    reachability.delete(domain);
  }
}

/** Running checks, each for all signers of a page. */
const reachability = new Map<string, Promise<unknown>>();

/** Many signers may be compared with the answer: each name is asked for once. */
async function lookUp(name: string, domain: string) {
  await dnsIdentitiesPreloaded;
  const address = `${name}@${domain}`;
  const { identities } = dnsIdentityLoader;
  if (identities.get(address)?.status === "error") identities.delete(address);
  try {
    const identity = await raceWithAbort(
      dnsIdentityLoader.requestIdentity(name, domain),
      AbortSignal.timeout(LOOKUP_TIMEOUT_MS),
    );
    identities.set(address, identity);
    return toIdentityLookupResult(identity);
  } catch {
    return undefined;
  }
}
