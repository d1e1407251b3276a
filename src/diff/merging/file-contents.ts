import type { StoredFile } from "@/diff/file-diff";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { throwIfAborted } from "@/lib/abort-signals";

export class UnreadFilesError extends Error {
  constructor(readonly files: readonly StoredFile[]) {
    super("Could not fetch file content for three-way merge");
  }
}

/** The contents of the files that a merge looks at, those included that it made itself and no server has. */
export class FileContents {
  readonly known: Map<string, Uint8Array>;

  constructor(
    private readonly pool: Pick<GitServerPool, "getBlobs">,
    private readonly signal: AbortSignal,
    private readonly fallbackUrls?: readonly string[],
    made: ReadonlyMap<string, Uint8Array> = new Map(),
  ) {
    this.known = new Map(made);
  }

  /** At least these, by id. Fails when one can't be read: it must not pass for an empty file. */
  async read(files: readonly StoredFile[]): Promise<ReadonlyMap<string, Uint8Array>> {
    const missing = files.map(({ hash }) => hash).filter((id) => !this.known.has(id));
    for (const [id, data] of await this.pool.getBlobs(missing, this.signal, this.fallbackUrls))
      this.known.set(id, data);
    throwIfAborted(this.signal);
    const unread = files.filter(({ hash }) => !this.known.has(hash));
    if (unread.length > 0) throw new UnreadFilesError(unread);
    return this.known;
  }
}
