import type { ISigner } from "applesauce-signers";
import { forgetWithAccess } from "@/device/private-memory";
import { authorizationHeader, httpAuthorization, isHttpAuthorization } from "@/events/server-authorization";
import { raceWithAbort, throwIfAborted } from "@/lib/abort-signals";
import { withoutTrailingSlashes } from "@/lib/relay-url";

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

/** The one form in which the roots of private repositories are compared, keyed and signed for. */
export function normalizePrivateGitServerUrl(text: string): string {
  const url = new URL(text);
  if (!/^https?:$/.test(url.protocol)) throw new Error("Private Git servers must use HTTP or HTTPS");
  return `${url.protocol}//${url.host}${withoutTrailingSlashes(url.pathname)}`;
}

/** Servers take a token for a minute; near its end it might expire on the way. */
const TOKEN_LIFETIME_MS = 60_000;
const AUTHORIZATION_REFRESH_MARGIN_MS = 5000;

interface Token {
  authorization: string;
  expiresAt: number;
}

/** One token serves all requests to a repository: reads and pushes alike. */
export function createGitAuthorizationProvider(
  pubkey: string,
  signer: ISigner,
  repositoryRoots: readonly string[],
  generation = "ephemeral",
): GitAuthorizationProvider {
  const roots = repositoryRoots.map(normalizePrivateGitServerUrl).sort();
  if (roots.length === 0) {
    throw new Error("Private Git authorization requires at least one allowed repository root");
  }
  const tokens = new Map<string, Token>();
  const signings = new Map<string, Promise<Token>>();

  function allowedRoot(url: string): string {
    const root = normalizePrivateGitServerUrl(url);
    if (!roots.includes(root)) throw new UnverifiedPrivateGitRootError(root);
    return root;
  }

  async function signToken(root: string): Promise<Token> {
    const event = await signer.signEvent(httpAuthorization(root));
    if (!isHttpAuthorization(event, root, pubkey)) {
      throw new Error("The signer returned an invalid private Git authorization event");
    }
    const issuedAt = Math.min(event.created_at * 1000, Date.now());
    const expiresAt = issuedAt + TOKEN_LIFETIME_MS - AUTHORIZATION_REFRESH_MARGIN_MS;
    const token = { authorization: authorizationHeader(event), expiresAt };
    tokens.set(root, token);
    return token;
  }

  /** Everybody who needs a token for this repository meanwhile waits for the same signature. */
  function sharedSigning(root: string): Promise<Token> {
    const pending = signings.get(root);
    if (pending) return pending;
    const signing = signToken(root).finally(() => signings.delete(root));
    signings.set(root, signing);
    return signing;
  }

  return {
    accessScope: `private:${pubkey}:${generation}:${roots.join("|")}`,
    canAuthorize(url) {
      try {
        return roots.includes(normalizePrivateGitServerUrl(url));
      } catch {
        return false;
      }
    },
    async getAuthorization(url, signal) {
      throwIfAborted(signal);
      const root = allowedRoot(url);
      const token = tokens.get(root);
      if (token && token.expiresAt > Date.now()) return token.authorization;
      return (await raceWithAbort(sharedSigning(root), signal)).authorization;
    },
    invalidateAuthorization(url) {
      tokens.delete(allowedRoot(url));
    },
  };
}

/** By access scope, so that all who read the same repositories in one session share their tokens. */
const authorizationProviders = new Map<string, GitAuthorizationProvider>();
forgetWithAccess((isTheirs) => {
  for (const scope of authorizationProviders.keys())
    if (isTheirs(scope)) authorizationProviders.delete(scope);
});

export function getOrCreateAuthorizationProvider(
  pubkey: string,
  signer: ISigner,
  repositoryRoots: readonly string[],
  generation?: string,
): GitAuthorizationProvider {
  const provider = createGitAuthorizationProvider(pubkey, signer, repositoryRoots, generation);
  const known = authorizationProviders.get(provider.accessScope);
  if (known) return known;
  authorizationProviders.set(provider.accessScope, provider);
  return provider;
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
