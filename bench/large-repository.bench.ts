/*
 * Measures the longest task that blocks the page while it loads a repository with very many issues
 * and pull requests. One browser page makes both visits, so the second can use what the first has
 * left behind. A visit ends when both tabs show the number of open items that is worked out here
 * beforehand.
 */
import type { Page } from "playwright-core";
import { BrowserSlot } from "../e2e/browser-slot";
import { addAnthill, issueCount, prCount } from "./anthill";
import type { Figure } from "./figure";
import { longestHold } from "./page-hold";

/** Opens the repository's issues, and waits until both tabs tell how many are open. */
async function openIssues(page: Page, path: string, counts: readonly number[]): Promise<void> {
  await page.goto(path);
  // Looking for elements by their role would count as the page's own work.
  const areCounted = (wanted: readonly number[]) => {
    const texts = [...document.querySelectorAll("a")].map(({ textContent }) => textContent);
    return ["Issues", "PRs"].every((tab, i) =>
      texts.some((text) => text.startsWith(tab) && text.includes(String(wanted[i]))),
    );
  };
  await page.waitForFunction(areCounted, counts, { polling: 250, timeout: 120_000 });
}

export async function measure(): Promise<Figure[]> {
  const slot = await BrowserSlot.open();
  try {
    const world = await slot.enter();
    const path = `${addAnthill(world).path}/issues`;
    // Each third item is not open, counted through issues and pull requests in one sequence. With
    // 5,000 issues, 3,333 are open, and the first pull request has number 5,000, which leaves 2
    // and so is open as well.
    const isOpen = (_: unknown, i: number) => i % 3 !== 0;
    const roots = Array.from({ length: issueCount + prCount }, isOpen);
    const counts = [roots.slice(0, issueCount), roots.slice(issueCount)].map((o) => o.filter(Boolean).length);
    const page = await slot.visitor();
    const visits = ["first", "second"];
    const figures: Figure[] = [];
    for (const visit of visits) {
      figures.push({
        name: `longest task while ${issueCount} issues and ${prCount} pull requests load, ${visit} visit`,
        ms: await longestHold(page, () => openIssues(page, path, counts)),
        peer: { name: "what nobody notices", ms: 100 },
        atMost: 1,
      });
    }
    await slot.leave();
    return figures;
  } finally {
    await slot.close();
  }
}
