import type { Filter } from "nostr-tools/filter";
import { naddrEncode } from "nostr-tools/nip19";
import type { NostrEvent } from "nostr-tools/pure";
import type { Locator, Page } from "playwright-core";
import {
  DEFAULT_EXTRA_RELAYS,
  DEFAULT_GIT_INDEX_RELAYS,
  PRODUCT_WEB_URL,
} from "../src/device/built-in-services";
import { person } from "../world/people";
import { StaticSite } from "../world/static-site";
import type { World } from "../world/world";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { builtClient } from "./browser-slot";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Journeys } from "./journey";
import { signIn } from "./sign-in";

const ada = person("ada");
const ben = person("ben");
const chioma = person("chioma");
const elif = person("elif");

const tabs = (page: Page) => page.getByRole("navigation", { name: "Pages of the repository" });
const breadcrumb = (page: Page) => page.getByRole("navigation", { name: "Repository", exact: true });
const maintainerRow = (page: Page, name: string): Locator =>
  page.getByRole("listitem").filter({ has: page.getByRole("link", { name }) });

function announce(name: string, ...tags: string[][]): NostrEvent {
  return ada.sign({ kind: 30617, tags: [["d", name], ["name", name], ...tags] });
}

/** What people of this kind have published anywhere. */
function published(world: World, filter: Filter): NostrEvent[] {
  const events = [...world.relays.values()].flatMap((relay) => relay.stored.query([filter]));
  return [...new Map(events.map((event) => [event.id, event])).values()];
}

export const journeys: Journeys = {
  "pages and forms whose code can't be fetched say so in their place, and come once the server is back":
    async ({ world, visitor }) => {
      const site = world.add(PRODUCT_WEB_URL, new StaticSite(builtClient));
      const page = await visitor({ extension: new ExtensionSigner(ben) });
      await signIn(page);
      await page.goto(`/${ada.npub}/hedgerow`);
      await page.getByText("README.md").first().waitFor();
      const missing = page.getByText("couldn't be fetched");
      const open = async (control: Locator, inIt: Locator) => {
        site.down = true;
        await control.click();
        await missing.waitFor();
        site.down = false;
        await page.getByRole("button", { name: "Retry now" }).click();
        await inIt.waitFor();
        assert.equal(await missing.count(), 0);
      };
      const newIssue = page.getByRole("button", { name: "New Issue" });
      await open(tabs(page).getByRole("link", { name: "Issues" }), newIssue);
      await open(newIssue, page.getByRole("dialog").getByLabel("Title"));
      await page.keyboard.press("Escape");
      await open(page.getByRole("button", { name: "Create repository" }), page.getByLabel("Repository name"));
    },

  "a page opened before a deployment loads the new version when it needs a part that is gone": async ({
    visitor,
  }) => {
    const page = await visitor();
    await page.goto(`/${ada.npub}/hedgerow/about?x=1`);
    await tabs(page).waitFor();
    const gone = "**/assets/tags-page-*.js";
    await page.route(gone, (route) => route.fulfill({ status: 404 }));
    await page.evaluate((address) => {
      history.pushState(null, "", address);
      dispatchEvent(new PopStateEvent("popstate"));
    }, `/${ada.npub}/hedgerow/tags?x=1`);
    await page.waitForURL("**/hedgerow/tags?x=1&brambleport-reload=*");
    await page.getByRole("heading", { name: "Something went wrong" }).waitFor(); // once is enough
    await page.unroute(gone);
    await page.getByRole("button", { name: "Try again" }).click();
    await page.getByRole("heading", { name: "Tags" }).waitFor();
  },

  "a maintainer's copy of a repository leads to that of the lead, page, query and place in it included":
    async ({ visitor }) => {
      const page = await visitor();
      await page.goto(`/${ben.npub}/hedgerow/about?x=1#y`);
      await page.waitForURL(`**/${ada.npub}/hedgerow/about?x=1#y`);
      await breadcrumb(page).getByRole("link", { name: "Ada Quill" }).last().waitFor();
      await breadcrumb(page).getByRole("link", { name: "hedgerow" }).waitFor();
      await tabs(page)
        .getByRole("link", { name: /^Issues 11$/ })
        .waitFor();
      await tabs(page)
        .getByRole("link", { name: /^PRs 4$/ })
        .waitFor();

      await maintainerRow(page, "Ada Quill").filter({ hasText: "selected" }).getByText("lead").waitFor();
      for (const maintainer of [ada, ben, chioma]) {
        const url = new RegExp(`^Copy clone URL: https://.*${maintainer.npub}/hedgerow.git$`);
        await page.getByRole("button", { name: url }).first().waitFor();
      }
      await expectAccessible(page);
    },

  "the tabs on an issue's page count all issues at once, though that one is there before the others": async ({
    world,
    visitor,
  }) => {
    const [issue] = published(world, { kinds: [1621], "#a": [`30617:${ada.pubkey}:hedgerow`] });
    assert(issue);
    const page = await visitor();
    await page.routeWebSocket(/./, (socket) => {
      const relay = socket.connectToServer();
      const lists = new Set<unknown>();
      socket.onMessage((message) => {
        const [verb, id, filter] = JSON.parse(String(message));
        if (verb === "REQ" && filter["#a"]) lists.add(id);
        relay.send(message);
      });
      relay.onMessage((message) => {
        const [, id] = JSON.parse(String(message));
        setTimeout(() => socket.send(message), lists.has(id) ? 1500 : 0);
      });
    });
    await page.goto(`/${ada.npub}/hedgerow/issues/${issue.id}`);
    const counted = tabs(page).getByRole("link", { name: /^Issues \d/ });
    assert.match((await counted.textContent()) ?? "", /^Issues\s*11$/);
  },

  "a repository that nobody has, and one that only a fallback relay has": async ({ world, visitor }) => {
    const [, fallback = ""] = DEFAULT_EXTRA_RELAYS;
    world.relay(fallback).publish(announce("lighthouse"));
    const page = await visitor();
    await page.goto(`/${ada.npub}/lighthouse/about`);
    await breadcrumb(page).getByRole("link", { name: "lighthouse" }).waitFor();
    await maintainerRow(page, "Ada Quill").waitFor();

    await page.goto(`/${ada.npub}/atlantis`);
    await page.getByRole("heading", { name: "Repository not found on any searched relays" }).waitFor();
    await expectAccessible(page);
    assert.match(await page.title(), /^atlantis not found/);
    assert.equal(await page.getByRole("link", { name: "Issues" }).count(), 0);

    await page.goto("/x/y%0Az"); // names of files may hold line breaks
    await page.getByRole("heading", { name: "Page not found" }).waitFor();
  },

  "a deleted repository stays deleted, though a relay still serves it and another makes one up": async ({
    world,
    visitor,
  }) => {
    const [index = ""] = DEFAULT_GIT_INDEX_RELAYS;
    const [fallback = "", forger = ""] = DEFAULT_EXTRA_RELAYS;
    const announcement = announce("lighthouse");
    const tags = [
      ["a", `30617:${ada.pubkey}:lighthouse`],
      ["k", "30617"],
    ];
    const created_at = announcement.created_at + 1;
    world.relay(fallback).stored.keepDeleted = true;
    world.relay(fallback).publish(announcement);
    world.relay(index).publish(ada.sign({ kind: 5, created_at, tags }));
    const forged = { ...announce("lighthouse"), created_at: created_at + 1 };
    world.relay(forger).conduct.alterAnswer = (events, filters) =>
      filters.some((filter) => filter.kinds?.includes(30617)) ? [...events, forged] : events;

    const page = await visitor();
    await page.goto(`/${ada.npub}/lighthouse`);
    // Whoever got to see the announcement before the deletion keeps what it said.
    const news = /Repository was deleted|deleted this repository/;
    await page.getByText(news).waitFor();
    // The first window stays open: it stores the deletion on the device.
    await eventually(async () => {
      const later = await page.context().newPage();
      await later.goto(page.url());
      assert.match(await later.getByText(news).innerText(), /^Repository was deleted/);
    });
  },

  "a maintainer deletes a repository, and it is gone for everybody": async ({ world, visitor }) => {
    const kettle = { kinds: [30617], authors: [chioma.pubkey], "#d": ["kettle"] };
    const [announcement] = published(world, kettle);
    assert(announcement);
    world.relay("wss://relay.primal.net").publish(announcement); // where whatever is saved here goes, too
    const page = await visitor({ extension: new ExtensionSigner(chioma) });
    await signIn(page);
    await page.goto(`/${chioma.npub}/kettle/about`);
    await page.getByRole("button", { name: "Delete", exact: true }).click();
    await page.getByLabel("Reason").fill("  I drink coffee now ");
    await expectAccessible(page);
    await page.getByRole("button", { name: "Delete entire repository" }).click();
    await page.getByText("Repository deleted", { exact: true }).waitFor();
    await page.waitForURL(/\?tab=repositories$/);
    await eventually(() => {
      const [request] = published(world, { kinds: [5], authors: [chioma.pubkey] });
      assert.equal(request?.content, "I drink coffee now");
      assert(request.tags.some(([name, value]) => name === "a" && value === `30617:${chioma.pubkey}:kettle`));
      assert.deepEqual(published(world, kettle), []);
    });

    const stranger = await visitor();
    await stranger.goto(`/${chioma.npub}/kettle`);
    await stranger.getByText(/Repository was deleted|deleted this repository/).waitFor();
  },

  "people are told what became of a repository, and what is asked of them there": async ({
    world,
    visitor,
  }) => {
    const [index = ""] = DEFAULT_GIT_INDEX_RELAYS;
    const now = Math.floor(Date.now() / 1000);
    const lead = ["M", ada.pubkey, `${now - 9000}`];
    const invited = ["m", ben.pubkey, `${now - 900}`];
    const maintainers = ["maintainers", ada.pubkey, ben.pubkey];
    const ended = ["m", ada.pubkey, `${now - 900_000}`, `${now - 260_000}`];
    const deferred = ["m", ada.pubkey, `${now - 900}`, "defer"];
    world.relay(index).publish(announce("lighthouse", lead, invited, maintainers));
    world.relay(index).publish(announce("attic", ended, ["maintainers"]));
    world.relay(index).publish(announce("cellar", deferred, ["maintainers"]));

    const page = await visitor({ extension: new ExtensionSigner(ben) });
    await signIn(page);
    await page.goto(`/${ada.npub}/lighthouse/about`);
    await page.getByText("You’re invited to maintain lighthouse").waitFor();
    await expectAccessible(page);
    await page.goto(`/${ada.npub}/attic/about`);
    await page.getByRole("status").filter({ hasText: "archived this repository 3 days ago" }).waitFor();
    await expectAccessible(page);
    await page.goto(`/${ada.npub}/cellar/about`);
    await page.getByRole("heading", { name: "Repository announcement needs repair" }).waitFor();
    await expectAccessible(page);
  },

  "addresses of earlier versions still lead to the page they meant": async ({ visitor }) => {
    const page = await visitor();
    const naddr = naddrEncode({ kind: 30617, pubkey: ada.pubkey, identifier: "hedgerow" });
    for (const old of [`/r/${ada.npub}/hedgerow/pr/1a?x=1#y`, `/${naddr}/proposals/1a?x=1#y`]) {
      await page.goto(old);
      await page.waitForURL(/hedgerow\/prs\/1a\?x=1#y$/);
      await tabs(page).locator("[aria-current=page]", { hasText: "PRs" }).waitFor();
    }
  },

  "a star lasts over a reload and can be taken back": async ({ world, visitor }) => {
    const page = await visitor({ extension: new ExtensionSigner(elif) });
    await signIn(page);
    await page.goto(`/${ada.npub}/hedgerow/about`);
    const star = page.getByRole("button", { name: "Star", exact: true });
    const isPressed = (pressed: boolean) =>
      eventually(async () => assert.equal(await star.getAttribute("aria-pressed"), String(pressed)));
    await star.click();
    await isPressed(true);
    const ownStars = { kinds: [7], authors: [elif.pubkey], "#a": [`30617:${ada.pubkey}:hedgerow`] };
    await eventually(() => assert.equal(published(world, ownStars).length, 1));

    await page.reload();
    await isPressed(true);
    await star.click();
    await isPressed(false);
    await eventually(() => assert.equal(published(world, { kinds: [5], authors: [elif.pubkey] }).length, 1));
  },

  "following a repository keeps all else on the list": async ({ world, visitor }) => {
    const kept = [
      ["title", "What I follow"],
      ["a", `30617:${chioma.pubkey}:kettle`],
      ["x", "left by another client"],
    ];
    const created_at = Math.floor(Date.now() / 1000) + 30; // from a device whose clock is fast
    const list = elif.sign({ kind: 10018, created_at, tags: kept, content: "private part" });
    for (const relay of DEFAULT_EXTRA_RELAYS) world.relay(relay).publish(list);

    const page = await visitor({ extension: new ExtensionSigner(elif) });
    await signIn(page);
    await page.goto(`/${ada.npub}/hedgerow/about`);
    await page.getByRole("button", { name: "Follow", exact: true }).click();
    await page.getByRole("button", { name: "Following", exact: true }).waitFor();
    await eventually(() => {
      const lists = published(world, { kinds: [10018], authors: [elif.pubkey] });
      const newest = lists.reduce((a, b) => (b.created_at > a.created_at ? b : a));
      assert.deepEqual(newest.tags, [...kept, ["a", `30617:${ada.pubkey}:hedgerow`]]);
      assert.equal(newest.content, "private part");
    });
  },

  "a link to a stargazer points them out among the others": async ({ visitor }) => {
    const page = await visitor();
    await page.goto(`/${ada.npub}/hedgerow/about?stargazer=${ben.pubkey}#clone`);
    const stargazers = page.getByRole("dialog", { name: "Stargazers" });
    await stargazers.getByText("6 stargazers").waitFor();
    await stargazers.locator("li[aria-current]").filter({ hasText: "Ben Achterberg" }).waitFor();
    await page.waitForURL(`**/${ada.npub}/hedgerow/about#clone`);
    await expectAccessible(page);
  },
};
