/*
 * Measures the search page on a device that knows 2,000 people and 5,000 repositories: how long
 * opening it and typing a query block the page, and how fast one more letter narrows the list. The
 * events go into IndexedDB once, after the search page has shown its first content; each turn then
 * loads another page afresh and enters the search by its link. Each figure takes its best time on
 * its own, so the three can come from different turns.
 */
import type { Page } from "playwright-core";
import { BrowserSlot } from "../e2e/browser-slot";
import type { Figure } from "./figure";
import { longestHold } from "./page-hold";
import { pubkeyOf, rememberEvents } from "./remembered-events";

const knownPeople = 2000;
const knownRepositories = 5000;

const people = Array.from({ length: knownPeople }, (_, i) => ({
  kind: 0,
  pubkey: pubkeyOf(i),
  content: JSON.stringify({ name: `ant${i}`, display_name: `Ant ${i}`, about: "Busy. ".repeat(20) }),
}));
const repositories = Array.from({ length: knownRepositories }, (_, i) => {
  // Owners repeat after 2,000, so people 0 to 999 have three repositories and the others two;
  // tunnel-4999 belongs to ant999.
  const pubkey = pubkeyOf(i % knownPeople);
  const identifier = `tunnel-${i}`;
  return {
    kind: 30617,
    pubkey,
    identifier,
    created_at: 1_700_000_000 + i,
    tags: [
      ["d", identifier],
      ["name", `Tunnel ${i}`],
      ["description", "A way through the hill. ".repeat(10)],
      ["maintainers", pubkey],
    ],
  };
});

/** Milliseconds from a letter that narrows the list down to one repository until that one shows. */
async function timeToAnswer(page: Page): Promise<number> {
  // Eleven repository names begin like this, 499 and 4990 to 4999; the 8 typed later leaves just
  // Tunnel 4998.
  await page.keyboard.type("tunnel 499");
  await page.waitForTimeout(2000);
  await page.evaluate(() => {
    const times = { typed: 0, shown: 0 };
    Object.assign(window, { times });
    addEventListener("input", () => {
      times.typed = performance.now();
    });
    // Both times come from the page's own clock, so the way from this process to the browser isn't
    // counted. The ||= keeps the first moment at which the list holds one entry.
    new MutationObserver(() => {
      if (document.querySelectorAll("main li").length === 1) times.shown ||= performance.now();
    }).observe(document.body, { childList: true, subtree: true });
  });
  await page.keyboard.type("8");
  await page.waitForTimeout(2000);
  return page.evaluate(() => {
    const { times } = window as unknown as { times: { typed: number; shown: number } };
    return times.shown - times.typed;
  });
}

/** Searching where 5,000 repositories and 2,000 people are known. */
export async function measure(): Promise<Figure[]> {
  const slot = await BrowserSlot.open();
  try {
    await slot.enter();
    const page = await slot.visitor();
    await page.goto("/search");
    await page.getByRole("link", { name: "kettle" }).waitFor();
    await rememberEvents(page, [...people, ...repositories]);
    const turns: { opening: number; typing: number; answer: number }[] = [];
    for (let turn = 0; turn < 3; turn++) {
      await page.goto("/about");
      await page.waitForLoadState("networkidle");
      const opening = await longestHold(page, () => page.locator('a[href="/search"]').first().click());
      await page.getByRole("main").getByRole("listitem").nth(19).waitFor();
      await page.waitForTimeout(2000); // it reads what the device knows
      const typing = await longestHold(page, () => page.keyboard.type("ant 1 tunnel 4999", { delay: 60 }));
      // fill also focuses the search box, so the keys that timeToAnswer types land there.
      await page.getByRole("main").getByRole("searchbox").fill("");
      await page.waitForTimeout(2000);
      turns.push({ opening, typing, answer: await timeToAnswer(page) });
    }
    await slot.leave();
    const best = (figure: "opening" | "typing" | "answer") => Math.min(...turns.map((turn) => turn[figure]));
    const unnoticed = { name: "what nobody notices", ms: 50 };
    return [
      {
        name: "longest time that opening the search holds the page up",
        ms: best("opening"),
        peer: unnoticed,
        atMost: 1,
      },
      {
        name: "longest time that typing a query holds the page up",
        ms: best("typing"),
        peer: unnoticed,
        atMost: 1,
      },
      { name: "from a letter to what it finds", ms: best("answer"), peer: unnoticed, atMost: 2 },
    ];
  } finally {
    await slot.close();
  }
}
