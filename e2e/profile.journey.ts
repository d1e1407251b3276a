import type { Page } from "playwright-core";
import { DEFAULT_GIT_INDEX_RELAYS } from "../src/device/built-in-services";
import { person } from "../world/people";
import { homesOf } from "../world/sample/sample";
import type { World } from "../world/world";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Journeys } from "./journey";
import { signIn } from "./sign-in";

const [ada, cleo, grace] = [person("ada"), person("cleo"), person("grace")];

function announceThree(world: World): void {
  for (const [i, name] of ["first", "second", "third"].entries()) {
    const tags = [
      ["d", name],
      ["name", name],
      ["maintainers", ada.pubkey],
    ];
    const event = ada.sign({ kind: 30617, created_at: 1_700_000_000 + i, tags });
    for (const url of DEFAULT_GIT_INDEX_RELAYS) world.relay(url).stored.load([event]);
  }
}

const pins = (page: Page) => page.getByRole("region", { name: /^Pinned/ }).getByRole("listitem");

async function pinnedNames(page: Page): Promise<string[]> {
  const names = await pins(page)
    .getByRole("link", { name: /^(first|second|third|hedgerow|brambleport)$/ })
    .all();
  return Promise.all(names.map((name) => name.innerText()));
}

export const journeys: Journeys = {
  "pins keep their order, also what is pinned while another order is on its way": async ({
    world,
    visitor,
  }) => {
    announceThree(world);
    const outboxes = homesOf(world, ada.pubkey);
    for (const url of outboxes) world.relay(url).stored.load([ada.sign({ kind: 10617, tags: [] })]);
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    await page.goto(`/${ada.npub}?tab=repositories`);
    const pin = async (name: string) =>
      page
        .getByRole("listitem")
        .filter({ has: page.getByRole("link", { name, exact: true }) })
        .getByRole("button", { name: "Pin repository" })
        .click();
    await pin("first");
    await eventually(async () => assert.deepEqual(await pinnedNames(page), ["first"]));
    await page.getByRole("button", { name: "Pin repository" }).and(page.locator(":focus")).waitFor(); // for the next one
    await pin("second");
    await eventually(async () => assert.deepEqual(await pinnedNames(page), ["first", "second"]));

    await pin("third");
    await page.getByRole("button", { name: "Drag to reorder second" }).press("Space");
    await page.keyboard.press("ArrowUp");
    await page.keyboard.press("Space");
    const expected = ["second", "first", "third"];
    await eventually(async () => assert.deepEqual(await pinnedNames(page), expected));
    await eventually(() => {
      for (const url of outboxes) {
        const [list] = world.relay(url).stored.query([{ kinds: [10617], authors: [ada.pubkey] }]);
        assert.deepEqual(
          list?.tags.map((tag) => tag[1]?.split(":")[2]),
          expected,
        );
      }
    });
    // The list stood while it was published, so that the next arrow key moves the same one.
    const focused = await page.evaluate(() => document.activeElement?.getAttribute("aria-label"));
    assert.equal(focused, "Drag to reorder second");
    await page.reload();
    await eventually(async () => assert.deepEqual(await pinnedNames(page), expected));
    const elsewhere = await visitor();
    await elsewhere.goto(`/${ada.npub}?tab=repositories`);
    await eventually(async () => assert.deepEqual(await pinnedNames(elsewhere), expected));
  },

  "a pinned repository is dragged to another place, and a click still opens it": async ({ visitor }) => {
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    await page.goto(`/${ada.npub}?tab=repositories`);
    await pins(page).nth(1).waitFor();
    const privateOne = page.getByRole("listitem").filter({ hasText: "field-notes" });
    await privateOne.waitFor(); // the list of pins is public, and would give it away
    assert.equal(await privateOne.getByRole("button", { name: "Pin repository" }).count(), 0);
    const before = await pinnedNames(page);
    const handle = page.getByRole("button", { name: `Drag to reorder ${before[0]}` });
    await handle.dragTo(pins(page).nth(1), { steps: 5 });
    await eventually(async () => assert.deepEqual(await pinnedNames(page), before.toReversed()));
    await pins(page).getByRole("link", { name: "hedgerow", exact: true }).click();
    await page.getByRole("link", { name: "LICENSE" }).waitFor();
  },

  "a repository is pinned no longer once it has been deleted": async ({ visitor }) => {
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    await page.goto(`/${ada.npub}/hedgerow/settings`);
    await page.getByRole("button", { name: "Delete repository" }).click();
    await page.getByRole("button", { name: "Delete entire repository" }).click();
    await page.getByText("Repository deleted", { exact: true }).waitFor();
    await pins(page).first().waitFor();
    await eventually(async () => assert.deepEqual(await pinnedNames(page), ["brambleport"]));
  },

  "somebody is followed on their profile, which is reached from their name": async ({ world, visitor }) => {
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    await page.goto(`/${grace.npub}/tidewater`);
    const name = page.getByRole("complementary").getByRole("link", { name: "Grace Pentland" }).first();
    await name.hover();
    await page.getByRole("img", { name: "Confirmed by its domain" }).waitFor();
    await name.click();
    await page.getByRole("heading", { level: 1, name: "Grace Pentland" }).waitFor();
    await page.getByRole("button", { name: "Follow for Git" }).press("Enter");
    const unfollow = page.getByRole("button", { name: "Unfollow for Git" });
    await unfollow.and(page.locator(":focus:not([aria-disabled])")).waitFor(); // who works by keyboard goes on there
    await eventually(() => {
      const [list] = world
        .relay(homesOf(world, ada.pubkey)[0] ?? "")
        .stored.query([{ kinds: [10017], authors: [ada.pubkey] }]);
      assert(list?.tags.some((tag) => tag[1] === grace.pubkey));
    });
  },

  "of somebody who has told nothing the profile says so": async ({ visitor }) => {
    const page = await visitor();
    await page.goto(`/${cleo.npub}?tab=starred`);
    await page.getByRole("heading", { level: 1, name: cleo.npub.slice(0, 16) }).waitFor();
    await page.getByText("No starred repositories found.").waitFor();
    await page.getByRole("link", { name: "Activity" }).click();
    await page.getByText("No recent git activity found.").waitFor();
  },

  "what somebody commented on is named, also where only relays that the comment names have it": async ({
    world,
    visitor,
  }) => {
    const issue = grace.sign({ kind: 1621, tags: [["subject", "Where is the pier?"]] });
    world.relay("wss://pier.example").publish(issue);
    const tags = [
      ["E", issue.id, "wss://pier.example", grace.pubkey],
      ["K", "1621"],
    ];
    const comment = cleo.sign({ kind: 1111, content: "Behind the shed.", tags });
    for (const url of DEFAULT_GIT_INDEX_RELAYS) world.relay(url).stored.load([comment]);
    const page = await visitor();
    await page.goto(`/${cleo.npub}?tab=activity`);
    await page.getByRole("link", { name: "Where is the pier?" }).waitFor();
  },

  "while no relay answers, nothing is said to be missing from a profile": async ({ world, visitor }) => {
    for (const relay of world.relays) relay.down = true;
    const page = await visitor();
    for (const tab of ["overview", "activity", "repositories", "followed"]) {
      await page.goto(`/${grace.npub}?tab=${tab}`);
      await page.getByText("None of the relays that know this person answered").waitFor();
    }
    for (const relay of world.relays) relay.down = false;
    await eventually(async () => {
      const retry = page.getByRole("main").getByRole("button", { name: "Retry now" });
      if (await retry.isVisible()) await retry.click({ timeout: 1000 }); // it goes when an answer comes
      assert(await page.getByRole("main").getByRole("listitem").first().isVisible());
    });
  },

  "repositories that an earlier visit has seen stay on a profile while no relay answers": async ({
    world,
    visitor,
  }) => {
    const announced = cleo.sign({ kind: 30617, tags: [["d", "lantern"]] });
    for (const url of DEFAULT_GIT_INDEX_RELAYS) world.relay(url).stored.load([announced]);
    const page = await visitor();
    await page.goto(`/${cleo.npub}?tab=repositories`);
    const repository = page.getByRole("main").getByRole("link", { name: "lantern" });
    await repository.waitFor();
    await page.waitForTimeout(1000); // it is being written to the device
    for (const relay of world.relays) relay.down = true;
    await page.reload();
    await repository.waitFor();
  },

  "of hundreds of repositories those are drawn that people scroll to": async ({ world, visitor }) => {
    const announced = Array.from({ length: 150 }, (_, i) =>
      cleo.sign({ kind: 30617, created_at: 1_700_000_000 + i, tags: [["d", `numbered-${i}`]] }),
    );
    for (const url of DEFAULT_GIT_INDEX_RELAYS) world.relay(url).stored.load(announced);
    const page = await visitor();
    await page.goto(`/${cleo.npub}?tab=repositories`);
    const rows = page.getByRole("main").getByRole("listitem");
    await rows.filter({ hasText: "numbered-149" }).waitFor();
    assert(Number(await rows.count()) < 100);
    await eventually(async () => {
      await rows.last().scrollIntoViewIfNeeded();
      assert.match(await rows.last().innerText(), /^numbered-0/);
    });
    assert.equal(await rows.count(), 150);
  },

  "somebody's endless list of relays doesn't use up the connections of the browser": async ({
    world,
    visitor,
  }) => {
    const listed = Array.from({ length: 400 }, (_, i) => ["r", `wss://r${i}.endless.example`]);
    for (const relay of world.relays) relay.publish(grace.sign({ kind: 10002, tags: listed }));
    for (const path of [`/${grace.npub}`, `/coordinator/${grace.npub}`, `/provider/${grace.npub}`]) {
      const page = await visitor();
      const asked = new Set<string>();
      page.on("websocket", (socket) => {
        if (socket.url().includes("endless")) asked.add(socket.url());
      });
      await page.goto(path);
      await eventually(() => assert(asked.size > 0, path));
      await page.waitForTimeout(500); // the others are opened in the same moment
      assert(asked.size < 100, `${path} asks ${asked.size} relays`);
    }
  },
};
