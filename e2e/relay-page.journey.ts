import { ciCoordinator } from "../world/ci-coordinator";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import type { Journeys } from "./journey";

export const journeys: Journeys = {
  "a relay's page tells what it holds and whom it takes, and names only a coordinator that is its own":
    async ({ world, visitor }) => {
      const page = await visitor();
      const domain = new URL(world.origin("windrow")).hostname;
      await page.goto(`/relay/${domain}`);
      await page.getByRole("heading", { name: "GRASP service" }).waitFor();
      await page.getByRole("link", { name: "CI coordinator" }).waitFor();
      await expectAccessible(page);

      // Its domain doesn't confirm the key that it claims, and it won't count.
      const boaster = world.relay("wss://boaster.example");
      boaster.conduct.information = {
        pubkey: ciCoordinator.pubkey,
        repo_acceptance_criteria: "Ask me first",
      };
      boaster.conduct.refuseRequest = () => "error: too tired";
      await page.goto("/relay/boaster.example");
      await page.getByRole("heading", { name: "Relay service" }).waitFor();
      await page.getByText("Published policy: Ask me first").waitFor();
      await page.getByText("Unavailable").first().waitFor();
      assert.equal(await page.getByRole("link", { name: "CI coordinator" }).count(), 0);
      boaster.conduct.refuseRequest = undefined;
      const counts = page.getByRole("region", { name: "Relay service" });
      await counts.getByRole("button", { name: "Retry now" }).click();
      await page.getByText("Unavailable").first().waitFor({ state: "detached" });

      await page.goto("/relay/%20%20");
      await page.getByRole("heading", { name: "Invalid relay URL" }).waitFor();
    },
};
