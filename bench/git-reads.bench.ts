/*
 * Times two reads of a repository over HTTP, its tree at the head and a long stretch of its
 * history, each against a filtered git clone. One host behind a local port serves both sides, so
 * they ask for the same data over the same route. The reads start with an empty cache in each run,
 * as a clone starts from nothing. The port and the temporary folder last for all runs and are
 * given up at the end, even when a run throws.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { GitObjectCache } from "@/git/cache/object-cache";
import { readCommitHistory } from "@/git/wire/commit-reads";
import { CorsProxyResolver } from "@/git/wire/cors-proxy";
import { type GitServer, ServerAccess } from "@/git/wire/server-access";
import { readTree } from "@/git/wire/tree-reads";
import { openDoor } from "../world/doors";
import { git } from "../world/git";
import { GitHost } from "../world/git-host";
import { buildArchipelago } from "../world/sample/archipelago";
import { type Figure, timesOf } from "./figure";

const COMMITS = 5000;

export async function measure(): Promise<Figure[]> {
  const folder = await mkdtemp(join(tmpdir(), "read-bench-"));
  const host = new GitHost(join(folder, "served"));
  await host.offer("archipelago.git", await buildArchipelago([{ name: "Ada", email: "ada@example.org" }]));
  const door = await openDoor("plain", () => host);
  const url = `http://localhost:${door.port}/archipelago.git`;

  let scopes = 0;
  /** A visitor whose caches are empty. */
  async function visit<Result>(read: (server: GitServer, head: string) => Promise<Result>) {
    // The counter gives each visit a cache name of its own (bench0, bench1 and so on), so that
    // objects read in one run can't shorten the next.
    const cache = new GitObjectCache(`bench${scopes++}`);
    const access = new ServerAccess(cache, new CorsProxyResolver(null));
    try {
      const { refs, symrefs } = await access.fetchInfoRefs(url);
      // Without the await, finally would dispose of the access while the read is still running.
      return await read(await access.reach(url), refs.get(symrefs.get("HEAD") ?? "HEAD")?.commitId ?? "");
    } finally {
      access.dispose();
    }
  }
  const clone = async (...options: string[]) => {
    await git(folder, ["clone", "-q", ...options, url, "copy"]);
    // git refuses to clone into a folder that has files in it, so the copy must go before the next
    // run.
    await rm(join(folder, "copy"), { recursive: true });
  };

  try {
    const times = await timesOf(
      {
        rows: () =>
          visit(async (server, head) => {
            const { directories } = await readTree(server, head, 0);
            if (directories.length === 0) throw new Error("no rows");
          }),
        // Without --no-checkout, git would go on to fetch the very blobs that the filter left out.
        cloneTrees: () => clone("--depth=1", "--filter=blob:none", "--no-checkout"),
        history: () =>
          visit(async (server, head) => {
            const { lifecycleSignal } = server.access;
            const commits = await readCommitHistory(server, head, COMMITS, lifecycleSignal);
            if (commits?.length !== COMMITS) throw new Error(`${commits?.length} commits`);
          }),
        cloneCommits: () => clone("--bare", "--filter=tree:0"),
      },
      { turns: 5, runs: 1 },
    );
    return [
      {
        name: "the first rows of a repository with 20,000 files",
        ms: times.rows,
        peer: { name: "git clone --depth 1 --filter=blob:none --no-checkout", ms: times.cloneTrees },
        atMost: 2,
      },
      {
        name: "5,000 commits of history",
        ms: times.history,
        peer: { name: "git clone --bare --filter=tree:0", ms: times.cloneCommits },
        atMost: 3,
      },
    ];
  } finally {
    await door.close();
    await rm(folder, { recursive: true });
  }
}
