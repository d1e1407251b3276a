import type { CiRepositoryStatus } from "@/events/ci/coordinator-records";
import { WORKFLOW_SECRETS_DECRYPTION_BUNKER } from "@/events/ci/secret-rules";
import { type Dated, isNewerEvent } from "@/lib/newest-first";
import type { CiSecretUpdateReceipt } from "./send-secret-update";

/** What a delivered update does to one name, until the coordinator reports it. */
export interface PendingSecretChange {
  eventId: string;
  author: string;
  createdAt: number;
  /** The newest status that the coordinator had published when the update was sent. */
  baseline: Dated | undefined;
  name: string;
  operation: "set" | "remove";
}

/** Changes sent earlier to the same names no longer matter. */
export function withDeliveredUpdate(
  pending: readonly PendingSecretChange[],
  { eventId, author, createdAt, setNames, removeNames }: CiSecretUpdateReceipt,
  baseline: Dated | undefined,
): PendingSecretChange[] {
  const delivered = { eventId, author, createdAt, baseline };
  const names = new Set([...setNames, ...removeNames]);
  return [
    ...pending.filter(({ name }) => !names.has(name)),
    ...setNames.map((name) => ({ ...delivered, name, operation: "set" as const })),
    ...removeNames.map((name) => ({ ...delivered, name, operation: "remove" as const })),
  ];
}

/**
 * By a status that came after the one known before. Its time says nothing about the change: the coordinator's clock may
 * be behind, and of two updates within a second the later one is dated ahead.
 */
export function isSecretChangeConfirmed(change: PendingSecretChange, status: CiRepositoryStatus): boolean {
  if (change.baseline && !isNewerEvent(status.event, change.baseline)) return false;
  const held = status.secrets.find(({ name }) => name === change.name);
  if (change.operation === "remove") return held === undefined;
  return (
    held?.sourcePubkey === change.author && held.createdAt !== undefined && held.createdAt >= change.createdAt
  );
}

/** For example "Set DEPLOY_TOKEN". */
export function pendingChangeText({ name, operation }: PendingSecretChange): string {
  const subject = name === WORKFLOW_SECRETS_DECRYPTION_BUNKER ? "decryption bunker" : name;
  return `${operation === "set" ? "Set" : "Remove"} ${subject}`;
}
