import type { NostrEvent } from "nostr-tools/pure";
import type { Page } from "playwright-core";
import { DEFAULT_GIT_INDEX_RELAYS } from "../src/device/built-in-services";
import { ciCoordinator } from "../world/ci-coordinator";
import { git } from "../world/git";
import { type Person, person } from "../world/people";
import { homesOf } from "../world/sample/sample";
import type { World } from "../world/world";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Journeys, notice } from "./journey";
import { signIn } from "./sign-in";

const ben = person("ben");
const chioma = person("chioma");
const kettle = `/${chioma.npub}/kettle`;
const coordinate = `30617:${chioma.pubkey}:kettle`;
const serverNames = ["grasp.brambleport.example", "grasp-one.example"];

/** As the client sends what names nobody: to the repository's relays and to its author's own. */
function publish(world: World, ...events: NostrEvent[]): void {
  const places = [...serverNames, ...homesOf(world, chioma.pubkey)];
  for (const place of places) for (const event of events) world.relay(place).publish(event);
}

function publishRelease(world: World): void {
  const asset = [
    ["i", "kettle"],
    ["version", "1.0"],
    ["m", "text/plain"],
    ["x", "a".repeat(64)],
    ["filename", "kettle.txt"],
  ];
  const file = chioma.sign({ kind: 3063, tags: asset });
  const application = [
    ["d", "kettle"],
    ["name", "Kettle"],
    ["a", coordinate],
  ];
  const release = [
    ["d", "kettle@1.0"],
    ["i", "kettle"],
    ["a", `32267:${chioma.pubkey}:kettle`],
    ["version", "1.0"],
    ["c", "main"],
    ["e", file.id],
  ];
  publish(
    world,
    chioma.sign({ kind: 32267, tags: application }),
    file,
    chioma.sign({ kind: 30063, tags: release }),
  );
}

async function saveSettings(page: Page, lead: Person, change: () => Promise<void>): Promise<void> {
  await page.goto(`/${lead.npub}/kettle/settings`);
  await page.getByRole("heading", { name: "Repository settings" }).waitFor();
  await change();
  await page.getByRole("button", { name: "Save changes" }).click();
  await page.waitForURL(`**/${lead.npub}/kettle/about`);
}

/** As the settings advise: add the new server, save, push, and then take the old ones off the list. */
async function moveRepository(page: Page, world: World, lead = chioma): Promise<void> {
  const [old, , next] = world.graspServers;
  assert(old && next);
  const server = (name: string) => page.getByRole("checkbox", { name });
  await saveSettings(page, lead, () => server("grasp-two.example").check());
  const path = `${lead.npub}/kettle.git`;
  const [state] = old.relay.stored.query([{ kinds: [30618], authors: [lead.pubkey], "#d": ["kettle"] }]);
  assert(state);
  await git(await next.git.repository(path), [
    "fetch",
    "-q",
    await old.git.repository(path),
    "+refs/*:refs/*",
  ]);
  next.relay.publish(state);
  await saveSettings(page, lead, async () => {
    for (const name of serverNames) await server(name).uncheck();
  });
}

/** What somebody new sees of the repository. */
async function look(page: Page, stars: number): Promise<void> {
  await page.goto(kettle);
  const tabs = page.getByRole("navigation", { name: "Pages of the repository" });
  await tabs.getByRole("link", { name: "Releases" }).waitFor();
  await page.getByRole("button", { name: `Stargazers: ${stars}` }).waitFor();
  await page.goto(`${kettle}/releases`);
  await page.getByRole("heading", { name: "Kettle 1.0" }).waitFor();
  await page.getByRole("link", { name: "Applications 1" }).waitFor();
  await page.goto(`${kettle}/actions/coordinators/${ciCoordinator.npub}`);
  await page.getByRole("heading", { name: /^Maintainer requested/ }).waitFor();
}

const now = () => Math.floor(Date.now() / 1000);

interface Copy {
  roles: string[][];
  servers?: readonly string[];
  /** Seconds from now. */
  at?: number;
}

/** Somebody's own copy of the kettle, which its servers take as they take any. */
async function announce(world: World, who: Person, { roles, servers = serverNames, at = 0 }: Copy) {
  const [state] = world.relay("grasp-one.example").stored.query([{ kinds: [30618], "#d": ["kettle"] }]);
  assert(state);
  const tags = [
    ["d", "kettle"],
    ["name", "kettle"],
    ["clone", ...servers.map((name) => `https://${name}/${who.npub}/kettle.git`)],
    ["relays", ...servers.map((name) => `wss://${name}`)],
    ...roles,
    ["maintainers", ...roles.flatMap(([, pubkey = "", ...times]) => (times.length % 2 === 1 ? pubkey : []))],
  ];
  const created_at = now() + at;
  const copy = [who.sign({ kind: 30617, created_at, tags }), who.sign({ ...state, created_at })];
  for (const event of copy) for (const name of servers) await world.relay(name).take(event);
  for (const place of [...homesOf(world, who.pubkey), ...DEFAULT_GIT_INDEX_RELAYS])
    for (const event of copy) world.relay(place).publish(event);
}

export const journeys: Journeys = {
  "a repository that moved to other servers has its releases, its CI service and its stars": async ({
    world,
    visitor,
  }) => {
    publishRelease(world);
    const request = [
      ["a", coordinate],
      ["p", ciCoordinator.pubkey],
    ];
    publish(world, chioma.sign({ kind: 9843, tags: request }));
    const starsOn = (name: string) =>
      world.relay(name).stored.query([{ kinds: [7], "#a": [coordinate] }]).length;
    const stars = starsOn("grasp-one.example");
    assert(stars > 1);
    await look(await visitor(), stars);

    // What its maintainers signed is found where they publish, whatever the new server takes.
    world.relay("grasp-two.example").conduct.answerEvent = ({ kind }) =>
      [32267, 9843].includes(kind) ? { accepted: false, message: "blocked: not here" } : undefined;
    const page = await visitor({ extension: new ExtensionSigner(chioma) });
    await signIn(page);
    await moveRepository(page, world);
    await eventually(() => assert.equal(starsOn("grasp-two.example"), stars));
    await page.close();
    for (const name of serverNames) world.relay(name).down = true;
    await look(await visitor(), stars);
  },

  "an issue stays closed when its author has moved, and the repository too": async ({ world, visitor }) => {
    const issue = chioma.sign({
      kind: 1621,
      content: "It whistles out of tune",
      tags: [
        ["a", coordinate],
        ["subject", "It whistles out of tune"],
      ],
    });
    const closing = chioma.sign({ kind: 1632, tags: [["e", issue.id, "", "root"]] });
    publish(world, issue, closing);

    const page = await visitor({ extension: new ExtensionSigner(chioma) });
    await signIn(page);
    await page.goto("/settings");
    const former = homesOf(world, chioma.pubkey);
    world.relay("wss://new-home.example");
    for (const name of ["Outbox Relays", "Inbox Relays"]) {
      const list = page.getByRole("region", { name });
      await list.getByRole("textbox").fill("wss://new-home.example");
      await list.getByRole("button", { name: "Add" }).click();
      for (const url of former) {
        const remove = list.getByRole("button", { name: `Remove ${url}` });
        await remove.click();
        await remove.waitFor({ state: "detached" });
      }
    }
    await moveRepository(page, world);
    await eventually(() => assert(world.relay("grasp-two.example").stored.has(closing.id)));
    await page.close();
    for (const place of [...serverNames, ...former]) world.relay(place).down = true;

    const newcomer = await visitor();
    await newcomer.goto(`${kettle}/issues/${issue.id}`);
    await newcomer.getByRole("heading", { name: "It whistles out of tune" }).waitFor();
    await newcomer.getByText("Closed", { exact: true }).first().waitFor();
  },

  "what people gave to a repository stays when its founder has left, and the others move": async ({
    world,
    visitor,
  }) => {
    const issue = person("elif").sign({
      kind: 1621,
      tags: [
        ["a", coordinate],
        ["subject", "It whistles out of tune"],
      ],
    });
    const forCi = [
      ["a", coordinate],
      ["p", ciCoordinator.pubkey],
    ];
    const request = chioma.sign({ kind: 9843, created_at: now() - 60_000, tags: forCi });
    const run = [
      ["a", coordinate],
      ["w", ".ci/boil.yml"],
      ["started_at", `${now() - 50_000}`],
      ["conclusion", "success"],
      ["q", request.id, "", chioma.pubkey, "service-request"],
    ];
    const result = ciCoordinator.sign({ kind: 9842, created_at: now() - 50_000, tags: run });
    const runSince = [
      ["a", coordinate],
      ["w", ".ci/own.yml"],
      ["conclusion", "failure"],
    ];
    const resultSince = ciCoordinator.sign({ kind: 9842, created_at: now() - 10_000, tags: runSince });
    for (const name of serverNames)
      for (const event of [issue, request, result, resultSince]) world.relay(name).publish(event);
    const [begun, handedOver, left] = [-90_000, -40_000, -30_000].map((at) => `${now() + at}`);
    assert(begun && handedOver && left);
    const team = [
      ["M", chioma.pubkey, begun],
      ["m", ben.pubkey, begun],
    ];
    await announce(world, chioma, { roles: team, at: -80_000 });
    await announce(world, ben, { roles: team, at: -70_000 });
    const since = [
      ["M", chioma.pubkey, begun, handedOver],
      ["M", ben.pubkey, handedOver],
      ["m", chioma.pubkey, handedOver, left],
      ["m", ben.pubkey, begun, handedOver],
    ];
    await announce(world, chioma, { roles: since, at: -29_000 });
    await announce(world, ben, { roles: since, at: -28_000 });

    const expectAll = async () => {
      const stranger = await visitor();
      await stranger.goto(`/${ben.npub}/kettle/issues`);
      await stranger.getByRole("link", { name: "It whistles out of tune" }).waitFor();
      await stranger.getByRole("button", { name: /^Stargazers: [1-9]/ }).waitFor();
      await stranger.getByRole("link", { name: "Actions" }).click();
      await stranger.getByRole("region", { name: "Actions" }).getByText("boil.yml").waitFor();
      await stranger.getByText("1 with earlier maintainer direction").waitFor();
      assert.equal(
        await stranger.getByText("own.yml").count(),
        0,
        "what a founder who has left runs is theirs",
      );
    };
    await expectAll();
    const next = world.relay("grasp-two.example");
    next.conduct.answerEvent = ({ kind }) =>
      kind === 1621
        ? { accepted: false, message: "blocked: it names no repository that is here" }
        : undefined;
    const page = await visitor({ extension: new ExtensionSigner(ben) });
    await signIn(page);
    await moveRepository(page, world, ben);
    const inboxes = homesOf(world, ben.pubkey).map((name) => world.relay(name));
    await eventually(() => assert(inboxes.some(({ stored }) => stored.has(issue.id)))); // which come last
    await page.close();
    for (const name of serverNames) world.relay(name).down = true;
    await expectAll();
  },

  "a colleague's own server gets what the repository has when they accept": async ({ world, visitor }) => {
    const [begun, invited] = [`${now() - 90_000}`, `${now() - 50_000}`];
    const own = [["M", ben.pubkey, begun]];
    await announce(world, ben, { roles: own, servers: ["grasp-two.example"], at: -80_000 });
    const team = [
      ["M", chioma.pubkey, begun],
      ["m", ben.pubkey, invited],
    ];
    await announce(world, chioma, { roles: team, at: -50_000 });
    const page = await visitor({ extension: new ExtensionSigner(ben) });
    await signIn(page);
    await page.goto(kettle);
    await page.getByRole("button", { name: "Accept invitation" }).click();
    await page.getByRole("button", { name: "Give it away" }).click();
    await notice(page, "Acceptance published").waitFor();
    const stars = world.relay("grasp-one.example").stored.query([{ kinds: [7], "#a": [coordinate] }]).length;
    assert(stars > 1);
    await eventually(() => {
      const brought = world.relay("grasp-two.example").stored.query([{ kinds: [7], "#a": [coordinate] }]);
      assert.equal(brought.length, stars);
    });
    await page.close();
    for (const name of serverNames) world.relay(name).down = true;
    const stranger = await visitor();
    await stranger.goto(`/${ben.npub}/kettle`);
    await stranger.getByRole("button", { name: `Stargazers: ${stars}` }).waitFor();
  },
};
