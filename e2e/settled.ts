import type { Page } from "playwright-core";

/** Waits until nothing has changed on the page for a while; some pages never rest, so not for ever. */
export async function settled(page: Page): Promise<void> {
  await page.evaluate(
    () =>
      new Promise<void>((resolve) => {
        const limit = setTimeout(resolve, 10_000);
        let quiet = setTimeout(resolve, 1500);
        new MutationObserver(() => {
          clearTimeout(quiet);
          quiet = setTimeout(() => {
            clearTimeout(limit);
            resolve();
          }, 1500);
        }).observe(document, { subtree: true, childList: true, attributes: true, characterData: true });
      }),
  );
}
