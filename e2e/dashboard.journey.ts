import type { Page } from "playwright-core";
import { ciCoordinator } from "../world/ci-coordinator";
import { person } from "../world/people";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Journeys } from "./journey";
import { assertNobodyElseHeard, storedText, watchRequests } from "./secrecy";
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

  "what a member of a private service opens from the dashboard is named to nobody, nor on the device":
    async ({ world, visitor }) => {
      const [ada, ben] = [person("ada"), person("ben")];
      const { relay } = world.privateGraspServer;
      const issue = ben.sign({
        kind: 1621,
        content: "Since Tuesday",
        tags: [
          ["a", `30617:${ada.pubkey}:field-notes`],
          ["p", ada.pubkey],
          ["subject", "The gate is locked"],
        ],
      });
      // Its issue is private as well, though nothing says so, and no relay has it any longer.
      const lost = "5e".repeat(32);
      const remark = ada.sign({
        kind: 1111,
        content: "I know",
        tags: [
          ["E", lost],
          ["K", "1621"],
          ["e", lost],
          ["k", "1621"],
        ],
      });
      const closing = ada.sign({
        kind: 1632,
        tags: [
          ["e", lost, "", "root"],
          ["k", "1621"],
        ],
      });
      for (const event of [issue, remark, closing]) relay.publish(event);

      const page = await visitor({ extension: new ExtensionSigner(ada) });
      await signIn(page);
      await page.goto("/");
      const requests = watchRequests(page);
      await panel(page, "Accessible private repositories").getByRole("listitem").first().waitFor();
      const remembered = page.getByRole("link", { name: "After they have set seed" });
      const [tab] = await Promise.all([
        page.context().waitForEvent("page"),
        remembered.click({ modifiers: ["Control"] }),
      ]);
      await tab.waitForURL(/\/field-notes\/issues\//);
      await tab.close();
      const news = panel(page, "Notifications")
        .getByRole("listitem")
        .filter({ hasText: "The gate is locked" });
      await news.getByText("field-notes").and(page.locator(":visible")).waitFor(); // which repository it is about
      await news.getByRole("link").first().click();
      await page.getByText("Since Tuesday").waitFor();
      await page.goto("/");
      await open(page, "field-notes Private repository");
      await rows(page).nth(2).waitFor();
      await page.goto(`/coordinator/${ciCoordinator.npub}`);
      await page.getByRole("link", { name: "hedgerow" }).first().waitFor();
      for (const secret of ["field-notes", lost]) assertNobodyElseHeard(world, requests, secret);
      const stored = await storedText(page);
      assert(!["field-notes", "gate is locked", lost].some((trace) => stored.includes(trace)));
    },
};
