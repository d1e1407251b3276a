import type { NostrEvent } from "nostr-tools/pure";
import { LOWER_HEX64_PATTERN } from "@/lib/identifier-patterns";

// A page may receive thousands of events in a few seconds. Compiled code checks each in a fraction of the time that
// portable code takes. It is not everywhere allowed to run, and as large as all the code that shows a repository: so it
// is fetched only where many events arrive.

let verify: ((event: NostrEvent) => void) | undefined;

const FEW_EVENTS = 40;
let checkedWithout = 0;

export async function loadCompiledSignatureCheck(): Promise<void> {
  const { initNostrWasm } = await import("nostr-wasm/gzipped");
  const { verifyEvent } = await initNostrWasm();
  verify = verifyEvent;
}

const SIGNATURE_PATTERN = /^[0-9a-f]{128}$/;

/** True for a good id and signature. False means nothing: ask the portable code. */
export function hasProvenSignature(event: NostrEvent): boolean {
  // The compiled code trusts these lengths: it writes the values into its memory as they are.
  const isWellFormed =
    LOWER_HEX64_PATTERN.test(event.id) &&
    LOWER_HEX64_PATTERN.test(event.pubkey) &&
    SIGNATURE_PATTERN.test(event.sig);
  if (!verify && ++checkedWithout === FEW_EVENTS) {
    loadCompiledSignatureCheck().catch((error) =>
      console.warn("Signatures are checked by portable code:", error),
    );
  }
  if (!verify || !isWellFormed) return false;
  try {
    verify(event);
    return true;
  } catch {
    return false;
  }
}
