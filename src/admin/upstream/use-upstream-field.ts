/*
 * Keeps the text and its reading in one state, so that the two change together whether somebody
 * types or the caller fills in an entry. A text that names its owner by a NIP-05 name leaves a
 * pending part, which is looked up; the finished upstream is then worked out anew in each render
 * and never stored.
 */
import { useState } from "react";
import { repoCoordinate } from "@/events/coordinates";
import { hasUpstreamValue, type UpstreamEntry } from "@/events/repository/upstreams";
import { useNip05Identity } from "@/identity/names/use-nip05-identity";
import type { RecoveryState } from "@/ui/feedback/use-auto-retry";
import {
  formatUpstreamInput,
  type PendingNip05Upstream,
  parseUpstreamReference,
  type UpstreamReference,
} from "./parse-upstream-reference";

/** What somebody typed as the upstream of a repository, and what it stands for by now. */
export interface UpstreamField {
  readonly text: string;
  readonly upstream: UpstreamEntry;
  /** An owner's name that is being looked up, or couldn't be found. */
  readonly pending: PendingNip05Upstream | undefined;
  readonly status: "read" | "loading" | "not-found" | "error";
  readonly recovery: RecoveryState;
  /** There is a text that names nothing. */
  readonly isUnreadable: boolean;
  readonly type: (text: string) => void;
  readonly fill: (upstream: UpstreamEntry) => void;
}

export function useUpstreamField(initial: UpstreamEntry): UpstreamField {
  // An entry brings no pending name, so filling the field also drops a lookup that belonged to the
  // earlier text.
  const read = (upstream: UpstreamEntry): UpstreamReference & { text: string } => ({
    text: formatUpstreamInput(upstream),
    upstream,
  });
  // Only the first initial entry counts; a later one has to come in through fill.
  const [typed, setTyped] = useState(() => read(initial));
  const { text, pendingNip05: pending } = typed;
  const owner = useNip05Identity(pending?.nip05);
  const found = pending && owner.status === "found" ? owner.pubkey : undefined;
  const upstream =
    pending && found
      ? {
          repository: repoCoordinate(found, pending.identifier),
          relayHint: pending.relayHint,
          authorPubkey: found,
          gitUrl: pending.gitUrl,
        }
      : typed.upstream;
  // A found name counts as read, just like a text that needed no lookup.
  const status = pending && owner.status !== "found" ? owner.status : "read";
  return {
    text,
    upstream,
    pending: found ? undefined : pending,
    status,
    recovery: owner.recovery,
    isUnreadable: text.trim() !== "" && status !== "loading" && !hasUpstreamValue(upstream),
    type: (next) => setTyped({ text: next, ...parseUpstreamReference(next) }),
    fill: (next) => setTyped(read(next)),
  };
}
