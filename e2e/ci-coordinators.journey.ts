import assert from "node:assert/strict";
import { ciCoordinator } from "../world/ci-coordinator";
import { person } from "../world/people";
import { expectAccessible } from "./accessibility";
import type { Journeys } from "./journey";

const hedgerow = `30617:${person("ada").pubkey}:hedgerow`;

export const journeys: Journeys = {
  "a CI service goes offline while people read about it": async ({ visitor }) => {
    const page = await visitor();
    await page.clock.install({ time: Date.now() });
    await page.goto(`/coordinator/${ciCoordinator.pubkey.toUpperCase()}`);
    await page.getByText("Live coordinator").waitFor();
    const section = (name: string) => page.getByRole("region", { name: new RegExp(`^${name}`) });
    await section("Acting now")
      .getByRole("link", { name: /hedgerow/ })
      .waitFor();
    await section("Ready to serve")
      .getByRole("link", { name: /kettle/ })
      .waitFor();
    await section("Coordinator infrastructure").getByText("Open GRASP service").waitFor();
    await expectAccessible(page);

    await page.clock.fastForward("31:00");
    await page.getByText("Offline coordinator").waitFor();
    await section("Previously reported")
      .getByRole("link", { name: /hedgerow/ })
      .waitFor();
    await section("Ready to serve").getByText("not currently targeting").waitFor();
  },

  "a key that ran jobs is told apart from one that offers to": async ({ world, visitor }) => {
    const runner = person("somebody's machine");
    const job = (number: number) =>
      runner.sign({
        kind: 9841,
        created_at: Math.floor(Date.now() / 1000) - number,
        content: "",
        tags: [
          ["a", hedgerow],
          ["job", `job-${number}`],
          ["conclusion", "success"],
          ["logs", number === 0 ? "javascript:alert(1)" : `https://logs.example/${number}`],
        ],
      });
    const relay = world.relay("wss://jobs.example");
    for (let number = 0; number < 130; number++) relay.publish(job(number));
    const page = await visitor();
    await page.goto(`/provider/${runner.npub}?relay=https://no.example&relay=wss://jobs.example`);
    await page.getByText("Observed provider").waitFor();
    await page.getByText("Showing the latest 25 of 100 Job Results found.").waitFor();
    assert.equal(await page.getByRole("link", { name: "Open full job log" }).count(), 24);
    await page.getByText("No provider advertisement found").waitFor();
    await expectAccessible(page);
  },
};
