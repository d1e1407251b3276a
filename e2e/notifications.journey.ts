import type { NostrEvent } from "nostr-tools/pure";
import type { Locator, Page } from "playwright-core";
import { DEFAULT_EXTRA_RELAYS } from "../src/device/built-in-services";
import { type Person, person } from "../world/people";
import type { World } from "../world/world";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Fixture, type Journeys } from "./journey";
import { signIn } from "./sign-in";

/** Has written one issue, and nobody has answered yet. */
const noor = person("noor");
const [ben, chioma] = [person("ben"), person("chioma")];
const garden = `30617:${person("ada").pubkey}:hedgerow`;

function publish(world: World, event: NostrEvent): NostrEvent {
  for (const relay of world.relays) relay.publish(event);
  return event;
}

function openIssue(world: World, author: Person, title: string): NostrEvent {
  const tags = [
    ["a", garden],
    ["subject", title],
  ];
  return publish(world, author.sign({ kind: 1621, content: "It rains in.", tags }));
}

/** Answers whoever wrote the issue, unless it is addressed to somebody else. */
function comment(world: World, issue: NostrEvent, content: string, to = issue.pubkey): NostrEvent {
  const tags = [
    ["E", issue.id, "", issue.pubkey],
    ["K", "1621"],
    ["P", issue.pubkey],
    ["e", issue.id, "", issue.pubkey],
    ["k", "1621"],
    ["p", to],
  ];
  return publish(world, ben.sign({ kind: 1111, content, tags }));
}

async function signedIn({ world, visitor }: Fixture, options: { phone?: boolean } = {}): Promise<Page> {
  const relays = DEFAULT_EXTRA_RELAYS.slice(0, 2).map((url) => ["r", url]);
  publish(world, noor.sign({ kind: 10002, tags: relays }));
  const page = await visitor({ extension: new ExtensionSigner(noor), ...options });
  await signIn(page);
  return page;
}

const bell = (page: Page) => page.getByRole("banner").getByRole("link", { name: "Notifications" });

/** Waits until the bell shows the number; none for an empty text. */
function bellShows(page: Page, count: string): Promise<void> {
  return eventually(async () =>
    assert.equal((await bell(page).innerText()).replace("Notifications", "").trim(), count),
  );
}

/** Draws a finger across. */
async function swipe(page: Page, row: Locator, distance: number): Promise<void> {
  const box = await row.boundingBox();
  assert(box);
  const [x, y] = [box.x + box.width / 2, box.y + 12];
  const touch = await page.context().newCDPSession(page);
  const send = (type: "touchStart" | "touchMove" | "touchEnd", touchPoints: { x: number; y: number }[]) =>
    touch.send("Input.dispatchTouchEvent", { type, touchPoints });
  await send("touchStart", [{ x, y }]);
  for (let step = 1; step <= 6; step++) await send("touchMove", [{ x: x + (distance * step) / 6, y }]);
  await send("touchEnd", []);
  await touch.detach();
}

export const journeys: Journeys = {
  "the bell tells of a comment, leads to it, and falls silent on all devices": async (fixture) => {
    const { world } = fixture;
    const issue = openIssue(world, noor, "The roof leaks");
    const [page, other] = await Promise.all([signedIn(fixture), signedIn(fixture)]);
    await bellShows(page, "");
    comment(world, issue, "Bring a bucket");
    await Promise.all([bellShows(page, "1"), bellShows(other, "1")]);

    await bell(page).click();
    await page.getByText("1 unread").waitFor();
    await expectAccessible(page);
    await page.getByRole("link", { name: "The roof leaks" }).click();
    await page.getByText("Bring a bucket").waitFor();
    await page.waitForURL(/\/hedgerow\/issues\/.*#/);
    await Promise.all([bellShows(page, ""), bellShows(other, "")]);
  },

  "the bell tells whoever is answered or mentioned under the issues of others, with one number on all pages":
    async (fixture) => {
      const { world } = fixture;
      for (let number = 1; number <= 12; number++) {
        const issue = openIssue(world, chioma, `Leak ${number}`);
        comment(world, issue, "Can you look at it?", noor.pubkey);
        comment(world, openIssue(world, chioma, `Draught ${number}`), "Here too");
      }
      const page = await signedIn(fixture);
      for (const path of ["/about", "/search", "/", "/notifications"]) {
        await page.goto(path);
        await bellShows(page, "12");
      }
      // All came in the same second, so which of them the first page shows is chance.
      await page
        .getByRole("link", { name: /^Leak \d+$/ })
        .nth(9)
        .waitFor();
      assert.equal(await page.getByRole("link", { name: /^Draught/ }).count(), 0);
    },

  "on a phone, notifications are read and archived by swiping, and found again": async (fixture) => {
    const { world } = fixture;
    const issue = openIssue(world, noor, "The roof leaks");
    comment(world, issue, "Bring a bucket");
    const page = await signedIn(fixture, { phone: true });
    await page.goto("/notifications");
    const row = page.getByRole("listitem").filter({ hasText: "The roof leaks" });
    await row.getByRole("button", { name: "Mark as read" }).waitFor();

    await swipe(page, row, -200);
    await row.getByRole("button", { name: "Mark as unread" }).waitFor();
    await bellShows(page, "");
    assert.match(page.url(), /\/notifications$/);

    await swipe(page, row, 200);
    await page.getByText("Your inbox is empty.").waitFor();
    await page.getByRole("combobox", { name: "Notification view" }).click();
    await page.getByRole("option", { name: "Archived" }).click();
    await swipe(page, row, 200);
    await page.getByText("No archived notifications.").waitFor();
    await page.goBack();
    await row.waitFor();
  },

  "on a phone, each page of notifications is read from its first row": async (fixture) => {
    const { world } = fixture;
    for (let number = 1; number <= 14; number++)
      comment(world, openIssue(world, noor, `Leak ${number}`), "Here too");
    const page = await signedIn(fixture, { phone: true });
    await page.goto("/notifications");
    await page.getByRole("button", { name: "Next page" }).press("Enter");
    const rows = page.getByRole("list", { name: "Notifications" }).getByRole("listitem");
    await eventually(async () => assert.equal(await rows.count(), 4));
    assert.equal(await page.evaluate(() => window.scrollY), 0);
    await page.keyboard.press("Tab");
    await rows.first().locator(":focus").waitFor();
    assert.equal(await page.getByText("Activity on").count(), 0); // the ids of issues that are still coming
    await eventually(async () => assert.equal(await rows.getByRole("link", { name: /^Leak/ }).count(), 4));
  },

  "by keyboard, one notification after another is archived, and none is opened": async (fixture) => {
    const { world } = fixture;
    for (const title of ["The roof leaks", "The door creaks", "The lamp flickers"])
      comment(world, openIssue(world, noor, title), "Here too");
    const page = await signedIn(fixture);
    await page.goto("/notifications");
    const archive = page.getByRole("button", { name: "Archive", exact: true });
    await eventually(async () => assert.equal(await archive.count(), 3));
    await archive.first().focus();
    for (const left of [2, 1, 0]) {
      await page.keyboard.press("Enter");
      await eventually(async () => assert.equal(await archive.count(), left));
    }
    await page.getByText("Your inbox is empty.").waitFor();
  },

  "an inbox that no relay has answered for isn't called empty, and fills once they do": async (fixture) => {
    const { world } = fixture;
    const page = await signedIn(fixture);
    for (const relay of world.relays) {
      relay.down = true;
      relay.dropConnections();
    }
    comment(world, openIssue(world, noor, "The roof leaks"), "Bring a bucket");
    await page.goto("/notifications");
    await page.getByText("Too few relays have answered").waitFor();
    await page.getByText("Your inbox is empty.").waitFor({ state: "hidden" });
    for (const relay of world.relays) relay.down = false;
    await page.getByRole("link", { name: "The roof leaks" }).waitFor();
  },
};
