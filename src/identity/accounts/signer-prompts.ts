import type { IAccount } from "applesauce-accounts";
import { NostrConnectAccount } from "applesauce-accounts/accounts/nostr-connect-account";
import type { ISigner, NostrConnectSigner } from "applesauce-signers";
import { appResumes } from "@/nostr/subscriptions/app-resume-signal";
import { toast } from "@/ui/feedback/toast-store";
import { isSignerPageOffered, withdrawSignerPage } from "./signer-page";
import { type SignerOperation, showSignerNudge, showStepOneDone } from "./signer-prompt-toast";

const SIGNER_NUDGE_DELAY_MS = 4_000;
export const SIGNER_TIMEOUT_MS = 45_000;
const SIGNER_RESUME_RETRIES = 2;

/** Kinds that are signed right after their content was encrypted: two approvals for one click. */
const STEP_ONE_KINDS: ReadonlySet<number> = new Set([10000, 10318, 30078]);

const APPROVED_TITLES: Record<SignerOperation, string> = {
  sign: "Signing approved",
  encrypt: "Encryption approved",
  decrypt: "Decryption approved",
};

interface SignerRequest {
  kind?: number;
  opType: SignerOperation;
  /** Asked when the prompt shows; without it the signer counts as reachable. */
  isBunkerConnected?: (() => boolean) | undefined;
  retryOnAndroidResume: boolean;
  /** Aborts when nobody waits for this signer any more. */
  closed?: AbortSignal | undefined;
}

type Outcome<T> =
  { ended: "answered"; value: T } | { ended: "cancelled" | "closed" | "timed out" | "app resumed" };

/**
 * Runs one request to a signer that a person has to approve elsewhere. Quiet at first, then a prompt that can be
 * skipped. A phone may cut the connection while the signer app is in front, so coming back asks again. After the last
 * time it goes on waiting for all that was asked: whoever often looks elsewhere must not lose what they approve.
 */
async function runWithSignerNudge<T>(
  operation: () => Promise<T>,
  request: SignerRequest,
): Promise<{ value: T; nudgeFired: boolean }> {
  let nudgeFired = false;
  /** Each asks the same, so the answer to an earlier one is as good: people approve what their signer shows first. */
  const earlierRequests: Promise<T>[] = [];
  while (true) {
    const isLast = !request.retryOnAndroidResume || earlierRequests.length === SIGNER_RESUME_RETRIES;
    const outcome = await runAttempt(operation, earlierRequests, { ...request, isLast }, () => {
      nudgeFired = true;
    });
    switch (outcome.ended) {
      case "answered":
        if (nudgeFired)
          toast({ title: APPROVED_TITLES[request.opType], variant: "success", duration: 3_000 });
        return { value: outcome.value, nudgeFired };
      case "cancelled":
        throw new Error("Signing cancelled by user");
      case "closed":
        throw new Error("The account was logged out, or connected anew, before its signer answered");
      case "timed out":
        throw new Error(
          earlierRequests.length > SIGNER_RESUME_RETRIES
            ? "Signer timed out after retries"
            : "Signer timed out",
        );
      case "app resumed":
        console.info("[signerWithNudge] retrying after foreground resume");
    }
  }
}

let attemptsUnderWay = 0;

async function runAttempt<T>(
  operation: () => Promise<T>,
  earlierRequests: Promise<T>[],
  request: SignerRequest & { isLast: boolean },
  onNudge: () => void,
): Promise<Outcome<T>> {
  if (request.closed?.aborted) return { ended: "closed" };
  const afterForegroundResume = earlierRequests.length > 0;
  const cleanUps: (() => void)[] = [];
  attemptsUnderWay += 1;
  try {
    return await new Promise<Outcome<T>>((resolve, reject) => {
      const nudge = setTimeout(() => {
        onNudge();
        if (isSignerPageOffered()) return;
        const prompt = showSignerNudge({
          kind: request.kind,
          opType: request.opType,
          isBunkerConnected: request.isBunkerConnected,
          afterForegroundResume,
          onCancel: () => resolve({ ended: "cancelled" }),
        });
        cleanUps.push(prompt.dismiss);
      }, SIGNER_NUDGE_DELAY_MS);
      const timeout = setTimeout(() => resolve({ ended: "timed out" }), SIGNER_TIMEOUT_MS);
      cleanUps.push(() => {
        clearTimeout(nudge);
        clearTimeout(timeout);
      });
      if (!request.isLast) {
        const resumes = appResumes(0).subscribe(() => {
          toast({ title: "Checking for signer response…", duration: 4_000 });
          resolve({ ended: "app resumed" });
        });
        cleanUps.push(() => resumes.unsubscribe());
      }
      const close = () => resolve({ ended: "closed" });
      request.closed?.addEventListener("abort", close);
      cleanUps.push(() => request.closed?.removeEventListener("abort", close));
      const answered = (value: T) => resolve({ ended: "answered", value });
      // Their failures tell of connections that were lost while the signer app was in front.
      for (const earlier of earlierRequests) earlier.then(answered, () => {});
      const latest = operation();
      latest.then(answered, reject);
      earlierRequests.push(latest);
    });
  } finally {
    for (const cleanUp of cleanUps) cleanUp();
    attemptsUnderWay -= 1;
    if (attemptsUnderWay === 0) withdrawSignerPage();
  }
}

/** The same signer, with every request running through a prompt. */
export function wrapSignerWithNudges(
  signer: ISigner,
  isBunkerConnected?: () => boolean,
  { retryOnAndroidResume = true, closed }: { retryOnAndroidResume?: boolean; closed?: AbortSignal } = {},
): ISigner {
  let encryptionPrompted = false;
  const decryptionsUnderWay = new Map<string, Promise<string>>();
  const run = <T>(operation: () => Promise<T>, opType: SignerOperation, kind?: number) =>
    runWithSignerNudge(operation, {
      opType,
      isBunkerConnected,
      closed,
      retryOnAndroidResume: retryOnAndroidResume && opType !== "decrypt",
      ...(kind === undefined ? {} : { kind }),
    });

  function ciphers(scheme: "nip04" | "nip44"): ISigner["nip44"] {
    if (signer[scheme] === undefined) return undefined;
    return {
      async encrypt(pubkey, plaintext) {
        const { value, nudgeFired } = await run(
          async () => cipherOf(scheme).encrypt(pubkey, plaintext),
          "encrypt",
        );
        encryptionPrompted = nudgeFired;
        return value;
      },
      // Lists and settings are often read in several places at once: one approval answers them all.
      decrypt(pubkey, ciphertext) {
        const key = [scheme, pubkey, ciphertext].join("\0");
        const underWay = decryptionsUnderWay.get(key);
        if (underWay) return underWay;
        const result = run(async () => cipherOf(scheme).decrypt(pubkey, ciphertext), "decrypt").then(
          ({ value }) => value,
        );
        decryptionsUnderWay.set(key, result);
        // Also after a skip or a time-out, or trying again would only repeat that failure.
        const forget = () => decryptionsUnderWay.delete(key);
        result.then(forget, forget);
        return result;
      },
    };
  }

  function cipherOf(scheme: "nip04" | "nip44") {
    const cipher = signer[scheme];
    if (cipher === undefined) throw new Error(`The signer does not support ${scheme}.`);
    return cipher;
  }

  return {
    async getPublicKey() {
      return (await run(async () => signer.getPublicKey(), "sign")).value;
    },
    async signEvent(event) {
      const followsEncryption = encryptionPrompted && STEP_ONE_KINDS.has(event.kind);
      encryptionPrompted = false;
      if (followsEncryption) showStepOneDone(event.kind);
      return (await run(async () => signer.signEvent(event), "sign", event.kind)).value;
    },
    get nip04() {
      return ciphers("nip04");
    },
    get nip44() {
      return ciphers("nip44");
    },
  };
}

const openSigners = new WeakMap<IAccount, AbortController>();

/** Gives an account whose signer a person must approve elsewhere the prompts for it; other accounts stay as they are. */
export function attachSignerNudges<A extends IAccount>(account: A): A {
  const open = new AbortController();
  openSigners.set(account, open);
  const { signal: closed } = open;
  if (account instanceof NostrConnectAccount) {
    const remote: NostrConnectSigner = account.signer;
    account.signer = withPrompts(
      remote,
      wrapSignerWithNudges(remote, () => remote.listening && remote.isConnected, { closed }),
    );
  } else if (account.type === "extension") {
    account.signer = wrapSignerWithNudges(account.signer, undefined, { closed });
  }
  return account;
}

/** Ends what an account's signer is being asked, prompts included: the answer would come to nobody. */
export function endSignerRequests(account: IAccount): void {
  openSigners.get(account)?.abort();
}

/**
 * The remote signer, asking through the wrapper. Everything else (relays, client key, secret, connection) is the
 * remote signer's own, since saving and reopening the account read it; its methods must keep running on it.
 */
function withPrompts(remote: NostrConnectSigner, wrapper: ISigner): NostrConnectSigner {
  return new Proxy(remote, {
    get(target, member) {
      if (member === "getPublicKey" || member === "signEvent" || member === "nip04" || member === "nip44") {
        return wrapper[member];
      }
      const value: unknown = Reflect.get(target, member, target);
      return typeof value === "function" ? value.bind(target) : value;
    },
    set: (target, member, value) => Reflect.set(target, member, value, target),
  });
}
