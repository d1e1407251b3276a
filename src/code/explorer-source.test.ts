/*
 * Checks how the source in an address is understood, and which source a ref then counts as coming
 * from.
 */
import { expect, test } from "vitest";
import type { AuthoritativeRef } from "@/git/pool/pool-state";
import type { RefName } from "@/lib/ref-name";
import { effectiveSource, requestedSource } from "./explorer-source";

/**
 * The only known server in these tests; other addresses fall back to "default".
 */
const known = "https://git.example/r.git";

test.each([
  [known, known],
  ["nostr", "nostr"],
  ["default", "default"],
  ["https://gone.example/r.git", "default"], // an old bookmark: what is shown comes from elsewhere
  ["", undefined],
  [null, undefined],
])("?source=%s asks for %s", (parameter, source) => {
  expect(requestedSource(parameter, [known])).toBe(source);
});

// Under "default" the entry of the ref decides: its sourceUrl if it has one, else the winner's
// address for a "git" entry, and "nostr" for a "state" entry or when no ref is given. A source
// that was chosen outright is returned whatever the ref says.
test.each<[string, RefName | undefined, string]>([
  ["default", "refs/heads/ahead", known],
  ["default", "refs/heads/new", "https://fast.example/r.git"],
  ["default", "refs/heads/main", "nostr"],
  ["default", undefined, "nostr"],
  ["nostr", "refs/heads/ahead", "nostr"],
  [known, "refs/heads/main", known],
])("seen from %s, %s comes from %s", (viewSource, ref, source) => {
  const effectiveRefs = new Map<RefName, AuthoritativeRef>([
    ["refs/heads/main", { commitId: "a", source: "state" }],
    ["refs/heads/ahead", { commitId: "b", source: "git", sourceUrl: known }],
    ["refs/heads/new", { commitId: "c", source: "git" }],
  ]);
  expect(effectiveSource({ viewSource, effectiveRefs, winnerUrl: "https://fast.example/r.git" }, ref)).toBe(
    source,
  );
});
