import type { Page } from "playwright-core";
import type { RemoteSigner } from "../world/remote-signer";

/** Signs the visitor in with the signer extension in their browser, as people do, and stays on the front page. */
export async function signIn(page: Page): Promise<void> {
  await page.goto("/");
  await page.getByRole("button", { name: "Log in", exact: true }).click();
  await page.getByRole("button", { name: "Log in with Extension" }).click();
  await isSaved(page);
}

/** The same with a signer app on another device, whose address the visitor pastes. */
export async function signInRemotely(page: Page, signer: RemoteSigner): Promise<void> {
  await page.goto("/");
  await page.getByRole("button", { name: "Log in", exact: true }).click();
  await page.getByRole("button", { name: "Remote Signer" }).click();
  await page.getByRole("button", { name: "Enter bunker URI manually" }).click();
  await page.getByLabel("Bunker URI").fill(signer.bunkerUri);
  await page.getByRole("button", { name: "Connect", exact: true }).click();
  await isSaved(page);
}

async function isSaved(page: Page): Promise<void> {
  // Saving the account takes a moment; a page left before that would forget it.
  await page.waitForFunction(
    () => localStorage.getItem("accounts") && localStorage.getItem("active-account"),
  );
  await page.getByRole("dialog").waitFor({ state: "hidden" });
}
