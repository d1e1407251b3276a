import type { Locator, Page } from "playwright-core";
import type { World } from "../world/world";
import assert from "./assert";
import type { ExtensionSigner } from "./extension-signer";

/** What a journey is given. */
export interface Fixture {
  /** The outside world, of this journey alone. */
  world: World;
  /** Someone new with a browser of their own (no storage shared), on a blank page: `page.goto("/search")`. */
  visitor(options?: VisitorOptions): Promise<Page>;
}

export interface VisitorOptions {
  /** Puts a signer extension (NIP-07) into the browser. */
  extension?: ExtensionSigner;
  phone?: boolean;
  dark?: boolean;
}

/** What a `*.journey.ts` file exports as `journeys`: each by a sentence that says what it shows. */
export type Journeys = Record<string, (fixture: Fixture) => Promise<void>>;

/**
 * Milliseconds that a journey waits for each thing it expects. Where many journeys share few processors, pages take
 * several times as long as on a desk.
 */
export const patience = 60_000;

/** Tries the check again and again until it no longer throws; when patience ends, its last error stands. */
export async function eventually<T>(check: () => T | Promise<T>, timeout = patience): Promise<T> {
  const end = Date.now() + timeout;
  for (;;) {
    try {
      return await check();
    } catch (error) {
      if (Date.now() > end) throw error;
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
  }
}

/** What the page has put on the clipboard, once it is what the pattern says. */
export function copied(page: Page, pattern: RegExp): Promise<string> {
  return eventually(async () => {
    const text = await page.evaluate(() => navigator.clipboard.readText());
    assert.match(text, pattern);
    return text;
  });
}

/**
 * The notice that pops up with just this text. For a second each one stands in the page twice: as people see it, and
 * as it is read out, with its other words around it.
 */
export function notice(page: Page, text: string): Locator {
  return page.getByText(text, { exact: true });
}
