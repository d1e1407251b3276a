/*
 * Measures how soon the content of five kinds of page is drawn, on a first and on a second visit,
 * over a fast and a slow line. Each time is set against a plain copy of the same page, served
 * without scripts by the same host. The copy is taken from a regular visitor's page once it has
 * settled, and must be in the map before anybody opens its address. Medians of five visits become
 * the figures, twenty in all.
 */
import type { Page } from "playwright-core";
import { BrowserSlot, builtClient } from "../e2e/browser-slot";
import { settled } from "../e2e/settled";
import { answer } from "../world/host";
import { StaticSite } from "../world/static-site";
import type { Figure } from "./figure";
import { addLargeProject, changedFiles, longFile } from "./large-project";

const visits = 5;
/** A plain page needs no code, which a first visit fetches and a second one only starts. */
const atMost = { first: 5, second: 4.5 };

/**
 * Throughput is in bytes per second, so 20 Mbit/s becomes 2,500,000; -1 sets no limit.
 */
const lines = [
  { name: "loopback", latency: 0, throughput: -1 },
  { name: "80 ms, 20 Mbit/s", latency: 80, throughput: 20_000_000 / 8 },
];

/** Milliseconds from opening the address until all texts are drawn. */
async function timeSight(page: Page, address: string, texts: readonly string[]): Promise<number> {
  // Waiting only for the commit lets the search below begin while the page is still loading. The
  // clock of the page starts with the navigation, so the time up to here is counted too.
  await page.goto(address, { waitUntil: "commit" });
  return page.evaluate(
    (wanted) =>
      new Promise<number>((resolve) => {
        const look = () => {
          // The body may not exist yet in the first frames, and then the empty text sends the
          // search on to the next frame.
          const text = document.body?.textContent ?? "";
          if (!wanted.every((part) => text.includes(part))) {
            requestAnimationFrame(look);
            return;
          }
          const { port1, port2 } = new MessageChannel(); // heard once this frame is drawn
          port1.onmessage = () => resolve(performance.now());
          port2.postMessage(undefined);
        };
        requestAnimationFrame(look);
      }),
    texts,
  );
}

/** The page as it stands, without the code that made it. */
function copyAsPlainPage(page: Page): Promise<string> {
  return page.evaluate(() => {
    // The copy is changed, never the live page, which its visitor goes on using for the second
    // visits.
    const copy = document.documentElement.cloneNode(true) as HTMLElement;
    for (const code of copy.querySelectorAll("script, link[rel=modulepreload]")) code.remove();
    return `<!doctype html>${copy.outerHTML}`;
  });
}

function median(times: readonly number[]): number {
  // Sorting makes a new array. Of five times the one at index 2 counts; of none, the result is not
  // a number.
  return times.toSorted((a, b) => a - b)[times.length >> 1] ?? Number.NaN;
}

/** How soon people see what an address names, in the built client (`npm run build`). */
export async function measure(): Promise<Figure[]> {
  const slot = await BrowserSlot.open();
  try {
    const world = await slot.enter();
    const { path, head } = await addLargeProject(world);
    const folder = longFile.path.slice(0, longFile.path.lastIndexOf("/"));
    const sights = [
      { name: "front page", address: path, texts: ["tsconfig.json", "before the first blast"] },
      { name: "folder", address: `${path}/tree/main/${folder}`, texts: ["winch.ts"] },
      {
        name: `file of ${longFile.lines} lines`,
        address: `${path}/tree/main/${longFile.path}`,
        texts: ["hook35 = (load"],
      },
      { name: "latest commits", address: `${path}/commits`, texts: ["round 4999", "round 4960"] },
      {
        name: `commit with ${changedFiles} files`,
        address: `${path}/commit/${head}`,
        texts: [`Showing ${changedFiles} changed files`],
      },
    ];

    // Filled while the measurement runs; the handler below looks here first and leaves whatever it
    // doesn't find to the built client.
    const plainPages = new Map<string, string>();
    const client = new StaticSite(builtClient);
    world.add(world.services.PRODUCT_WEB_URL, {
      request(request, response) {
        const plain = plainPages.get(request.url ?? "");
        return plain === undefined
          ? client.request(request, response)
          : answer(response, 200, plain, { "content-type": "text/html; charset=utf-8" });
      },
    });

    const figures: Figure[] = [];
    for (const { name: line, latency, throughput } of lines) {
      const newVisitor = async () => {
        const page = await slot.visitor();
        // The line is set for this page before it opens anything, so that even the first request
        // is slowed.
        const session = await page.context().newCDPSession(page);
        await session.send("Network.emulateNetworkConditions", {
          offline: false,
          latency,
          downloadThroughput: throughput,
          uploadThroughput: throughput,
        });
        return page;
      };
      for (const { name, address, texts } of sights) {
        const times = { first: [] as number[], second: [] as number[] };
        const plain = { first: [] as number[], second: [] as number[] };
        const plainAddress = `/plain${address}`;
        const regular = await newVisitor();
        // This visit is not counted. It fills the visitor's cache, so that the later ones are
        // second visits, and gives the page to copy.
        await timeSight(regular, address, texts);
        // Copied too early, the plain page would lack whatever arrives after the wanted texts.
        await settled(regular);
        plainPages.set(plainAddress, await copyAsPlainPage(regular));
        for (let visit = 0; visit < visits; visit++) {
          times.second.push(await timeSight(regular, address, texts));
          // Both are new in each round, because a first visit can be had only once from a browser
          // context.
          const [visitor, plainVisitor] = [await newVisitor(), await newVisitor()];
          times.first.push(await timeSight(visitor, address, texts));
          // Closed before the plain page is timed, so that it can't take any of the machine's time
          // from it.
          await visitor.context().close();
          plain.first.push(await timeSight(plainVisitor, plainAddress, texts));
          // The same visitor again, now with whatever the browser kept from the visit just before.
          plain.second.push(await timeSight(plainVisitor, plainAddress, texts));
          await plainVisitor.context().close();
        }
        await regular.context().close();
        // A median of 900 ms beside a plain one of 200 ms is a ratio of 4.5, just within the limit
        // for a second visit.
        for (const visit of ["first", "second"] as const) {
          figures.push({
            name: `${name}, ${visit} visit, ${line}`,
            ms: median(times[visit]),
            peer: { name: "as a plain page", ms: median(plain[visit]) },
            atMost: atMost[visit],
          });
        }
      }
    }
    await slot.leave();
    return figures;
  } finally {
    await slot.close();
  }
}
