import type { Page } from "playwright-core";
import { git } from "../world/git";
import { person } from "../world/people";
import type { World } from "../world/world";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { eventually, type Journeys } from "./journey";

const thicket = `${person("hiro").npub}/thicket`;

/** As it stands on servers that send whole snapshots only, which is how git is set up by default. */
async function repositoryOf(world: World): Promise<string> {
  for (const { git: host } of world.graspServers) host.conduct.hasDefaultSettings = true;
  const repository = await world.graspServers[0]?.git.repository(`${thicket}.git`);
  assert(repository);
  return repository;
}

/** The commits of the list, from top to bottom. */
const listedCommits = (page: Page) =>
  page
    .getByRole("list", { name: "Commits" })
    .getByRole("link")
    .evaluateAll((links) => [
      ...new Set(links.map((link) => link.getAttribute("href")?.split("/").pop() ?? "")),
    ]);

/** What the page says of two refs, held against git. */
async function expectComparison(page: Page, repository: string, base: string, head: string): Promise<void> {
  const range = `${base}...${head}`;
  const sides = await git(repository, ["rev-list", "--left-right", "--count", range]);
  const [behind = 0, ahead = 0] = sides.split("\t").map(Number);
  const changed = await git(repository, ["diff", "-M", "--name-only", "-z", range]);
  const files = changed.split("\0").filter(Boolean).length;
  const count = (number: number, one: string) => `${number} ${one}${number === 1 ? "" : "s"}`;
  const direction = behind === 0 ? "ahead of" : "behind";
  const sentence =
    ahead && behind
      ? `${head} is ${ahead} ahead and ${behind} behind ${base}.`
      : `${head} is ${count(ahead + behind, "commit")} ${direction} ${base}.`;
  await page.getByText(sentence, { exact: true }).waitFor();
  await page
    .getByText(`${count(files, "file")} changed`, { exact: true })
    .first()
    .waitFor();
  const mergeBase = await git(repository, ["merge-base", base, head]);
  await page.getByText(`base ${mergeBase.slice(0, 8)}`, { exact: true }).waitFor();
}

export const journeys: Journeys = {
  "the history of a branch is the one that git tells, and a merge leads to what it merged": async ({
    world,
    visitor,
  }) => {
    const repository = await repositoryOf(world);
    const page = await visitor();
    await page.goto(`/${thicket}/commits`);
    await page.getByRole("list", { name: "Commits" }).first().waitFor();
    await expectAccessible(page);
    const expected = (await git(repository, ["rev-list", "main"])).split("\n");
    assert(expected.length > 120);
    await eventually(async () => {
      await page.mouse.wheel(0, 5_000);
      assert.deepEqual([...(await listedCommits(page))].sort(), [...expected].sort());
    });

    // The way back leads to the same place of the list.
    const first = page.getByRole("link", { name: "Plant the first thorns" });
    await first.click();
    await page.getByText("This is the initial commit").waitFor();
    await page.goBack();
    await first.click({ trial: true });
    assert((await page.evaluate(() => scrollY)) > 3_000);

    const octopus = "Merge branches 'feature/über-wide' and 'feature/tall'";
    await page.getByRole("link", { name: octopus }).click();
    await page.getByRole("heading", { name: octopus }).waitFor();
    const parents = await git(repository, ["log", "-1", "--format=%p", "--abbrev=8", `:/${octopus}`]);
    const shown = page.getByText("Parents:").getByRole("link");
    assert.deepEqual(await shown.allInnerTexts(), parents.split(" "));
    await shown.last().click();
    await page.getByRole("heading", { name: "Grow upwards" }).waitFor();
    await page.getByText("+1", { exact: true }).first().waitFor();
  },

  "two branches are compared as git compares them, whichever way round": async ({ world, visitor }) => {
    const repository = await repositoryOf(world);
    const page = await visitor();
    await page.goto(`/${thicket}/compare/fix%2Fissue%2342...feature/tall?source=default`);
    await expectComparison(page, repository, "fix/issue#42", "feature/tall");

    await page.getByRole("button", { name: "Swap base and compare refs" }).click();
    await expectComparison(page, repository, "feature/tall", "fix/issue#42");
    assert.equal(new URL(page.url()).search, "?source=default");

    // A name that a branch and a tag share.
    await page.getByRole("button", { name: "Choose base ref" }).click();
    await page.getByPlaceholder("Find a branch or tag…").fill("tag stable");
    await page.keyboard.press("Enter");
    await expectComparison(page, repository, "refs/tags/stable", "fix/issue#42");
    await page.getByRole("button", { name: "Choose compare ref" }).click();
    await page.getByRole("option", { name: "HEAD" }).click();
    await expectComparison(page, repository, "refs/tags/stable", "HEAD");
    await expectAccessible(page);
    await page.getByRole("tab", { name: "Commits" }).click();
    const commits = await git(repository, ["rev-list", "refs/tags/stable..main"]);
    await eventually(async () =>
      assert.deepEqual([...(await listedCommits(page))].sort(), commits.split("\n").sort()),
    );

    const phone = await visitor({ phone: true, dark: true });
    await phone.goto(`/${thicket}/compare/main...no-such-branch`);
    await phone.getByText("no-such-branch is not available from the configured Git sources.").waitFor();
    await expectAccessible(phone);
  },
};
