import { expectAccessible } from "./accessibility";
import assert from "./assert";
import type { Journeys } from "./journey";

export const journeys: Journeys = {
  "the front page opens without an error": async ({ visitor }) => {
    const page = await visitor();
    const errors: string[] = [];
    page.on("console", (message) => message.type() === "error" && errors.push(message.text()));
    await page.goto("/");
    await page.getByRole("heading", { level: 1 }).waitFor();
    await expectAccessible(page);
    assert.deepEqual(errors, []);
  },

  "the client opens where site data is blocked, and where databases never answer": async ({ visitor }) => {
    const blocked = await visitor();
    await blocked.addInitScript(() => {
      Object.defineProperty(window, "localStorage", {
        get: () => {
          throw new DOMException("Access is denied for this document.", "SecurityError");
        },
      });
    });
    await blocked.goto("/");
    await blocked.getByRole("heading", { level: 1 }).waitFor();

    const silent = await visitor();
    await silent.addInitScript(() => {
      IDBFactory.prototype.open = () => new EventTarget() as IDBOpenDBRequest;
    });
    await silent.goto("/");
    await silent.getByRole("heading", { level: 1 }).waitFor();
  },

  "who works by keyboard gets back to where a dialog was opened, and a press closes it, too": async ({
    visitor,
  }) => {
    const page = await visitor();
    const focused = () => page.evaluate(() => document.activeElement?.textContent ?? "");
    await page.goto("/");
    const signUp = page.getByRole("banner").getByRole("button", { name: "Sign up" });
    await signUp.focus();
    await page.keyboard.press("Enter");
    await page.getByRole("dialog").waitFor();
    await page.keyboard.press("Escape");
    await page.getByRole("dialog").waitFor({ state: "detached" });
    assert.equal(await focused(), "Sign up");

    await signUp.click();
    await page.getByRole("dialog").getByRole("button", { name: "Close" }).click();
    await page.getByRole("dialog").waitFor({ state: "detached" });

    await page.setViewportSize({ width: 390, height: 844 });
    const search = page.getByRole("banner").getByRole("button", { name: "Search repositories" });
    await search.press("Enter");
    await page.getByRole("button", { name: "Close search" }).press("Enter");
    await search.and(page.locator(":focus")).waitFor();
  },
};
