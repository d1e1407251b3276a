import type { Page } from "playwright-core";
import { DEFAULT_EXTRA_RELAYS } from "../src/device/built-in-services";
import { person } from "../world/people";
import type { World } from "../world/world";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Fixture, type Journeys } from "./journey";
import { signIn } from "./sign-in";

const [ada, ben] = [person("ada"), person("ben")];
const subjects = ["The gate squeaks", "The pump drips", "The lamp flickers", "The roof leaks"];

/** Somebody reports to Ada what is wrong. */
function report(world: World): void {
  for (const subject of subjects) {
    const issue = ben.sign({
      kind: 1621,
      tags: [
        ["p", ada.pubkey],
        ["subject", subject],
      ],
    });
    for (const url of DEFAULT_EXTRA_RELAYS.slice(0, 2)) world.relay(url).publish(issue);
  }
}

async function openInbox(visitor: Fixture["visitor"]): Promise<Page> {
  const page = await visitor({ extension: new ExtensionSigner(ada) });
  await signIn(page);
  await page.goto("/notifications");
  for (const subject of subjects) await rowOf(page, subject).waitFor();
  return page;
}

const rowOf = (page: Page, subject: string) =>
  page.getByRole("list", { name: "Notifications" }).getByRole("listitem").filter({ hasText: subject });

async function press(page: Page, subject: string, button: string): Promise<void> {
  await rowOf(page, subject).hover();
  await rowOf(page, subject).getByRole("button", { name: button, exact: true }).click();
}

const markedAsRead = (page: Page, subject: string) =>
  rowOf(page, subject)
    .getByRole("button", { name: "Mark as unread", exact: true })
    .waitFor({ state: "attached" });

export const journeys: Journeys = {
  "what is read in one window is read in all, and published until all agree": async ({ world, visitor }) => {
    report(world);
    const page = await openInbox(visitor);
    const other = await page.context().newPage();
    await other.goto("/notifications");
    const [first = "", second = "", third = ""] = subjects;
    for (const subject of [first, second, third]) await rowOf(other, subject).waitFor();
    for (const subject of [first, second, third]) await press(page, subject, "Mark as read");
    for (const subject of [first, second, third]) await markedAsRead(other, subject);
    const versions = () =>
      DEFAULT_EXTRA_RELAYS.map(
        (url) =>
          new Set(
            world.relay(url).frames.flatMap(({ from, text }) => {
              const [verb, event] = JSON.parse(text);
              const isVersion =
                verb === "EVENT" && from === "client" && text.includes('"git-notifications-state"');
              return isVersion ? event.id : [];
            }),
          ).size,
      );
    await eventually(() => assert(versions().every((count) => count > 0)));
    // No window answers the other's version with one of its own, which it would do within some seconds.
    await eventually(async () => {
      const before = versions();
      await new Promise((resolve) => setTimeout(resolve, 7000));
      assert.deepEqual(versions(), before);
    });
  },

  "what is archived without a connection is archived on all devices once there is one": async ({
    world,
    visitor,
  }) => {
    report(world);
    const [gate = "", pump = "", lamp = "", roof = ""] = subjects;
    const phone = await openInbox(visitor);
    const desktop = await openInbox(visitor);
    const relays = DEFAULT_EXTRA_RELAYS.map((url) => world.relay(url));
    for (const relay of relays) relay.down = true;
    await press(phone, gate, "Archive");
    await press(phone, pump, "Archive");
    await rowOf(phone, pump).waitFor({ state: "detached" });
    const alert = phone.getByRole("alert").filter({ hasText: "Cross-device notification state is paused" });
    await alert.waitFor();
    await press(desktop, lamp, "Mark as read");
    for (const relay of relays) relay.down = false;
    await alert.getByRole("button", { name: "Retry sync" }).click();
    for (const page of [phone, desktop]) {
      await markedAsRead(page, lamp);
      for (const subject of [gate, pump]) await rowOf(page, subject).waitFor({ state: "detached" });
      await rowOf(page, roof).waitFor();
    }
    await alert.waitFor({ state: "detached" });
  },

  "an earlier version is brought back on all devices": async ({ world, visitor }) => {
    report(world);
    const [gate = "", pump = ""] = subjects;
    const phone = await openInbox(visitor);
    const desktop = await openInbox(visitor);
    await press(phone, gate, "Archive");
    await rowOf(desktop, gate).waitFor({ state: "detached" });
    await press(phone, pump, "Archive");
    await rowOf(desktop, pump).waitFor({ state: "detached" });

    const versions = await phone.context().newPage();
    await versions.goto("/notifications/diagnostics");
    const signed = versions.getByRole("list", { name: "Signed versions" }).getByRole("listitem");
    await eventually(async () => assert.equal(await signed.count(), 2));
    await versions.evaluate(() => {
      IDBFactory.prototype.open = () => {
        throw new Error("The disk is broken");
      };
    });
    const restore = signed.last().getByRole("button", { name: /^Restore version/ });
    await restore.click();
    await versions.getByText("Restore cancelled: the current state could not be backed up.").waitFor();
    await restore.and(versions.locator(":focus")).waitFor();
    await versions.reload();
    await signed
      .last()
      .getByRole("button", { name: /^View version/ })
      .click();
    const dialog = versions.getByRole("dialog", { name: "Notification version" });
    await dialog.getByRole("region", { name: "Full notification version" }).getByText('"state"').waitFor();
    await expectAccessible(versions);
    await dialog.getByRole("button", { name: "Restore this version" }).click();
    await versions.getByText("Version restored locally and queued for sync.").waitFor();
    await expectAccessible(versions);
    for (const page of [phone, desktop]) {
      await rowOf(page, pump).waitFor();
      await rowOf(page, gate).waitFor({ state: "detached" });
    }
    await versions.getByRole("button", { name: "Local checkpoints" }).click();
    await versions.getByText("Before manual restore").waitFor();
  },
};
