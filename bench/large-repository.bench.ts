import type { Page } from "playwright-core";
import { BrowserSlot } from "../e2e/browser-slot";
import { addAnthill, issueCount, prCount } from "./anthill";
import type { Figure } from "./figure";

/** Opens the repository's issues, waits until both tabs tell how many are open, and gives the longest task on the way. */
async function timeLongestTask(page: Page, path: string, counts: number[]): Promise<number> {
  await page.addInitScript(() => {
    const longTasks: number[] = [];
    Object.assign(window, { longTasks });
    const observer = new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) longTasks.push(duration);
    });
    observer.observe({ type: "longtask" });
  });
  await page.goto(path);
  const tabs = page.getByRole("link", { name: /^(Issues|PRs)/ });
  for (const [i, count] of counts.entries())
    await tabs
      .nth(i)
      .filter({ hasText: String(count) })
      .waitFor({ timeout: 120_000 });
  return page.evaluate(() => Math.max(0, ...(window as unknown as { longTasks: number[] }).longTasks));
}

/** Means something on a quiet machine only: a task that has to wait for its turn takes longer. */
export async function measure(): Promise<Figure[]> {
  const slot = await BrowserSlot.open();
  try {
    const world = await slot.enter();
    const path = `${addAnthill(world).path}/issues`;
    const isOpen = (_: unknown, i: number) => i % 3 !== 0;
    const roots = Array.from({ length: issueCount + prCount }, isOpen);
    const counts = [roots.slice(0, issueCount), roots.slice(issueCount)].map((o) => o.filter(Boolean).length);
    const page = await slot.visitor();
    const visits = ["first", "second"];
    const figures: Figure[] = [];
    for (const visit of visits) {
      figures.push({
        name: `longest task while ${issueCount} issues and ${prCount} pull requests load, ${visit} visit`,
        ms: await timeLongestTask(page, path, counts),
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
