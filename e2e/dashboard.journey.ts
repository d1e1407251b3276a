import type { Page } from "playwright-core";
import { person } from "../world/people";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Journeys } from "./journey";
import { assertNobodyElseHeard, storedText } from "./secrecy";
import { signIn } from "./sign-in";

const chioma = person("chioma");

const panel = (page: Page, heading: string) =>
  page.locator("section", { has: page.getByRole("heading", { name: heading }) });

const rows = (page: Page) => panel(page, "My repositories").getByRole("listitem");

async function expectFirst(page: Page, repository: string): Promise<void> {
  await eventually(async () => {
    assert.equal(await rows(page).count(), 3);
    assert.equal(await rows(page).first().textContent(), repository);
  });
}

async function open(page: Page, repository: string): Promise<void> {
  await panel(page, "My repositories").getByRole("link", { name: repository, exact: true }).click();
  await page.getByRole("navigation", { name: "Pages of the repository" }).waitFor();
  await page.goto("/");
}

export const journeys: Journeys = {
  "repositories that somebody opens often come first, on all their devices": async ({ visitor }) => {
    const desk = await visitor({ extension: new ExtensionSigner(chioma) });
    await signIn(desk);
    await desk.goto("/");
    await rows(desk).nth(2).waitFor();
    await expectAccessible(desk);
    await open(desk, "kettle");
    await expectFirst(desk, "kettle");
    await open(desk, "hedgerow");
    await open(desk, "hedgerow");
    await expectFirst(desk, "hedgerow");

    const phone = await visitor({ extension: new ExtensionSigner(chioma), phone: true });
    await signIn(phone);
    await phone.goto("/");
    await desk.getByRole("button", { name: "Sync across devices" }).click();
    await expectFirst(phone, "hedgerow");
  },

  "a private repository opened from the dashboard is named to nobody, nor on the device": async ({
    world,
    visitor,
  }) => {
    const page = await visitor({ extension: new ExtensionSigner(person("ada")) });
    await signIn(page);
    await page.goto("/");
    await panel(page, "Accessible private repositories").getByRole("listitem").first().waitFor();
    await open(page, "field-notes Private repository");
    await rows(page).nth(2).waitFor();
    assertNobodyElseHeard(world);
    assert(!(await storedText(page)).includes("field-notes"));
  },
};
