/*
 * Reads the blob of a symbolic link and shows its content as the place where the link leads. The
 * blob's hash drives the read, then the link's own path and the content together give the target.
 * With a target the text becomes a router link, without one it stays plain.
 */
import { Link } from "react-router";
import { decodeFileName } from "@/git/objects/file-name-bytes";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { linkTarget } from "@/git/pool/linked-file";
import { useGitRead } from "@/git/pool/use-git-read";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { nameText } from "@/ui/name";
import type { LinkEntry } from "./tree-listing";

/** Tells where a symbolic link leads, and goes there if that is in the repository. */
export function LinkNotice({
  pool,
  entry: { name, path, hash },
  urlOf,
}: {
  pool: GitServerPool | undefined;
  entry: LinkEntry;
  /** Of a path at the shown branch, tag or commit. */
  urlOf: (path: string) => string;
}) {
  const { state, recovery } = useGitRead(pool, hash, {
    peek: (pool) => pool.cache.blobs.peek(hash),
    read: (pool, signal) => pool.getBlob(hash, signal),
    context: "connection",
  });
  if (state.status === "failed") {
    return (
      <>
        <p role="alert">Could not load {name}.</p>
        <RetryControls recovery={recovery} />
      </>
    );
  }
  // Undefined while reading, which also leaves the target undefined: the sentence then stands with
  // "…" and no link.
  const content = state.status === "read" ? state.value : undefined;
  const target = content && linkTarget(path, content);
  // Readers see what the link itself holds, while the address is built from the target found for
  // it.
  const text = (
    <code className="font-mono text-sm wrap-anywhere">{content ? decodeFileName(content) : "…"}</code>
  );
  return (
    <p className="text-muted">
      <span className="font-medium text-ink">{nameText(name)}</span> is a symbolic link to{" "}
      {target === undefined ? (
        text
      ) : (
        <Link to={urlOf(target)} className="text-accent hover:underline">
          {text}
        </Link>
      )}
      .
    </p>
  );
}
