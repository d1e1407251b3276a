import type { NostrEvent } from "nostr-tools/pure";
import { beforeAll, expect, it } from "vitest";
import { person } from "../../world/people";
import { hasProvenSignature, loadCompiledSignatureCheck } from "./compiled-signature-check";

const text = 'ünïcode 😀 "quoted" \\ \u2028 \u0001 \n';
const received = (changes: Partial<NostrEvent> = {}): NostrEvent => ({
  ...JSON.parse(
    JSON.stringify(person("ada").sign({ kind: 1, created_at: 1, content: text, tags: [["t", text]] })),
  ),
  ...changes,
});

beforeAll(loadCompiledSignatureCheck);

it("proves what was signed, and nothing that was changed or is malformed", () => {
  const { id, sig } = received();
  expect(hasProvenSignature(received())).toBe(true);
  const wrong: Partial<NostrEvent>[] = [
    { content: "" },
    { created_at: 2 },
    { sig: sig.replace(/^./, (digit) => (digit === "0" ? "1" : "0")) },
    { pubkey: person("ben").pubkey },
    // Accepted by the compiled code itself: it compares as many digits as there are, in either case.
    { id: "" },
    { id: id.slice(0, 62) },
    { id: id.toUpperCase() },
    // Longer than the room there is for it.
    { sig: sig.repeat(1000) },
  ];
  for (const changes of wrong) expect(hasProvenSignature(received(changes))).toBe(false);
  expect(hasProvenSignature(received())).toBe(true);
});
