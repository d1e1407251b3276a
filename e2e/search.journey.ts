import type { Page } from "playwright-core";
import { DEFAULT_GIT_INDEX_RELAYS, SEARCH_RELAYS } from "../src/device/built-in-services";
import { type Person, person } from "../world/people";
import type { World } from "../world/world";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Journeys, notice } from "./journey";
import { assertNobodyElseHeard } from "./secrecy";
import { signIn } from "./sign-in";

const [indexUrl = ""] = DEFAULT_GIT_INDEX_RELAYS;
const now = () => Math.floor(Date.now() / 1000);

function announce(owner: Person, name: string, created_at = now()) {
  return owner.sign({
    kind: 30617,
    created_at,
    tags: [
      ["d", name],
      ["name", name],
    ],
  });
}

/** The one on the page; the header has another. */
const searchBox = (page: Page) => page.getByRole("main").getByRole("searchbox");

function silenceRelays(world: World): void {
  for (const relay of world.relays) relay.conduct.refuseRequest = () => "error: not today";
}

export const journeys: Journeys = {
  "somebody's repositories are found by their name": async ({ visitor }) => {
    const page = await visitor();
    await page.goto("/");
    await page.getByRole("link", { name: "Browse repositories" }).first().click();
    await searchBox(page).fill("Pentland");
    const found = page.getByRole("list", { name: "Repositories" }).getByRole("listitem");
    await found.filter({ hasText: "tidewater" }).getByText("user match").waitFor();
    assert.equal(await found.filter({ hasText: "kettle" }).count(), 0);
    await eventually(() => assert.match(page.url(), /\?q=Pentland$/));
    await found.getByRole("link", { name: "tidewater" }).click();
    await page.getByRole("link", { name: "README.md" }).waitFor();
    await page.goBack();
    await found.filter({ hasText: "tidewater" }).getByText("user match").waitFor();
  },

  "what is pasted by its address opens, though no search finds it": async ({ visitor }) => {
    const page = await visitor();
    await page.goto("/search");
    const { npub } = person("ada");
    await searchBox(page).fill(`nostr://${npub}/hedgerow`);
    const open = page.getByRole("main").getByRole("link", { name: /^Open/ });
    await open.filter({ hasText: "Ada Quill/hedgerow" }).waitFor();
    await expectAccessible(page);
    await open.click();
    await page.getByRole("link", { name: "README.md" }).waitFor();
    await page.goto(`/search?q=${npub.toUpperCase()}`);
    await open.filter({ hasText: "Ada Quill" }).click();
    await page.getByRole("heading", { name: "Ada Quill" }).waitFor();
  },

  "what an earlier visit has seen is found while no relay answers": async ({ world, visitor }) => {
    const page = await visitor();
    await page.goto("/search");
    const list = page.getByRole("list", { name: "Repositories" });
    await list.getByRole("link", { name: "archipelago" }).waitFor();
    await page.waitForTimeout(1000); // it is being written to the device
    silenceRelays(world);
    await page.goto("/search");
    await list.getByRole("link", { name: "archipelago" }).waitFor();
    await searchBox(page).pressSequentially("forty seas");
    await eventually(async () => assert.equal(await list.getByRole("listitem").count(), 1));
    await page.getByRole("button", { name: "Retry now" }).waitFor();
  },

  "rows stay under the pointer while more arrive": async ({ world, visitor }) => {
    const page = await visitor();
    await page.goto("/search");
    const list = page.getByRole("list", { name: "Repositories" });
    const kettle = list.getByRole("link", { name: "kettle" });
    await kettle.hover();
    const before = await kettle.boundingBox();
    world.relay(indexUrl).publish(announce(person("cleo"), "brand-new"));
    await list.getByRole("link", { name: "brand-new" }).waitFor();
    assert.deepEqual(await kettle.boundingBox(), before);
    await page.mouse.move(0, 0);
    await eventually(async () =>
      assert.match(await list.getByRole("listitem").first().innerText(), /^brand-new/),
    );
  },

  "scrolling goes on to the oldest repository, however slow the relay": async ({ world, visitor }) => {
    const index = world.relay(indexUrl);
    index.stored.load(
      Array.from({ length: 50 }, (_, i) => announce(person("cleo"), `numbered-${i}`, now() - i * 60)),
    );
    index.conduct.endOfStoredAfter = 800;
    const page = await visitor({ phone: true });
    await page.goto("/search");
    const rows = page.getByRole("list", { name: "Repositories" }).getByRole("listitem");
    await eventually(async () => {
      await rows.last().scrollIntoViewIfNeeded();
      assert.match(await rows.last().innerText(), /^archipelago/);
    });
    assert.equal(await rows.count(), 57);
    const place = () => page.evaluate(() => window.scrollY);
    const left = await place();
    await rows.last().getByRole("link").first().click();
    await page.getByRole("link", { name: "README.md" }).waitFor();
    for (const comeBack of [() => page.goBack(), () => page.reload()]) {
      await comeBack();
      await rows.last().waitFor();
      await eventually(async () => {
        const at = await place();
        assert.ok(left > 2000 && Math.abs(at - left) < 100, `left at ${left}, now at ${at}`);
      });
    }
  },

  "a secret key that is pasted into the search goes nowhere": async ({ world, visitor }) => {
    const page = await visitor();
    const addresses: string[] = [];
    page.on("framenavigated", (frame) => addresses.push(frame.url()));
    await page.goto("/search");
    const secret = person("ada").nsec;
    await page.getByRole("banner").getByRole("searchbox").fill(secret);
    await page.keyboard.press("Enter");
    await notice(page, "This is a secret key").waitFor();
    await searchBox(page).fill(secret);
    await page.getByText("This is a secret key. It was not searched for").waitFor();
    await page.waitForTimeout(1000); // longer than the pause after which relays are asked
    assert(!addresses.some((address) => address.includes("nsec")));
    assert(![...SEARCH_RELAYS, indexUrl].some((url) => world.relay(url).heard(secret)));
  },

  "who has removed the last relay that finds repositories is told so, not that there are none": async ({
    visitor,
  }) => {
    const page = await visitor();
    await page.goto("/settings");
    await page.getByRole("button", { name: `Remove ${indexUrl}` }).click();
    await page.getByText(indexUrl).waitFor({ state: "detached" });
    await page.goto("/search");
    await page.getByText("No relay for finding repositories is set").waitFor();
    await page.getByRole("link", { name: "Add one in the settings" }).click();
    await page.waitForURL("**/settings");
  },

  "a private repository is marked as one, and leaves the search with whoever may see it": async ({
    world,
    visitor,
  }) => {
    const page = await visitor({ extension: new ExtensionSigner(person("ada")) });
    await signIn(page);
    await page.goto(`/${person("ada").npub}?tab=repositories`);
    const row = page.getByRole("listitem").filter({ hasText: "field-notes" });
    await row.getByRole("img", { name: "Private repository" }).waitFor();
    await page.goto("/search");
    const list = page.getByRole("list", { name: "Repositories" });
    await row.getByText("private", { exact: true }).waitFor();
    await page.getByRole("button", { name: /Ada/ }).first().click();
    await page.getByRole("menuitem", { name: "Log out" }).click();
    await page.getByRole("button", { name: "Log in", exact: true }).waitFor();
    await list.getByRole("link", { name: "field-notes" }).waitFor({ state: "detached" });
    await searchBox(page).fill(`nostr://${person("ada").npub}/field-notes`);
    await page.waitForURL(/field-notes$/);
    await searchBox(page).fill("field");
    await page.getByText("No repositories match your search").waitFor();
    assertNobodyElseHeard(world);
  },
};
