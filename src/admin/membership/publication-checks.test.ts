import "fake-indexeddb/auto";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { RepositoryState } from "@/events/repository/state-event";
import { sampleEvent } from "@/events/sample-event";
import { GitServerPool } from "@/git/pool/git-server-pool";
import type { OpenServers } from "@/git/push/read-refs-to-keep";
import { openDoor } from "../../../world/doors";
import { git } from "../../../world/git";
import { GitHost } from "../../../world/git-host";
import { probeStateCommitsAvailable } from "./publication-checks";

test("a release that somebody has looked at is refused like any other where no git server that stays has it", async () => {
  const folder = await mkdtemp(join(tmpdir(), "checks-"));
  const host = new GitHost(folder);
  const door = await openDoor("plain", () => host);
  const commit = (author: string) =>
    `commit refs/heads/main\ncommitter ${author} <a@b> 1700000000 +0000\ndata 1\nx\n`;
  const [going, staying] = [await host.repository("going.git"), await host.repository("staying.git")];
  await git(going, ["fast-import", "--quiet"], { input: commit("Ben") });
  await git(staying, ["fast-import", "--quiet"], { input: commit("Ada") });
  const release = await git(going, ["rev-parse", "main"]);
  const urlOf = (name: string) => `http://localhost:${door.port}/${name}.git`;
  const openServers: OpenServers = async (cloneUrls) => new GitServerPool({ cloneUrls });
  const page = new GitServerPool({ cloneUrls: [urlOf("going")] });
  expect(await page.getSingleCommit(release)).toBeDefined();
  page.dispose();

  const tags = [
    ["d", "docs"],
    ["refs/tags/v9", release],
  ];
  const state = new RepositoryState(sampleEvent({ kind: 30618, tags }));
  await probeStateCommitsAvailable(state, [urlOf("going")], openServers);
  await expect(probeStateCommitsAvailable(state, [urlOf("staying")], openServers)).rejects.toThrow(
    `commit ${release} of v9 is unavailable`,
  );
  await door.close();
  await rm(folder, { recursive: true });
});
