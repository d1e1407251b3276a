import { expect, it } from "vitest";
import type { ServerRefStatus } from "@/git/pool/clone-url-tracker";
import { type SignedFacts, serverRefLabel, serverRefNote } from "./shown-ref-texts";

const signed = { hasState: true, isSigned: true, stateCreatedAt: 1000 };
const ahead = { ...signed, gitIsAhead: true };

it.each<[ServerRefStatus, Partial<SignedFacts>, number | undefined, string, string | undefined]>([
  ["match", ahead, undefined, "signed, behind", "serving Nostr commit 12345678"],
  ["behind", ahead, undefined, "unsigned ahead", "has unannounced commit 12345678"],
  ["match", signed, undefined, "signed", undefined],
  ["match", {}, undefined, "in sync", undefined],
  ["behind", signed, undefined, "differs", "has 12345678"],
  ["behind", signed, 999, "behind signed", "has 12345678"],
  ["behind", signed, 1000, "diverged", "has 12345678"],
  ["behind", {}, 999, "differs", "has 12345678"],
  ["error", ahead, undefined, "error", "no git data via proxy — wrong path or 404"],
  ["connected", signed, undefined, "checking…", "reachable — waiting for state…"],
  ["connected", { hasState: true }, undefined, "unsigned", "this ref isn't in the Nostr state"],
  ["unknown", {}, undefined, "…", "fetching…"],
])(
  "tells of a server with status %s, beside %o and its commit of %s: %s",
  (status, given, time, label, note) => {
    const facts: SignedFacts = {
      hasState: false,
      isSigned: false,
      gitIsAhead: false,
      stateCreatedAt: undefined,
      commitTime: time,
      ...given,
    };
    const report = {
      url: "",
      status,
      serverCommit: "1234567890",
      usesProxy: true,
      errorKind: "not-git",
    } as const;
    expect(serverRefLabel(report, facts)).toBe(label);
    expect(serverRefNote(report, facts)?.replace(/ \(.*/, "")).toBe(note);
  },
);
