import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { openDoor } from "./doors";
import { git } from "./git";
import { GitHost } from "./git-host";
import { HistoryWriter, type SpecialFile } from "./sample/build-repository";

/** What a commit changes, by path; undefined takes a file away. */
export type ChangedFiles = Record<string, string | Buffer | SpecialFile | undefined>;

export interface BranchServer {
  folder: string;
  /** The folder of the repository. */
  repository: string;
  cloneUrl: string;
  idOf: (revision: string) => Promise<string>;
  close: () => Promise<void>;
}

/**
 * Serves a repository whose branches have one commit each: "fix<main" begins where "main", named before it, ends, and
 * "both<main<fix" merges "fix" into it, keeping the files of "main". The message is the same for all.
 */
export async function serveBranches(
  branches: Record<string, ChangedFiles>,
  message = "Change something",
): Promise<BranchServer> {
  const folder = await mkdtemp(join(tmpdir(), "branches-"));
  const host = new GitHost(folder);
  const repository = await host.repository("garden.git");
  const history = new HistoryWriter();
  const marks = new Map<string, number>();
  for (const [key, files] of Object.entries(branches)) {
    const [name = "", ...parents] = key.split("<");
    const mark = history.commit({
      ref: `refs/heads/${name}`,
      parents: parents.map((parent) => marks.get(parent) ?? 0),
      author: { name: "Ada Ü. Hedge", email: "ada@example.org" },
      time: 1_700_000_000 + marks.size,
      message,
      tree: "changes",
      files: Object.entries(files),
    });
    marks.set(name, mark);
  }
  const input = Buffer.concat(history.parts.map((part) => Buffer.from(part)));
  await git(repository, ["fast-import", "--quiet", "--date-format=raw"], { input });
  const door = await openDoor("plain", () => host);
  return {
    folder,
    repository,
    cloneUrl: `http://localhost:${door.port}/garden.git`,
    idOf: (revision) => git(repository, ["rev-parse", revision]),
    close: async () => {
      await door.close();
      await rm(folder, { recursive: true });
    },
  };
}
