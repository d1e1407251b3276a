import assert from "node:assert/strict";
import type { Page } from "playwright-core";
import { person } from "../world/people";
import { expectAccessible } from "./accessibility";
import { ExtensionSigner } from "./extension-signer";
import type { Journeys } from "./journey";
import { signIn } from "./sign-in";

const [ada, ben, chioma] = [person("ada"), person("ben"), person("chioma")];

const issuesTab = (page: Page) => page.getByRole("link", { name: /^Issues/ });

async function logOut(page: Page): Promise<void> {
  await page.getByRole("button", { name: "Account menu" }).click();
  await page.getByRole("menuitem", { name: "Log out" }).click();
}

async function logInWithKey(page: Page, nsec: string): Promise<void> {
  await page.getByRole("main").getByRole("button", { name: "Log in", exact: true }).click();
  await page.getByRole("button", { name: "Secret Key" }).click();
  await page.getByLabel("Your secret key").fill(nsec);
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Account menu" }).waitFor();
}

export const journeys: Journeys = {
  "a private repository is read by its members, and nobody else learns of it": async ({ world, visitor }) => {
    const { relay } = world.privateGraspServer;
    const secrets = ["field-notes", ...relay.stored.query([{}]).map(({ id }) => id)];
    const link = `/${ada.npub}/${relay.name}/field-notes`; // as members pass it on: it names the service

    const page = await visitor({ extension: new ExtensionSigner(ben) });
    await signIn(page);
    await page.goto(link);
    await page.getByText("Private", { exact: true }).waitFor();
    await page.getByRole("link", { name: "places.md" }).waitFor();
    await issuesTab(page).filter({ hasText: "1" }).waitFor();
    await expectAccessible(page);
    for (const other of world.relays) {
      if (other === relay) continue;
      const betrayed = secrets.filter((secret) => other.heard(secret));
      assert.deepEqual(betrayed, [], `${other.name} was told of it`);
    }

    await logOut(page);
    await page.getByText("Log in to open this private repository.").waitFor();
    assert.equal(await page.getByText("places.md").count(), 0);
    await logInWithKey(page, chioma.nsec);
    await page.getByRole("heading", { name: "Private repository unavailable" }).waitFor();
    assert.equal(await issuesTab(page).innerText(), "Issues");
    assert.equal(await page.getByText("places.md").count(), 0);
  },
};
