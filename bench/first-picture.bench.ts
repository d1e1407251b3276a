/*
 * Measures whether many stored deletions delay the first picture of a returning visitor. Two pages
 * are opened, and one gets 5,000 deletions written into the client's own database. Both are then
 * reloaded in turn, and the shortest time of each is compared. The time is noted inside the page
 * by a script that runs before the client's code on each load.
 */
import type { Page } from "playwright-core";
import { BrowserSlot } from "../e2e/browser-slot";
import { person } from "../world/people";
import type { Figure } from "./figure";

const deletionCount = 5_000;
const visits = 12;

/** Puts deletions where an earlier visit would have left them (src/device/local-event-cache.ts). */
async function storeDeletions(page: Page): Promise<void> {
  const now = Math.floor(Date.now() / 1000);
  // Each deletion names an id of its own: number 4,999 is 1387 in hex, filled up with zeros to 64
  // digits.
  const events = Array.from({ length: deletionCount }, (_, number) =>
    person("ada").sign({
      kind: 5,
      created_at: now - number,
      tags: [["e", number.toString(16).padStart(64, "0")]],
    }),
  );
  await page.evaluate(async (text) => {
    const done = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve, reject) => {
        request.onsuccess = () => resolve(request.result);
        request.onerror = () => reject(request.error);
      });
    // No version is given, so the database is opened as it is. The client must have created it and
    // its store on an earlier visit, or the transaction below would throw.
    const database = await done(indexedDB.open("brambleport-events"));
    // All events go in as one record, their JSON joined by commas without brackets around it.
    await done(database.transaction("deletions", "readwrite").objectStore("deletions").add(text));
    database.close();
  }, events.map((event) => JSON.stringify(event)).join());
}

/** Milliseconds from the start of a visit to the first picture that the client itself draws. */
async function timeFirstPicture(page: Page): Promise<number> {
  // A reload gives the page a new window and runs the init script again, so an earlier time can't
  // be read by mistake.
  await page.reload();
  await page.locator("main").first().waitFor({ state: "attached" });
  return page.evaluate(() => (window as unknown as { firstPicture: number }).firstPicture);
}

async function openPage(slot: BrowserSlot): Promise<Page> {
  const page = await slot.visitor();
  await page.addInitScript(() => {
    // The observer notes the time at the change that brings in the main element, not when the test
    // gets round to asking.
    const observer = new MutationObserver(() => {
      if (!document.querySelector("main")) return;
      observer.disconnect();
      Object.assign(window, { firstPicture: performance.now() });
    });
    observer.observe(document, { childList: true, subtree: true });
  });
  await page.goto("/");
  await page.locator("main").first().waitFor({ state: "attached" });
  return page;
}

export async function measure(): Promise<Figure[]> {
  const slot = await BrowserSlot.open();
  try {
    await slot.enter();
    const [none, many] = [await openPage(slot), await openPage(slot)];
    await storeDeletions(many);
    const times = { none: Number.POSITIVE_INFINITY, many: Number.POSITIVE_INFINITY };
    // The pages take turns, so that a slow spell of the machine falls on both.
    for (let visit = 0; visit < visits; visit += 1) {
      times.none = Math.min(times.none, await timeFirstPicture(none));
      times.many = Math.min(times.many, await timeFirstPicture(many));
    }
    await slot.leave();
    return [
      {
        name: `first picture with ${deletionCount} deletions on the device`,
        ms: times.many,
        peer: { name: "with none", ms: times.none },
        atMost: 1.3,
      },
    ];
  } finally {
    await slot.close();
  }
}
