import { dirname } from "node:path";
import type { Page } from "playwright-core";
import { DEFAULT_GIT_INDEX_RELAYS } from "../src/device/built-in-services";
import { openDoor } from "../world/doors";
import { git } from "../world/git";
import type { GraspServer } from "../world/grasp-server";
import { person } from "../world/people";
import { homesOf } from "../world/sample/sample";
import type { World } from "../world/world";
import assert from "./assert";
import { eventually, type Journeys } from "./journey";

const thicket = `${person("hiro").npub}/thicket`;
const kettle = `${person("chioma").npub}/kettle`;

const fileRow = (page: Page, name: string) =>
  page.getByRole("list", { name: "Files" }).getByRole("link", { name, exact: true });
const headCommit = (page: Page, id: string) => page.getByRole("link", { name: `Commit ${id.slice(0, 8)}` });

async function open(page: Page, path: string, firstSight: string): Promise<void> {
  await page.goto(path);
  await page.getByText(firstSight).first().waitFor();
}

function twoServers({ graspServers: [first, second] }: World) {
  assert(first && second);
  return { first, second };
}

/** Adds a commit with one new file to main as real git does, without a word to any relay. */
async function commitBehindRelays(
  folder: string,
  parent: string | undefined,
  file: string,
  time: number,
): Promise<string> {
  const commit = [
    "commit refs/heads/main",
    `committer Chioma <chioma@example.org> ${time} +0000`,
    `data ${file.length}`,
    file,
    ...(parent ? [`from ${parent}`] : []),
    `M 100644 inline ${file}`,
    "data 3",
    "new",
    "",
  ];
  await git(folder, ["fast-import", "--quiet", "--force"], { input: commit.join("\n") });
  return git(folder, ["rev-parse", "main"]);
}

/** What its maintainer signs when main moves. */
const stateOf = (
  repository: string,
  main: string,
  { author = person("chioma"), created_at = unixNow() } = {},
) =>
  author.sign({
    kind: 30618,
    created_at,
    tags: [
      ["d", repository],
      ["refs/heads/main", main],
      ["HEAD", "ref: refs/heads/main"],
    ],
  });

const unixNow = () => Math.floor(Date.now() / 1000);

async function push(server: GraspServer, work: string, path: string): Promise<void> {
  const door = await openDoor("plain", () => server);
  await git(work, ["push", "-q", `http://localhost:${door.port}/${path}.git`, "main"]);
  await door.close();
}

export const journeys: Journeys = {
  "reading goes on when the faster server stops, and a reload shows the code before any server has answered":
    async ({ world, visitor }) => {
      const { first, second } = twoServers(world);
      second.git.conduct.delay = 300;
      const page = await visitor();
      await open(page, `/${thicket}`, "A repository of everything that trips up programs");
      await fileRow(page, "docs").click();
      await fileRow(page, "C#").click();
      await fileRow(page, "notes.md").click();
      await page.getByText("A number sign in a folder's name").waitFor();
      await open(page, `/${thicket}/tree/v1.0`, "Graft on a tree with other roots");

      first.down = true;
      await page.getByRole("navigation", { name: "History" }).getByRole("link", { name: "Commits" }).click();
      await page.getByRole("link", { name: "Bind what issue #42 shook loose" }).waitFor();
      await page.goBack();
      const asked = second.git.requests.length;
      await fileRow(page, "proposals").click();
      await fileRow(page, "issues.md").click();
      await page.getByText("A folder named like a page.").waitFor();
      assert(second.git.requests.length > asked);

      const head = await git(await second.git.repository(`${thicket}.git`), ["rev-parse", "main"]);
      second.git.conduct.delay = 3_600_000;
      const requestCount = second.git.requests.length;
      await page.goto(`/${thicket}`);
      await headCommit(page, head).waitFor();
      await fileRow(page, "constructor").waitFor();
      await page.getByText("A repository of everything that trips up programs").waitFor();
      const sinceReload = second.git.requests.slice(requestCount);
      assert.deepEqual(
        sinceReload.filter(({ url }) => !url.includes("/info/refs")),
        [],
      );
    },

  "a server that no longer says anything, or nothing of use, holds nobody up for long": async ({
    world,
    visitor,
  }) => {
    const { first, second } = twoServers(world);
    second.git.conduct.delay = 200;
    const page = await visitor();
    await open(page, `/${thicket}`, "A repository of everything that trips up programs");
    first.git.conduct.onlyTalks = true;
    await fileRow(page, "constructor").click();
    await page.getByText("Every JavaScript object already has one.").waitFor();
    const asked = first.git.requests.length;
    await fileRow(page, "ruler.txt").click();
    await page.getByText("----+----|").first().waitFor();
    assert.equal(first.git.requests.length, asked);
    first.git.conduct.delay = 3_600_000;

    const folder = await second.git.repository(`${kettle}.git`);
    await commitBehindRelays(folder, "refs/heads/main^0", "child.txt", unixNow() - 60);
    await page.goto(`/${kettle}`);
    await page.getByText("has commits not yet announced on Nostr").waitFor({ timeout: 19_000 }); // after 20 s it would be given up anyway
  },

  "servers that no web page may read are read through the proxy, which learns no secret": async ({
    world,
    visitor,
  }) => {
    for (const server of world.graspServers) server.git.conduct.allowsOtherOrigins = false;
    const page = await visitor();
    await open(page, `/${kettle}`, "A timer for the terminal. It counts down");
    await fileRow(page, "Cargo.toml").click();
    await page.getByText('edition = "2021"').waitFor();
    await page.getByRole("button", { name: "Git server status" }).click();
    const marks = page.getByRole("dialog").getByText("proxy", { exact: true });
    await eventually(async () => assert.equal(await marks.count(), 2));
    assert(world.corsProxy.requests.some(({ url }) => url.endsWith("/git-upload-pack")));
    assert(world.corsProxy.requests.every(({ authorization }) => authorization === undefined));
  },

  "main moves to what follows the signed commit, whatever impostors and other servers say": async ({
    world,
    visitor,
  }) => {
    const { first, second } = twoServers(world);
    const own = await first.git.repository(`${kettle}.git`);
    const other = await second.git.repository(`${kettle}.git`);
    const signed = await git(own, ["rev-parse", "main"]);
    const now = unixNow();
    const child = await commitBehindRelays(own, signed, "child.txt", now - 60);
    const stranger = await commitBehindRelays(other, `${signed}~1`, "stranger.txt", now);
    const later = { created_at: now + 60 };
    const impostors = [
      stateOf("kettle", stranger, { ...later, author: person("elif") }),
      { ...stateOf("kettle", child, later), tags: stateOf("kettle", stranger).tags },
    ];
    first.relay.conduct.alterAnswer = (events, filters) =>
      filters.some(({ kinds }) => kinds?.includes(30618)) ? [...events, ...impostors] : events;

    const page = await visitor();
    await open(page, `/${kettle}`, "has commits not yet announced on Nostr");
    await headCommit(page, child).waitFor();
    await fileRow(page, "child.txt").waitFor();
    await eventually(() => assert(second.git.requests.some(({ method }) => method === "POST")));
    const isTold = (id: string) => first.relay.frames.some(({ text }) => text.includes(id));
    assert(impostors.every(({ id }) => isTold(id)));

    assert.deepEqual(await first.relay.take(stateOf("kettle", child)), { accepted: true, message: "" });
    await page.getByText("has commits not yet announced on Nostr").waitFor({ state: "detached" });
    await headCommit(page, child).waitFor();
    assert.equal(await page.getByText(stranger.slice(0, 8)).count(), 0);
  },

  "what a maintainer pushes shows on the open page": async ({ world, visitor }) => {
    const { first, second } = twoServers(world);
    const page = await visitor();
    await open(page, `/${kettle}`, "A timer for the terminal. It counts down");

    const work = `${await first.git.repository(`${kettle}.git`)}-work`; // goes with this world
    await git(dirname(work), ["clone", "-q", "--bare", `${kettle.split("/")[1]}.git`, work]);
    const pushed = await commitBehindRelays(work, "main", "pushed.txt", unixNow());
    const state = stateOf("kettle", pushed);
    const asked = first.git.requests.length;
    for (const url of homesOf(world, state.pubkey)) world.relay(url).publish(state);
    for (const server of [first, second]) {
      assert.match(JSON.stringify(await server.relay.take(state)), /purgatory/);
    }
    await eventually(() => assert(first.git.requests.length > asked)); // the page looks for it too early
    for (const server of [first, second]) await push(server, work, kettle);
    await headCommit(page, pushed).waitFor();
    await fileRow(page, "pushed.txt").waitFor();
  },

  "a new repository says that it has no code yet, and shows the first push": async ({ world, visitor }) => {
    const { first } = twoServers(world);
    const path = `${person("ada").npub}/lighthouse`;
    const origin = `https://${first.relay.name}`;
    const announcement = person("ada").sign({
      kind: 30617,
      tags: [
        ["d", "lighthouse"],
        ["clone", `${origin}/${path}.git`],
        ["relays", origin.replace("https", "wss")],
      ],
    });
    for (const url of DEFAULT_GIT_INDEX_RELAYS) world.relay(url).publish(announcement);
    assert.deepEqual(await first.relay.take(announcement), { accepted: true, message: "" });
    const page = await visitor();
    await open(page, `/${path}`, "This repository has no code yet");
    await page.getByText("no branches have been pushed yet").waitFor();

    const work = `${await first.git.repository(`${path}.git`)}-work`;
    await git(dirname(work), ["init", "-q", "--bare", "--initial-branch=main", work]);
    const main = await commitBehindRelays(work, undefined, "lamp.txt", unixNow());
    await first.relay.take(stateOf("lighthouse", main, { author: person("ada") }));
    await push(first, work, path);
    await fileRow(page, "lamp.txt").waitFor();
  },
};
