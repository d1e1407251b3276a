import { throwIfAborted } from "@/lib/abort-signals";

/** Signs the requests of one account to the private repositories it may read. */
export interface GitAuthorizationProvider {
  /** Keeps what is read with it apart from everything else that is cached. */
  readonly accessScope: string;
  canAuthorize(url: string): boolean;
  /** The value of the "Authorization" header. */
  getAuthorization(url: string, signal?: AbortSignal): Promise<string>;
  /** Forgets the token of a repository, so that the next request signs a new one. */
  invalidateAuthorization(url: string): void;
}

/** Nobody has verified that the account may send signed requests there. */
export class UnverifiedPrivateGitRootError extends Error {
  override name = "UnverifiedPrivateGitRootError";

  constructor(url: string) {
    super(
      `Private Git access to ${url} was refused because that repository root was not independently verified`,
    );
  }
}

export async function authorizationHeaders(
  provider: GitAuthorizationProvider | undefined,
  url: string,
  signal?: AbortSignal,
): Promise<{ Authorization: string } | undefined> {
  throwIfAborted(signal);
  if (!provider) return undefined;
  const authorization = await provider.getAuthorization(url, signal);
  throwIfAborted(signal);
  return { Authorization: authorization };
}
