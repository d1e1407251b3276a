/*
 * Sends a prepared packfile to one server with a single update that points main at the first
 * commit, and turns the server's report into a plain return or a RefusedRequestError.
 */
import { branchRef } from "@/lib/ref-name";
import type { GitAuthorizationProvider } from "../access/git-authorization";
import { authorizationHeaders } from "../access/git-authorization";
import { RefusedRequestError } from "../wire/git-errors";
import { type ReceivePackReport, sendReceivePack } from "../wire/receive-pack";

interface FirstPush {
  readonly commitHash: string;
  readonly packfile: Uint8Array<ArrayBuffer>;
}

/** Fails with the server's own reason unless it took the first commit. */
export async function pushInitialCommit(
  cloneUrl: string,
  { commitHash, packfile }: FirstPush,
  signal: AbortSignal,
  provider?: GitAuthorizationProvider,
): Promise<void> {
  // The server may still have what a deleted repository of the same name held.
  const update = { newHash: commitHash, refName: branchRef("main") };
  const report = await sendReceivePack(
    cloneUrl,
    [update],
    packfile,
    signal,
    provider && ((url) => authorizationHeaders(provider, url, signal)),
  );
  const problem = problemOf(report);
  if (problem) throw new RefusedRequestError(problem);
}

function problemOf({
  unpackOk,
  unpackStatus,
  serverError,
  refResults,
}: ReceivePackReport): string | undefined {
  if (!unpackOk) {
    // The server's own error goes before the unpack status. With only the status "disk full", the
    // message ends up as "server rejected push: unpack failed: disk full".
    const reason = serverError ?? (unpackStatus ? `unpack failed: ${unpackStatus}` : "unpack failed");
    return `server rejected push: ${reason}`;
  }
  // When every ref was taken, the join gives an empty string; it becomes undefined, which the
  // caller reads as success.
  return refResults.flatMap((result) => (result.ok ? [] : result.reason)).join(", ") || undefined;
}
