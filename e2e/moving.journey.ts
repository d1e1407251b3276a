import type { NostrEvent } from "nostr-tools/pure";
import type { Page } from "playwright-core";
import { ciCoordinator } from "../world/ci-coordinator";
import { git } from "../world/git";
import { person } from "../world/people";
import { homesOf } from "../world/sample/sample";
import type { World } from "../world/world";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Journeys } from "./journey";
import { signIn } from "./sign-in";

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

async function saveSettings(page: Page, change: () => Promise<void>): Promise<void> {
  await page.goto(`${kettle}/settings`);
  await page.getByRole("heading", { name: "Repository settings" }).waitFor();
  await change();
  await page.getByRole("button", { name: "Save changes" }).click();
  await page.waitForURL(`**${kettle}/about`);
}

/** As the settings advise: add the new server, save, push, and then take the old ones off the list. */
async function moveRepository(page: Page, world: World): Promise<void> {
  const [old, , next] = world.graspServers;
  assert(old && next);
  const server = (name: string) => page.getByRole("checkbox", { name });
  await saveSettings(page, () => server("grasp-two.example").check());
  const path = `${chioma.npub}/kettle.git`;
  const [state] = old.relay.stored.query([{ kinds: [30618], authors: [chioma.pubkey], "#d": ["kettle"] }]);
  assert(state);
  await git(await next.git.repository(path), [
    "fetch",
    "-q",
    await old.git.repository(path),
    "+refs/*:refs/*",
  ]);
  next.relay.publish(state);
  await saveSettings(page, async () => {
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
};
