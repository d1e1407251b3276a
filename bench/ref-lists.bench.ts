/*
 * Measures how long a repository with 1,500 tags blocks the page, and how many requests reach the
 * git servers, when the ref selector is opened and searched and when the tags page is scrolled.
 * Each action runs through one helper, which compares the servers' request counts before and
 * after, checks that all tags are drawn and adds two figures.
 */
import assert from "node:assert/strict";
import { BrowserSlot } from "../e2e/browser-slot";
import { person } from "../world/people";
import type { Figure } from "./figure";
import { longestHold } from "./page-hold";

const archipelago = `/${person("grace").npub}/archipelago`;
const tagCount = 1_500;

export async function measure(): Promise<Figure[]> {
  const slot = await BrowserSlot.open();
  try {
    const world = await slot.enter();
    const hosts = [world.gitHost, ...world.graspServers.map(({ git }) => git)];
    const countRequests = () => hosts.reduce((count, { requests }) => count + requests.length, 0);
    const page = await slot.visitor();
    const figures: Figure[] = [];
    const watch = async (name: string, action: () => Promise<unknown>, mostHold = 1) => {
      const before = countRequests();
      const ms = await longestHold(page, action);
      const rows = await page.getByText(/^20\d\d\.\d\d\.\d\d-\d+$/).count();
      // A list that draws just a part of the tags could hold the page up less, so an action must
      // end with all 1,500 in the document.
      assert.equal(rows, tagCount, `${name}: not all tags were drawn`);
      // The second figure carries a count in ms, with a unit of its own; 0.1 of 1,500 tags allows
      // 150 requests.
      figures.push(
        {
          name: `longest time that ${name} holds the page up`,
          ms,
          peer: { name: "what nobody notices", ms: 100 },
          atMost: mostHold,
        },
        {
          name: `${name} asks git servers for`,
          ms: countRequests() - before,
          unit: "answers",
          peer: { name: "one for each tag", ms: tagCount },
          atMost: 0.1,
        },
      );
    };

    await page.goto(archipelago);
    const selector = page.getByRole("button", { name: /^Branch or tag/ });
    await selector.waitFor({ timeout: 60_000 });
    await page.waitForTimeout(3_000);
    await watch("opening the selector of 1,500 tags", () => selector.click());
    const search = page.getByPlaceholder("Find a branch or tag…");
    await watch("searching them and clearing the search", async () => {
      await search.pressSequentially("2021.1", { delay: 50 });
      // Clearing is part of the action, since the check afterwards expects the full list again.
      await search.fill("");
    });

    await page.goto(`${archipelago}/tags`);
    await page.getByRole("heading", { name: "Tags" }).waitFor();
    const scroll = async () => {
      for (let i = 0; i < 40; i++) {
        await page.mouse.wheel(0, 2_000);
        await page.waitForTimeout(30);
      }
    };
    await watch("scrolling through their page", scroll, 2); // what CI says of 1,500 commits comes at once
    await slot.leave();
    return figures;
  } finally {
    await slot.close();
  }
}
