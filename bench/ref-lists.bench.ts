import type { Page } from "playwright-core";
import { BrowserSlot } from "../e2e/browser-slot";
import { person } from "../world/people";
import type { Figure } from "./figure";
import { longestHold } from "./page-hold";

const archipelago = `/${person("grace").npub}/archipelago`;
const unnoticed = { name: "what nobody notices", ms: 100 };

/** Means something on a quiet machine only: a task that has to wait for its turn takes longer. */
export async function measure(): Promise<Figure[]> {
  const slot = await BrowserSlot.open();
  try {
    const world = await slot.enter();
    const gitRequests = () =>
      [world.gitHost, ...world.graspServers.map(({ git }) => git)].reduce(
        (count, { requests }) => count + requests.length,
        0,
      );
    const page: Page = await slot.visitor();
    await page.goto(archipelago);
    const selector = page.getByRole("button", { name: /^Branch or tag/ });
    await selector.click({ timeout: 60_000 });
    await page.keyboard.press("Escape");
    await page.waitForTimeout(3_000);

    const figures: Figure[] = [];
    const hold = async (name: string, action: () => Promise<unknown>) => {
      const before = gitRequests();
      figures.push({
        name: `longest time that ${name} holds the page up`,
        ms: await longestHold(page, action),
        peer: unnoticed,
      });
      figures.push({
        name: `requests to git servers when ${name}`,
        ms: gitRequests() - before,
        unit: "requests",
        peer: { name: "one for each tag", ms: 1_500 },
        atMost: 0.1,
      });
    };
    await hold("opening the selector of 1,500 tags", () => selector.click());
    const search = page.getByPlaceholder("Find a branch or tag…");
    await hold("searching them", () => search.pressSequentially("2019.1", { delay: 50 }));
    await hold("clearing the search", () => search.fill(""));
    await page.keyboard.press("Escape");
    await page.goto(`${archipelago}/branches`);
    await page.getByRole("heading", { name: "Branches" }).waitFor();
    await page.waitForTimeout(3_000);
    await hold("listing 1,500 tags", async () => {
      await page.evaluate((path) => {
        history.pushState({}, "", path);
        dispatchEvent(new PopStateEvent("popstate", { state: {} }));
      }, `${archipelago}/tags`);
      await page.getByRole("heading", { name: "Tags" }).waitFor();
    });
    await hold("scrolling through them", async () => {
      for (let i = 0; i < 40; i++) {
        await page.mouse.wheel(0, 2_000);
        await page.waitForTimeout(30);
      }
    });
    await slot.leave();
    return figures;
  } finally {
    await slot.close();
  }
}
