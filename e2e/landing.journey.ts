import { person } from "../world/people";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import type { Journeys } from "./journey";

export const journeys: Journeys = {
  "a newcomer finds a repository on the front page and opens it": async ({ visitor }) => {
    const page = await visitor({ phone: true });
    await page.goto("/");
    await page.getByRole("heading", { level: 1, name: "Git collaboration, without the platform" }).waitFor();
    const recent = page.getByRole("region", { name: "Recently created repositories" });
    await recent.getByRole("link", { name: "hedgerow" }).waitFor();
    await expectAccessible(page);
    await recent.getByRole("link", { name: "hedgerow" }).click();
    await page.getByRole("link", { name: "LICENSE" }).waitFor();
  },

  "the front page leaves out what no GRASP server hosts, and shows what is announced meanwhile": async ({
    world,
    visitor,
  }) => {
    const announce = (name: string, clone: string) =>
      person("cleo").sign({
        kind: 30617,
        tags: [
          ["d", name],
          ["name", name],
          ["clone", clone],
        ],
      });
    const index = world.relay("wss://index.brambleport.example");
    index.publish(announce("elsewhere", "https://git.example/elsewhere.git"));
    const page = await visitor();
    await page.goto("/landing");
    const cards = page.getByRole("region", { name: "Recently created repositories" }).getByRole("listitem");
    await cards.getByRole("link").nth(5).waitFor();

    const service = "https://grasp.brambleport.example";
    index.publish(announce("brand-new", `${service}/${person("cleo").npub}/brand-new.git`));
    await cards.first().getByText("brand-new").waitFor();
    assert.equal(await cards.count(), 6);
    assert.equal(await cards.getByText("elsewhere").count(), 0);
  },
};
