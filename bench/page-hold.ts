import type { Page } from "playwright-core";

interface TraceEvent {
  name: string;
  pid: number;
  tid: number;
  /** Microseconds for which a processor was at it. */
  tdur?: number;
  args: { name?: string };
}

/**
 * The longest time for which the page could answer nobody, from the action on until it has come to rest. What other
 * programs take of the processors meanwhile doesn't count.
 */
export async function longestHold(page: Page, action: () => Promise<unknown>): Promise<number> {
  const browser = page.context().browser();
  if (!browser) throw new Error("The page has no browser");
  await browser.startTracing(page, { categories: ["toplevel"] });
  await action();
  await page.waitForTimeout(5_000);
  const { traceEvents }: { traceEvents: TraceEvent[] } = JSON.parse(String(await browser.stopTracing()));
  const threadOf = ({ pid, tid }: TraceEvent) => `${pid} ${tid}`;
  const pages = new Set(
    traceEvents
      .filter(({ name, args }) => name === "thread_name" && args.name === "CrRendererMain")
      .map(threadOf),
  );
  const tasks = traceEvents.filter((event) => event.tdur !== undefined && pages.has(threadOf(event)));
  if (tasks.length === 0) throw new Error("The browser told of no tasks");
  return tasks.reduce((longest, { tdur = 0 }) => Math.max(longest, tdur), 0) / 1000;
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
