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

export type DomainMatch =
  { relationship: "exact" | "subdomain"; repositoryDomain: string } | { relationship?: undefined };

/** Whether a domain is one of the repository's, or lies directly above or below one in name. */
export function matchRepositoryDomain(domain: string, repositoryDomains: readonly string[]): DomainMatch {
  const own = normalizeDomain(domain);
  const listed = repositoryDomains.map(normalizeDomain);
  if (own && listed.includes(own)) return { relationship: "exact", repositoryDomain: own };
  const related = listed.find((other) => isSubdomain(own, other) || isSubdomain(other, own));
  return related ? { relationship: "subdomain", repositoryDomain: related } : {};
}

function isSubdomain(domain: string, parent: string): boolean {
  return parent !== "" && domain.endsWith(`.${parent}`);
}

export function repositoryDomainEvidence(
  verifications: readonly IdentityVerification[],
  repositoryDomains: readonly string[],
): CiTrustEvidence[] {
  const found = new Map<string, CiTrustEvidence>();
  for (const { verified, localPart, domain, nip05 } of verifications) {
    const match = verified ? matchRepositoryDomain(domain, repositoryDomains) : {};
    if (!match.relationship) continue;
    const evidence = domainEvidence(localPart === "_" ? domain : nip05, match);
    const key = `${evidence.kind} ${evidence.detail}`;
    if (!found.has(key)) found.set(key, evidence);
  }
  return [...found.values()];
}

function domainEvidence(
  address: string,
  { relationship, repositoryDomain }: Extract<DomainMatch, { repositoryDomain: string }>,
): CiTrustEvidence {
  const common = { classification: "operationally-associated", scope: "current" } as const;
  if (relationship === "exact")
    return {
      ...common,
      kind: "repository-domain",
      summary: "Uses repository-listed infrastructure",
      detail: `${address} resolves to this signer and is a GRASP domain listed by the resolved repository graph.`,
    };
  return {
    ...common,
    kind: "repository-subdomain",
    summary: "Related repository infrastructure",
    detail: `${address} is verified on a parent or child domain of repository-listed ${repositoryDomain}. Subdomains may have separate operators, so this is weaker evidence than an exact match.`,
  };
}
