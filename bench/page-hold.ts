import type { Page } from "playwright-core";

/** The longest time for which the page could answer nobody, from the action on until it has come to rest. */
export async function longestHold(page: Page, action: () => Promise<unknown>): Promise<number> {
  await page.evaluate(() => {
    const tasks: number[] = [0];
    new PerformanceObserver((list) => {
      tasks.push(...list.getEntries().map(({ duration }) => duration));
    }).observe({ type: "longtask" });
    Object.assign(window, { tasks });
  });
  await action();
  await page.waitForTimeout(5_000);
  return page.evaluate(() => Math.max(...(window as unknown as { tasks: number[] }).tasks));
}

/** What it takes the browser to lay out the text as it is. */
export function timePlainLayout(page: Page, text: string): Promise<number> {
  return page.evaluate((content) => {
    const box = document.createElement("pre");
    box.style.cssText = "white-space: pre-wrap; overflow-wrap: anywhere";
    box.textContent = content;
    const start = performance.now();
    document.body.append(box);
    box.getBoundingClientRect();
    const time = performance.now() - start;
    box.remove();
    return time;
  }, text);
}
