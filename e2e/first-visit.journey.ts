import assert from "node:assert/strict";
import { expectAccessible } from "./accessibility";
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
};
