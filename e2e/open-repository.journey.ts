import type { Page } from "playwright-core";
import { DEFAULT_GIT_INDEX_RELAYS } from "../src/device/built-in-services";
import { type Person, person } from "../world/people";
import type { World } from "../world/world";
import assert from "./assert";
import { eventually, type Journeys } from "./journey";

declare global {
  /** The text of every tab that was ever shown. */
  var shownTabs: Set<string>;
}

const [ada, ben, elif] = [person("ada"), person("ben"), person("elif")];
const harbour = "wss://harbour.example";
const now = Math.floor(Date.now() / 1000);

const announcementBy = (owner: Person) =>
  owner.sign({
    kind: 30617,
    created_at: now - 900,
    tags: [
      ["d", "lighthouse"],
      ["name", "lighthouse"],
      ["relays", harbour],
      ["M", ada.pubkey, `${now - 9000}`],
      ["m", ben.pubkey, `${now - 8000}`],
      ["maintainers", ada.pubkey, ben.pubkey],
    ],
  });

const issueFor = (owner: Person, subject: string, created_at = now) =>
  elif.sign({
    kind: 1621,
    created_at,
    content: "",
    tags: [
      ["a", `30617:${owner.pubkey}:lighthouse`],
      ["subject", subject],
    ],
  });

/** Opens Ada's repository, which is known to one relay of its own. */
function announceLighthouse(world: World) {
  const announcement = announcementBy(ada);
  for (const url of DEFAULT_GIT_INDEX_RELAYS) world.relay(url).publish(announcement);
  const relay = world.relay(harbour);
  relay.publish(announcement);
  return relay;
}

const issuesTab = (page: Page, count: number | "") =>
  page.getByRole("link", { name: new RegExp(`^Issues ?${count}$`) });

export const journeys: Journeys = {
  "what happened while the relay was gone shows on the open page": async ({ world, visitor }) => {
    const relay = announceLighthouse(world);
    relay.publish(issueFor(ada, "The lamp flickers"));
    relay.publish(issueFor(ben, "The stairs are steep", now - 90_000));
    const page = await visitor();
    await page.clock.install();
    await page.goto(`/${ada.npub}/lighthouse/about`);
    await issuesTab(page, 1).waitFor();

    relay.down = true;
    relay.publish(issueFor(ada, "The fog horn is silent"));
    relay.publish(announcementBy(ben));
    relay.down = false;
    await issuesTab(page, 3).waitFor();

    relay.loseConnections(); // the lid is closed for an hour
    relay.publish(issueFor(ada, "The door is stuck"));
    await page.clock.fastForward("01:00:00");
    await page.clock.fastForward(10_000); // the relay says nothing to what it is asked
    await issuesTab(page, 4).waitFor();
  },

  "no repository is said to have no stars before its relay has told": async ({ world, visitor }) => {
    const relay = announceLighthouse(world);
    relay.conduct.endOfStoredAfter = "never";
    const page = await visitor();
    await page.goto(`/${ada.npub}/lighthouse/about`);
    const star = page.getByRole("button", { name: "Star", exact: true });
    const withCount = page.locator("div").filter({ has: star }).last();
    await star.waitFor();
    assert.equal(await withCount.innerText(), "Star");
    relay.conduct.endOfStoredAfter = 0;
    relay.dropConnections();
    await withCount.getByText("0", { exact: true }).waitFor();
  },

  "a deleted issue stays gone, though the relay that is left still serves it": async ({ world, visitor }) => {
    const relay = announceLighthouse(world);
    relay.stored.keepDeleted = true;
    const issue = issueFor(ada, "The lamp flickers");
    relay.publish(issue);
    relay.publish(issueFor(ada, "The fog horn is silent"));
    const page = await visitor();
    await page.goto(`/${ada.npub}/lighthouse/about`);
    await issuesTab(page, 2).waitFor();

    const deletion = elif.sign({
      kind: 5,
      tags: [
        ["e", issue.id],
        ["k", "1621"],
      ],
    });
    relay.publish(deletion);
    await issuesTab(page, 1).waitFor();
    relay.conduct.alterAnswer = (events) => events.filter(({ kind }) => kind !== 5);
    const told = relay.frames.length;
    await page.addInitScript(() => {
      globalThis.shownTabs = new Set();
      const look = () => {
        for (const { textContent } of document.querySelectorAll("nav a")) shownTabs.add(textContent);
      };
      new MutationObserver(look).observe(document, { subtree: true, childList: true, characterData: true });
    });
    await page.reload();
    await issuesTab(page, 1).waitFor();
    await eventually(() =>
      assert(relay.frames.slice(told).some(({ from, text }) => from === "relay" && text.includes(issue.id))),
    );
    await page.waitForLoadState("networkidle");
    const shown = await page.evaluate(() => [...shownTabs]);
    assert(shown.includes("Issues1") && !shown.includes("Issues2"), shown.join());
  },

  "a repository that was read before opens without a network": async ({ world, visitor }) => {
    const page = await visitor();
    const isComplete = async () => {
      await page.getByRole("link", { name: "LICENSE", exact: true }).waitFor();
      await issuesTab(page, 11).waitFor();
      await page.getByRole("button", { name: "Stargazers: 6" }).waitFor();
    };
    await page.goto(`/${ada.npub}/hedgerow`);
    await isComplete();
    await page.waitForLoadState("networkidle"); // the device keeps what was read a moment later
    for (const [name, host] of world.hosts) host.down = name !== new URL(page.url()).hostname;
    await page.reload();
    await isComplete();
  },
};
