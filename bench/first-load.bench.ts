import { readFile } from "node:fs/promises";
import { gzipSync } from "node:zlib";
import { BrowserSlot, builtClient } from "../e2e/browser-slot";
import type { Figure } from "./figure";

const allowedKilobytes = 300;

/** What somebody has to fetch before the front page shows its repositories, in the built client (`npm run build`). */
export async function measure(): Promise<Figure[]> {
  const slot = await BrowserSlot.open();
  try {
    await slot.enter();
    const page = await slot.visitor();
    // What is fetched ahead once the browser has nothing else to do isn't waited for.
    await page.addInitScript(() => {
      window.requestIdleCallback = () => 0;
    });
    const files = new Set<string>();
    page.on("request", (request) => {
      const { pathname } = new URL(request.url());
      if (/\.(js|css|wasm)$/.test(pathname)) files.add(pathname);
    });
    await page.goto("/");
    await page
      .getByRole("region", { name: "Recently created repositories" })
      .getByRole("link")
      .nth(5)
      .waitFor();
    const sizes = await Promise.all(
      [...files].map(async (file) => gzipSync(await readFile(builtClient + file)).length),
    );
    await slot.leave();
    const kilobytes = Math.round(sizes.reduce((sum, size) => sum + size, 0) / 1000);
    return [
      {
        name: `compressed code of a first visit, ${files.size} files`,
        ms: kilobytes,
        unit: "kB",
        peer: { name: `${allowedKilobytes} kB`, ms: allowedKilobytes },
        atMost: 1,
      },
    ];
  } finally {
    await slot.close();
  }
}
