import type { Locator, Page } from "playwright-core";
import { DEFAULT_EXTRA_RELAYS, DEFAULT_NOSTR_CONNECT_RELAYS } from "../src/device/built-in-services";
import { type Person, person } from "../world/people";
import { RemoteSigner } from "../world/remote-signer";
import { homesOf } from "../world/sample/sample";
import type { World } from "../world/world";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Journeys } from "./journey";
import { signIn, signInRemotely } from "./sign-in";

const [ada, grace, jonas] = [person("ada"), person("grace"), person("jonas")];
const outboxesOf = (world: World) => homesOf(world, ada.pubkey);

/** The card that shows while the pointer rests on somebody's name. */
async function cardOf(page: Page, fullName: string): Promise<Locator> {
  const maintainers = page.getByRole("complementary").getByText(fullName, { exact: true });
  await maintainers.hover();
  const card = page.locator("[data-radix-popper-content-wrapper]").filter({ hasText: fullName });
  await card.getByRole("button", { name: "Follow", exact: true }).waitFor();
  return card;
}

async function follow(page: Page, fullName: string): Promise<void> {
  const card = await cardOf(page, fullName);
  await card.getByRole("button", { name: "Follow", exact: true }).click();
}

export const journeys: Journeys = {
  "people followed in two browsers stay followed in both": async ({ world, visitor }) => {
    const relays = outboxesOf(world).map((url) => world.relay(url));
    const followed = () =>
      relays.map((relay) => {
        const [list] = relay.stored.query([{ kinds: [3], authors: [ada.pubkey] }]);
        return [grace, jonas].filter(({ pubkey }) => list?.tags.some((tag) => tag[1] === pubkey));
      });
    const open = async () => {
      const page = await visitor({ extension: new ExtensionSigner(ada) });
      await signIn(page);
      await page.goto(`/${grace.npub}/tidewater`);
      return page;
    };
    const earlier = await open();
    await cardOf(earlier, "Jonas Lindqvist");
    const later = await open();
    await follow(later, "Grace Pentland");
    const all = (...people: Person[]) => relays.map(() => people);
    await eventually(() => assert.deepEqual(followed(), all(grace)));
    await follow(earlier, "Jonas Lindqvist");
    await eventually(() => assert.deepEqual(followed(), all(grace, jonas)));
  },

  "a list is not rewritten while nobody can tell its latest version": async ({ world, visitor }) => {
    for (const url of outboxesOf(world)) world.relay(url).conduct.endOfStoredAfter = "never";
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    await page.goto(`/${grace.npub}/tidewater`);
    await follow(page, "Grace Pentland");
    const notice = page.getByRole("region", { name: /^Notifications/ }).getByRole("listitem");
    await notice.filter({ hasText: /^Failed to follow.*None of your 2 outbox relay/ }).waitFor();
    assert(!outboxesOf(world).some((url) => world.relay(url).heard('"kind":3,')));
  },

  "a list signed on another device is waited for and keeps who was on it": async ({ world, visitor }) => {
    const [outbox = ""] = outboxesOf(world);
    const followed = () => {
      const [list] = world.relay(outbox).stored.query([{ kinds: [3], authors: [ada.pubkey] }]);
      return list?.tags.map((tag) => tag[1]) ?? [];
    };
    const before = followed();
    assert(before.length > 0);
    const signer = new RemoteSigner(ada, world, DEFAULT_NOSTR_CONNECT_RELAYS.slice(0, 2));
    const page = await visitor();
    await signInRemotely(page, signer);

    await page.goto(`/${grace.npub}/tidewater`);
    signer.isAway = true;
    await follow(page, "Grace Pentland");
    await page.getByText("Approve contact list update", { exact: true }).waitFor();
    signer.isAway = false;
    await eventually(() => assert.deepEqual(followed(), [...before, grace.pubkey]));

    await page.reload();
    signer.asked.length = 0;
    await follow(page, "Jonas Lindqvist");
    await eventually(() => assert.deepEqual(followed(), [...before, grace.pubkey, jonas.pubkey]));
    assert(!signer.asked.includes("connect"));
  },

  "whoever follows nobody yet is asked before a list begins, once the relays have told that there is none":
    async ({ world, visitor }) => {
      const newcomer = person("newcomer");
      const outboxes = DEFAULT_EXTRA_RELAYS.slice(0, 2);
      const relays = outboxes.map((url) => world.relay(url));
      const followed = () =>
        relays.map((relay) => relay.stored.query([{ kinds: [3], authors: [newcomer.pubkey] }])[0]?.tags);
      const relayList = newcomer.sign({ kind: 10002, tags: outboxes.map((url) => ["r", url]) });
      for (const relay of world.relays) relay.stored.load([relayList]);
      for (const relay of relays) relay.conduct.endOfStoredAfter = 2000;

      const page = await visitor({ extension: new ExtensionSigner(newcomer) });
      await signIn(page);
      await page.goto(`/${grace.npub}`);
      await page.getByRole("button", { name: "Follow for Social" }).click();
      const question = page.getByRole("alertdialog", { name: "No follow list found" });
      await question.waitFor();
      assert.deepEqual(followed(), [undefined, undefined]);
      await question.getByRole("button", { name: "Follow anyway" }).click();
      await page.getByRole("button", { name: "Unfollow for Social" }).waitFor();
      await eventually(() =>
        assert.deepEqual(
          followed(),
          relays.map(() => [["p", grace.pubkey]]),
        ),
      );
    },
};
