/*
 * Measures the longest hold while somebody scrolls from the newest commits down to the end of a
 * history of 5,000. The wheel keeps turning until the page has that many rows, so the figure
 * covers loading and drawing them as well as scrolling.
 */
import { BrowserSlot } from "../e2e/browser-slot";
import { person } from "../world/people";
import type { Figure } from "./figure";
import { longestHold } from "./page-hold";

const commitCount = 5_000;

/** Scrolls through a whole long history. */
export async function measure(): Promise<Figure[]> {
  const slot = await BrowserSlot.open();
  try {
    await slot.enter();
    const page = await slot.visitor();
    await page.goto(`/${person("grace").npub}/archipelago/commits`);
    const rows = page.getByRole("list", { name: "Commits" }).first().locator("> li");
    await rows.first().waitFor({ timeout: 30_000 });
    // Looking for them by their role would take the page longer than anything of its own.
    const countRows = () =>
      page.evaluate(() => document.querySelectorAll('[aria-label="Commits"] > li').length);
    const hold = await longestHold(page, async () => {
      // The rows have to stay in the document once drawn. A list that drops those scrolled past
      // would never reach the count, and this loop would not end.
      while ((await countRows()) < commitCount) {
        await page.mouse.wheel(0, 3_000);
        await page.waitForTimeout(30);
      }
    });
    await slot.leave();
    return [
      {
        name: `longest time that scrolling through ${commitCount} commits holds the page up`,
        ms: hold,
        peer: { name: "what nobody notices", ms: 100 },
        atMost: 1,
      },
    ];
  } finally {
    await slot.close();
  }
}
