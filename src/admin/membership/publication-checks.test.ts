import "fake-indexeddb/auto";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { npubEncode } from "nostr-tools/nip19";
import { expect, test, vi } from "vitest";
import { A, announcement, B, repositoryOf } from "@/events/authority/test-announcements";
import { RepositoryState } from "@/events/repository/state-event";
import { sampleEvent } from "@/events/sample-event";
import { GitServerPool } from "@/git/pool/git-server-pool";
import { openSampleServers } from "@/git/pool/sample-servers";
import type { OpenServers } from "@/git/push/read-refs-to-keep";
import { openDoor } from "../../../world/doors";
import { git } from "../../../world/git";
import { GitHost } from "../../../world/git-host";
import { probeStateCommitsAvailable, refuseToDropOwnBranches } from "./publication-checks";

const [MAIN, MINE] = ["1".repeat(40), "2".repeat(40)];
vi.mock("@/git/push/push-ref-update", () => import("@/git/pool/sample-servers"));

test.each([
  ["accepts an invitation", B, /^Your git server has .* would drop them: mine\./],
  ["is back as soon as the lead invites them", A, /^The git server of b+ has .* would drop them: mine\./],
])("nobody %s while their git server has a branch that is nowhere else", async (_, actor, reason) => {
  const ofOwn = `https://b.example/${npubEncode(B)}/docs.git`;
  const ofLead = "clone https://a.example/docs.git";
  const state = sampleEvent({
    kind: 30618,
    tags: [
      ["d", "docs"],
      ["refs/heads/main", MAIN],
    ],
  });
  const own = announcement(B, `M A | m B | clone ${ofOwn}`);
  const join = (proposed: string[]) => {
    const openServers = openSampleServers({
      refsAt: () => ({ "refs/heads/main": MAIN, "refs/heads/mine": MINE }),
      hasCommit: (url, id) => url === ofOwn || proposed.includes(id),
    });
    const change = {
      actor,
      view: repositoryOf(A, announcement(A, `M A | ${ofLead}`), own),
      after: repositoryOf(A, announcement(A, `M A | m B | ${ofLead}`), own),
      announcements: [own],
      states: [],
      standing: new RepositoryState(state),
    };
    return refuseToDropOwnBranches(change, openServers);
  };
  await expect(join([MAIN])).rejects.toThrow(reason);
  await join([MAIN, MINE]);
});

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
