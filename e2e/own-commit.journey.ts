import { rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { bytesToHex } from "@noble/hashes/utils.js";
import { build } from "vite";
import { graspCloneUrl, graspServiceWsUrl } from "../src/lib/grasp-service-address";
import { openDoor } from "../world/doors";
import { git } from "../world/git";
import { person } from "../world/people";
import assert from "./assert";
import type { Journeys } from "./journey";
import type { CommitOrder, CommitReport } from "./own-commit/committer";

declare global {
  var commitFiles: (order: CommitOrder) => Promise<CommitReport>;
}

const hiro = person("hiro");
const path = `${hiro.npub}/thicket.git`;

/** No page can commit without a pull request: the client's modules are built into a script of their own. */
async function buildCommitter(): Promise<string> {
  const entry = fileURLToPath(new URL("own-commit/committer.ts", import.meta.url));
  const built = await build({
    logLevel: "error",
    build: {
      write: false,
      sourcemap: false,
      lib: { entry, formats: ["iife"], name: "committer" },
      rolldownOptions: { output: { codeSplitting: false } },
    },
  });
  const [output] = Array.isArray(built) ? built : [];
  assert(output);
  return output.output[0].code;
}

export const journeys: Journeys = {
  "a commit made in the browser reaches every server whole, also one that has lost everything": async ({
    world,
    visitor,
  }) => {
    const servers = world.graspServers.slice(0, 2);
    const [first, second] = servers;
    assert(first && second);
    const [stateEvent] = first.relay.stored.query([{ kinds: [30618], "#d": ["thicket"] }]);
    assert(stateEvent);
    const lost = await second.git.repository(path);
    await rm(lost, { recursive: true });
    const folder = dirname(lost); // goes with this world
    await git(folder, ["init", "-q", "--bare", "--initial-branch=main", lost]);

    const page = await visitor();
    await page.goto("/robots.txt");
    await page.addScriptTag({ content: await buildCommitter() });
    const addresses = world.services.DEFAULT_GRASP_SERVERS.slice(0, 2);
    const { commitId, outcomes } = await page.evaluate((order) => commitFiles(order), {
      cloneUrls: addresses.map((address) => graspCloneUrl(address, hiro.npub, "thicket")),
      relayUrls: addresses.map(graspServiceWsUrl),
      stateEvent,
      secretKey: bytesToHex(hiro.secretKey),
      fileNames: ["\u{1f33f}.txt", "\uff21.txt", "docs.txt", "docs-"],
    });
    assert.deepEqual(
      outcomes.map(({ message }) => message),
      ["accepted", "accepted"],
    );

    for (const server of servers) {
      const door = await openDoor("plain", () => server);
      const clone = join(folder, server.relay.name);
      await git(folder, ["clone", "-q", "--mirror", `http://localhost:${door.port}/${path}`, clone]);
      await door.close();
      await git(clone, ["fsck", "--strict", "--no-dangling"]);
      assert.equal(await git(clone, ["rev-parse", "main"]), commitId);
      const changes = await git(clone, ["diff", "--name-status", "--no-renames", "main~1", "main"]);
      assert.deepEqual(
        changes.split("\n").map((line) => line[0]),
        ["A", "A", "A", "A"],
      );
      const refs = await git(clone, ["for-each-ref", "--format=%(refname)"]);
      assert.deepEqual(
        refs.split("\n"),
        stateEvent.tags.flatMap(([name = ""]) => (/^refs\/.*[^}]$/.test(name) ? name : [])).sort(),
      );
    }
  },
};
