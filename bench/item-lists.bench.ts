/*
 * Measures in a real browser how a list of thousands of issues behaves: how soon its first rows
 * show after a reload, and how long each way of searching, filtering and scrolling blocks the
 * page. Both projects are opened while the relays still answer; then the relays go down, so the
 * reloads depend on what the browser has kept. The reload of the large project is set against that
 * of a small one, the actions against fixed limits in milliseconds.
 */
import type { Page } from "playwright-core";
import { BrowserSlot } from "../e2e/browser-slot";
import { person } from "../world/people";
import { addAnthill, issueCount } from "./anthill";
import type { Figure } from "./figure";
import { longestHold } from "./page-hold";

/**
 * Two of three issues are open, rounded down: 5,000 issues give 3,333. The checkbox has to show
 * this number before the list counts as complete.
 */
const openIssues = Math.floor((issueCount * 2) / 3);
const smallProject = `/${person("ada").npub}/hedgerow`;

/** From a reload until the first issues show. */
async function timeReload(page: Page, path: string): Promise<number> {
  const times: number[] = [];
  for (let turn = 0; turn < 3; turn++) {
    // Waiting only for the commit lets the polling below start while the page is still loading.
    await page.goto(`${path}/issues`, { waitUntil: "commit" });
    const time = await page.evaluate(
      () =>
        new Promise<number>((resolve) => {
          const look = () => {
            // Inside the page, performance.now() counts from the start of the navigation, so the
            // time it took to get here is included. Looking once per frame finds the rows soon
            // after they are there.
            if (document.querySelector("main section li")) resolve(performance.now());
            else requestAnimationFrame(look);
          };
          look();
        }),
    );
    times.push(time);
    await page.waitForTimeout(1_000);
  }
  // The fastest turn is the one least disturbed by other work on the machine.
  return Math.min(...times);
}

/** Looking for one of 5,000 issues. */
export async function measure(): Promise<Figure[]> {
  const slot = await BrowserSlot.open();
  try {
    const world = await slot.enter();
    const { path } = addAnthill(world);
    const page = await slot.visitor();
    const allListed = () =>
      page.getByRole("checkbox", { name: new RegExp(`^Open ?${openIssues}`) }).waitFor({ timeout: 120_000 });
    await page.goto(`${smallProject}/issues`);
    await page.locator("main section li").first().waitFor();
    await page.goto(`${path}/issues`);
    await allListed();
    await page.waitForTimeout(5_000);

    // This must come after both lists have loaded, or the browser would have nothing to show from.
    for (const relay of world.relays) relay.down = true;
    const small = await timeReload(page, smallProject);
    const large = await timeReload(page, path);
    await allListed();
    await page.waitForTimeout(3_000);

    const search = page.getByRole("searchbox", { name: /^Search issues/ });
    // The order matters, as each action goes on from the state that the one before left: the
    // mistyped words are added to the first search, emptying the box brings the whole list back,
    // and the last typing happens where the scrolling ended.
    const actions: Record<string, [limit: number, action: () => Promise<unknown>]> = {
      "typing what to look for": [50, () => search.pressSequentially("tunnel 123", { delay: 150 })],
      "mistyping it": [50, () => search.pressSequentially(" tunel lsot", { delay: 150 })],
      "going back to all of them": [50, () => search.fill("")],
      "choosing closed ones too": [50, () => page.getByRole("checkbox", { name: /^Closed/ }).click()],
      "scrolling through all of them": [
        100,
        async () => {
          // Wheel events go to whatever is under the pointer, so it has to be over the page's
          // content first. The 200 turns then ask for 320,000 pixels in all.
          await page.mouse.move(600, 500);
          for (let turn = 0; turn < 200; turn++) {
            await page.mouse.wheel(0, 1600);
            await page.waitForTimeout(30);
          }
        },
      ],
      "typing at their end": [50, () => search.pressSequentially("4999", { delay: 150 })],
    };
    const figures: Figure[] = [
      {
        name: "first of 5,000 issues after a reload, with all relays down",
        ms: large,
        peer: { name: "the first of eleven", ms: small },
        atMost: 4,
      },
    ];
    // A busy machine may hold any of them up: the best of three counts.
    const holds = new Map<string, number>();
    for (let turn = 0; turn < 3; turn++) {
      for (const [name, [, action]] of Object.entries(actions)) {
        const hold = await longestHold(page, action);
        holds.set(name, Math.min(hold, holds.get(name) ?? hold));
      }
      // The next turn needs the same start. The click on the closed ones is a toggle, for
      // instance, and would switch them off again if they were still chosen.
      await page.getByRole("button", { name: "Reset" }).click();
      await page.evaluate(() => scrollTo(0, 0));
    }
    for (const [name, [limit]] of Object.entries(actions))
      figures.push({
        name: `longest time that ${name} holds the page up`,
        ms: holds.get(name) ?? Number.NaN,
        peer: { name: "what nobody notices", ms: limit },
        atMost: 1,
      });
    await slot.leave();
    return figures;
  } finally {
    await slot.close();
  }
}
