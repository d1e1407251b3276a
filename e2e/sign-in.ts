import type { Page } from "playwright-core";
import type { RemoteSigner } from "../world/remote-signer";

/** Signs the visitor in with the signer extension in their browser, as people do, and stays on the front page. */
export async function signIn(page: Page): Promise<void> {
  await page.goto("/");
  await page.getByRole("button", { name: "Log in", exact: true }).click();
  await page.getByRole("button", { name: "Log in with Extension" }).click();
  await isSignedIn(page);
}

/** The same with a signer app on another device, whose address the visitor pastes. */
export async function signInRemotely(page: Page, signer: RemoteSigner): Promise<void> {
  await page.goto("/");
  await page.getByRole("button", { name: "Log in", exact: true }).click();
  await page.getByRole("button", { name: "Remote Signer" }).click();
  await page.getByRole("button", { name: "Enter bunker URI manually" }).click();
  await page.getByLabel("Bunker URI").fill(signer.bunkerUri);
  await page.getByRole("button", { name: "Connect", exact: true }).click();
  await isSignedIn(page);
}

/** The dialog stays until the account is saved, and the page may be left. */
async function isSignedIn(page: Page): Promise<void> {
  await page.getByRole("dialog").waitFor({ state: "hidden" });
}
