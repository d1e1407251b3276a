import type { GitServerPool } from "@/git/pool/git-server-pool";
import { fileKindFromPath } from "@/lib/file-kind";
import { downloadBytes } from "@/ui/download-file";

/**
 * Files that no page can show are saved right away; true when that was done. Whoever gets false opens the file's
 * page, which then finds its content in memory.
 */
export async function downloadBlobIfBinary(
  pool: GitServerPool,
  filename: string,
  blobId: string,
): Promise<boolean> {
  // The name alone tells that there is a page for it.
  if (fileKindFromPath(filename)) return false;
  const bytes = await pool.getBlob(blobId);
  if (!bytes) return false;
  const kind = fileKindFromPath(filename, bytes);
  if (kind?.kind !== "binary") return false;
  downloadBytes(filename, new Uint8Array(bytes), kind);
  return true;
}
