import type { CiTrustEvidence } from "./trust-classification";

/** What a name server says of a name such as "ci@example.com". */
export interface IdentityVerification {
  readonly nip05: string;
  readonly localPart: string;
  readonly domain: string;
  /** The name stands for the identity in question. */
  readonly verified: boolean;
  /** There was no answer. */
  readonly failed: boolean;
}

/** The form in which domains are compared: without port and last dot. */
export function normalizeDomain(domain: string): string {
  return domain.trim().toLowerCase().replace(/:.*$/s, "").replace(/\.$/, "");
}

/** The end of an IP address is no domain above it: browsers read it as another address. */
const NUMBERS_PATTERN = /(?:^|\.)\d+$/;

type DomainMatch =
  { relationship: "exact" | "subdomain"; repositoryDomain: string } | { relationship?: undefined };

/**
 * Whether a domain is one of the repository's, or one of these lies below it. What lies below the repository's own may
 * belong to anybody whom the service gave a name.
 */
export function matchRepositoryDomain(domain: string, repositoryDomains: readonly string[]): DomainMatch {
  const own = normalizeDomain(domain);
  const listed = repositoryDomains.map(normalizeDomain);
  if (own === "") return {};
  if (listed.includes(own)) return { relationship: "exact", repositoryDomain: own };
  const below = NUMBERS_PATTERN.test(own) ? undefined : listed.find((other) => other.endsWith(`.${own}`));
  return below ? { relationship: "subdomain", repositoryDomain: below } : {};
}

/** The domain that a name stands for as a whole: services give all other names to their users. */
export function domainOfOperator({
  localPart,
  domain,
}: Pick<IdentityVerification, "localPart" | "domain">): string | undefined {
  return localPart === "_" ? domain : undefined;
}

export function repositoryDomainEvidence(
  verifications: readonly IdentityVerification[],
  repositoryDomains: readonly string[],
): CiTrustEvidence[] {
  const found = new Map<string, CiTrustEvidence>();
  for (const verification of verifications) {
    const domain = verification.verified ? domainOfOperator(verification) : undefined;
    const match = domain === undefined ? {} : matchRepositoryDomain(domain, repositoryDomains);
    if (domain === undefined || !match.relationship) continue;
    const evidence = domainEvidence(domain, match);
    const key = `${evidence.kind} ${evidence.detail}`;
    if (!found.has(key)) found.set(key, evidence);
  }
  return [...found.values()];
}

function domainEvidence(
  domain: string,
  { relationship, repositoryDomain }: Extract<DomainMatch, { repositoryDomain: string }>,
): CiTrustEvidence {
  const common = { classification: "operationally-associated", scope: "current" } as const;
  if (relationship === "exact")
    return {
      ...common,
      kind: "repository-domain",
      summary: "Uses repository-listed infrastructure",
      detail: `${domain} resolves to this signer and is a GRASP domain listed by the resolved repository graph.`,
    };
  return {
    ...common,
    kind: "repository-subdomain",
    summary: "Related repository infrastructure",
    detail: `${domain} resolves to this signer and is a parent domain of repository-listed ${repositoryDomain}. Subdomains may have separate operators, so this is weaker evidence than an exact match.`,
  };
}
