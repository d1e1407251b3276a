/*
 * Finds the key and relays that an address stands for, as a React hook and as a plain async
 * function. The hook holds a request object whose identity ties an answer to its look-up. An
 * effect passes the request to the function, which sends names under ".bit" to Namecoin and others
 * to the web loader. Answers of web servers land in the loader's identity map, which the hook also
 * reads while rendering, so a known name needs no loading state.
 */
import { IdentityStatus } from "applesauce-loaders/helpers/dns-identity";
import { useCallback, useEffect, useState } from "react";
import { raceWithAbort } from "@/lib/abort-signals";
import { type RecoveryState, type RetryPolicy, useAutoRetry } from "@/ui/feedback/use-auto-retry";
import { resolveNamecoinLazily } from "./namecoin/namecoin-look-up";
import {
  isNamecoinAddress,
  lookupFailure,
  type Nip05LookupResult,
  readNamedRelays,
  splitNip05Address,
  toIdentityLookupResult,
} from "./nip05-identity";
import { dnsIdentitiesPreloaded, dnsIdentityLoader } from "./nip05-loader";

const NIP05_LOOKUP_TIMEOUT_MS = 5_000;

type Nip05IdentityState = ({ status: "loading" } | Nip05LookupResult) & { recovery: RecoveryState };

const AUTOMATIC: RetryPolicy = { mode: "read", requiresSigning: false, context: "connection" };
const BY_HAND: RetryPolicy = { mode: "manual" };

/** One look-up; a new one of the same address is a retry and goes past the cache. */
interface Request {
  address: string | undefined;
  forced: boolean;
}

/** Whom a name such as "alice@example.com" stands for. What is known already shows from the first render on. */
export function useNip05Identity(address: string | undefined): Nip05IdentityState {
  const [request, setRequest] = useState<Request>({ address, forced: false });
  // Setting state while rendering makes React render again at once, before effects run, so no
  // effect starts for the former address. The comparison keeps this from looping.
  if (request.address !== address) setRequest({ address, forced: false });
  const [answer, setAnswer] = useState<{ request: Request; result: Nip05LookupResult }>();

  useEffect(() => {
    const { address, forced } = request;
    if (address === undefined) return;
    let wanted = true;
    void lookUpNip05(address, forced).then((result) => {
      if (wanted) setAnswer({ request, result });
    });
    return () => {
      wanted = false;
    };
  }, [request]);

  // An answer counts only for the very request object that asked. Until it comes, a first look-up
  // falls back on the cache, while a retry shows "loading", since the cache holds the answer that
  // the person wants replaced.
  const result = answer?.request === request ? answer.result : request.forced ? undefined : known(address);
  const status = result?.status ?? "loading";
  // Text without "@" fails the same way each time, so it isn't retried automatically, and neither
  // is "not-found". With no address the status is "loading" too, but nothing is running, so it
  // isn't busy.
  const recovery = useAutoRetry({
    resourceKey: address,
    failed: status === "error" || status === "not-found",
    busy: status === "loading" && address !== undefined,
    onRetry: useCallback(() => setRequest({ address, forced: true }), [address]),
    policy: status === "error" && address?.includes("@") ? AUTOMATIC : BY_HAND,
  });
  return { ...(result ?? { status: "loading" }), recovery };
}

/**
 * A stored missing name counts as known and gives "not-found". Undefined means that the server has
 * to be asked.
 */
function known(address: string | undefined): Nip05LookupResult | undefined {
  const parts = address === undefined ? undefined : splitNip05Address(address);
  const identity = parts && dnsIdentityLoader.getIdentity(parts.name, parts.domain);
  // That a server failed some other page once is no answer.
  return identity && identity.status !== IdentityStatus.Error ? toIdentityLookupResult(identity) : undefined;
}

/** `forced` goes past the cache. */
export async function lookUpNip05(address: string, forced = false): Promise<Nip05LookupResult> {
  const parts = splitNip05Address(address);
  if (parts === undefined) {
    return { status: "error", reason: "unknown", message: `Invalid NIP-05 address: ${address}` };
  }
  const { name, domain } = parts;
  if (isNamecoinAddress(address)) {
    const label = domain.slice(0, -".bit".length);
    return lookUpOnNamecoin(name === "_" ? `${label}.bit` : `${name}@${label}.bit`);
  }
  // Without this wait, a look-up early in the visit would miss identities kept on the device and
  // ask the server for them. It comes before the timer starts, so it takes nothing from the five
  // seconds.
  await dnsIdentitiesPreloaded;
  const cached = forced ? undefined : known(address);
  if (cached) return cached;
  const timeout = AbortSignal.timeout(NIP05_LOOKUP_TIMEOUT_MS);
  try {
    // The timeout ends only the waiting: the loader isn't given the signal, and `fetchIdentity`
    // still stores an answer that comes later.
    const identity = await raceWithAbort(
      forced ? dnsIdentityLoader.fetchIdentity(name, domain) : dnsIdentityLoader.loadIdentity(name, domain),
      timeout,
    );
    dnsIdentityLoader.identities.set(`${name}@${domain}`, identity);
    return toIdentityLookupResult(identity);
  } catch (error) {
    // The signal is asked rather than the error, so a timeout is recognised whatever the rejection
    // looks like.
    if (timeout.aborted) {
      const seconds = NIP05_LOOKUP_TIMEOUT_MS / 1000;
      return { status: "error", reason: "timeout", message: `Lookup timed out after ${seconds} seconds` };
    }
    return lookupFailure(error instanceof Error ? error.message : "");
  }
}

async function lookUpOnNamecoin(query: string): Promise<Nip05LookupResult> {
  const answer = await resolveNamecoinLazily(query);
  switch (answer.status) {
    case "resolved":
      // Relays named on the chain pass through the same filter and limit of 10 as those named by
      // web servers.
      return { status: "found", pubkey: answer.result.pubkey, relays: readNamedRelays(answer.result.relays) };
    case "not-found":
      return { status: "not-found" };
    case "unavailable":
      return {
        status: "error",
        reason: "network",
        message: "Namecoin resolver unavailable — could not reach any ElectrumX server.",
      };
  }
}
