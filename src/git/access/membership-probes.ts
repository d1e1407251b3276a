import { AuthRequiredError, Relay } from "applesauce-relay";
import type { ISigner } from "applesauce-signers";
import { filter, firstValueFrom, NEVER, timeout } from "rxjs";
import { forgetWithAccess } from "@/device/private-memory";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { anyAbortSignal, raceWithAbort } from "@/lib/abort-signals";
import { readByteStream } from "@/lib/byte-streams";
import { getGraspServiceAddress } from "@/lib/grasp-clone-url";
import { graspServiceWsUrl } from "@/lib/grasp-service-address";
import {
  authorizationHeaders,
  type GitAuthorizationProvider,
  normalizePrivateGitServerUrl,
} from "./git-authorization";

// Before a signed request or a private repository is sent to a service, it has to prove that it turns strangers
// away, and that it lets this account in.

const MEMBERSHIP_PROBE_TIMEOUT_MS = 10_000;

/** The relay behind a clone URL: that of its GRASP service, or of a service with paths "/git/<pubkey>/<name>". */
export function gitServerRelayUrl(cloneUrl: string): string | undefined {
  const service = getGraspServiceAddress(cloneUrl);
  if (service) return graspServiceWsUrl(service);
  if (!URL.canParse(cloneUrl)) return undefined;
  const { protocol, host, pathname } = new URL(cloneUrl);
  if (!/^https?:$/.test(protocol) || !/^\/+git\/+[0-9a-f]{64}\/+[^/]+\/*$/i.test(pathname)) return undefined;
  return `${protocol === "https:" ? "wss" : "ws"}://${host}`;
}

/** The time that a signer takes is no fault of the server, so each request has a limit of its own. */
function membershipProbeSignal(signal?: AbortSignal): AbortSignal {
  const limit = AbortSignal.timeout(MEMBERSHIP_PROBE_TIMEOUT_MS);
  return signal ? anyAbortSignal([signal, limit]) : limit;
}

async function requestRoot(root: string, signal?: AbortSignal, headers?: HeadersInit): Promise<Response> {
  const response = await fetch(root, {
    headers,
    redirect: "error",
    cache: "no-store",
    credentials: "omit",
    signal: membershipProbeSignal(signal),
  });
  // That says nothing about whom it lets in.
  if (response.status >= 500)
    throw new Error(`${root} is in trouble (it returned ${response.status}). Try again in a few minutes.`);
  return response;
}

async function hasEmptyBody(response: Response): Promise<boolean> {
  if (!response.body) return true;
  return (await readByteStream(response.body, 0)).isTooLong === false;
}

async function isMembersOnlyChallenge(response: Response): Promise<boolean> {
  const challenge = response.headers.get("WWW-Authenticate") ?? "";
  return (
    response.status === 401 &&
    /^Nostr(\s|$)/i.test(challenge) &&
    /(^|[,\s])method="GET"([,\s]|$)/.test(challenge) &&
    (await hasEmptyBody(response))
  );
}

/** The server can't tell who asks. It says nothing about whom it lets in. */
export class SignatureRefusedError extends Error {}

/** Passes when the git server refuses strangers at this repository root and lets the account in. */
export async function probeGraspMembership(
  root: string,
  provider: GitAuthorizationProvider,
  signal?: AbortSignal,
): Promise<void> {
  if (!(await isMembersOnlyChallenge(await requestRoot(root, signal)))) {
    throw new Error(`${root} did not return the required empty GRASP-08 Nostr GET challenge`);
  }
  const headers = await authorizationHeaders(provider, root, signal);
  const { status, body } = await requestRoot(root, signal, headers);
  body?.cancel().catch(() => {}); // what it says about the repository doesn't matter here
  if (status === 401) {
    throw new SignatureRefusedError(
      `${root} did not take this account's signature. Check the clock of this device: it may be some minutes wrong.`,
    );
  }
  if (status !== 200 && status !== 404) {
    throw new Error(
      `${root} did not accept this account as a private GRASP member (authenticated GET returned ${status})`,
    );
  }
}

/** Passes when the relay refuses strangers and lets the account in. */
export async function probePrivateRelayAuth(
  relayUrl: string,
  signer: ISigner,
  signal?: AbortSignal,
): Promise<void> {
  signal?.throwIfAborted();
  const relay = new Relay(relayUrl, { eventTimeout: MEMBERSHIP_PROBE_TIMEOUT_MS });
  relay.reconnectTimer = () => NEVER;
  try {
    await raceWithAbort(authenticateOn(relay, signer), signal);
  } finally {
    relay.close();
  }
}

async function authenticateOn(relay: Relay, signer: ISigner): Promise<void> {
  const firstAnswer = () =>
    firstValueFrom(
      relay.req({ kinds: [REPO_ANNOUNCEMENT_KIND], limit: 1 }, { waitForAuth: false, reconnect: false }).pipe(
        filter(({ type }) => type !== "OPEN"),
        timeout({ first: MEMBERSHIP_PROBE_TIMEOUT_MS }),
      ),
    );
  const isRefused = await firstAnswer().then(
    () => false,
    (error: unknown) => {
      if (error instanceof AuthRequiredError) return true;
      throw error;
    },
  );
  if (!isRefused || !relay.challenge) {
    throw new Error(`${relay.url} did not reject an anonymous repository request with a NIP-42 challenge`);
  }
  const { ok } = await relay.authenticate(signer);
  if (!ok || !relay.authenticated) {
    throw new Error(`${relay.url} did not accept this account's NIP-42 authentication`);
  }
  await firstAnswer();
}

/** Whether servers let an account in, by access scope and repository root. */
const membershipProbes = new Map<string, Promise<void>>();
forgetWithAccess((isTheirs) => {
  for (const key of membershipProbes.keys()) if (isTheirs(key)) membershipProbes.delete(key);
});

/** Asks each server once in a session; everybody who reads its repositories shares the answer. */
export async function probeMembershipOverHttp(
  serverUrl: string,
  provider: GitAuthorizationProvider,
  signal?: AbortSignal,
): Promise<void> {
  const root = normalizePrivateGitServerUrl(serverUrl);
  const key = `${provider.accessScope}\0${root}`;
  let probe = membershipProbes.get(key);
  if (!probe) {
    probe = probeGraspMembership(root, provider);
    membershipProbes.set(key, probe);
    const started = probe;
    probe.catch(() => {
      if (membershipProbes.get(key) === started) membershipProbes.delete(key); // the next one asks again
    });
  }
  await raceWithAbort(probe, signal);
}

/** Asks git server and relay of a service at once, afresh; both have to let the account in. */
export async function probeMembership(
  cloneUrl: string,
  relayUrl: string,
  provider: GitAuthorizationProvider,
  signer: ISigner,
  signal?: AbortSignal,
): Promise<void> {
  await Promise.all([
    probeGraspMembership(normalizePrivateGitServerUrl(cloneUrl), provider, signal),
    probePrivateRelayAuth(relayUrl, signer, signal),
  ]);
}
