import type { Page } from "playwright-core";

/** Signs the visitor in with the signer extension in their browser, as people do, and stays on the front page. */
export async function signIn(page: Page): Promise<void> {
  await page.goto("/");
  await page.getByRole("button", { name: "Log in", exact: true }).click();
  await page.getByRole("button", { name: "Log in with Extension" }).click();
  // Saving the account takes a moment; a page left before that would forget it.
  await page.waitForFunction(
    () => localStorage.getItem("accounts") && localStorage.getItem("active-account"),
  );
  await page.getByRole("dialog").waitFor({ state: "hidden" });
}
