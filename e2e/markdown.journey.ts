import { git } from "../world/git";
import { person } from "../world/people";
import type { World } from "../world/world";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { eventually, type Journeys } from "./journey";

const hedgerow = `${person("ada").npub}/hedgerow`;

const picture = (colour: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="300" height="100"><rect width="300" height="100" fill="${colour}"/></svg>`;

/** Adds a branch with these files to the repository on every server that has it. */
async function addBranch(world: World, name: string, files: Record<string, string>): Promise<void> {
  const contents = Object.entries(files).map(
    ([path, text]) => `M 100644 inline ${path}\ndata ${Buffer.byteLength(text)}\n${text}\n`,
  );
  const commit = `commit refs/heads/${name}\ncommitter Ada <ada@example.org> 1700000000 +0000\ndata 1\nx\n`;
  for (const server of world.graspServers) {
    const repository = await server.git.repository(`${hedgerow}.git`);
    await git(repository, ["fast-import", "--quiet"], { input: commit + contents.join("") });
  }
}

export const journeys: Journeys = {
  "a README leads to files, people, commits and places in it, and runs nothing": async ({
    world,
    visitor,
  }) => {
    const [server] = world.graspServers;
    assert(server);
    const main = await git(await server.git.repository(`${hedgerow}.git`), ["rev-parse", "main"]);
    const readme = [
      `# Manual\n\nBy ${person("ben").npub}, since ${main}. See [the end](#the-end) or [setting up](docs/set%20up.md).`,
      '![Green](pictures/green.svg) <img src="/pictures/red.svg" alt="Red" width="150">',
      "<script>document.title = 'harm'</script><img src=x onerror=\"document.title = 'harm'\">",
      "<details><summary>More about it</summary>\n\nHidden **words**\n\n</details>",
      `${"A line.\n\n".repeat(60)}## The end`,
    ].join("\n\n");
    await addBranch(world, "manual", {
      "README.md": readme,
      "docs/set up.md": "Set up, then [back](../README.md).",
      "pictures/green.svg": picture("green"),
      "pictures/red.svg": picture("red"),
      "proposals/0001.md": "A proposal.",
      "endless.md": "[a](b (".repeat(20_000), // takes a minute to read
    });

    const page = await visitor();
    await page.goto(`/${hedgerow}/tree/manual`);
    const text = page.getByRole("region", { name: "README.md" });
    await text.getByRole("link", { name: "Ben Achterberg" }).waitFor();
    await page.getByText("More about it").click();
    await page.getByText("words", { exact: true }).waitFor();
    await expectAccessible(page);

    await page.getByRole("button", { name: "View image: Red" }).press("Enter");
    const viewer = page.getByRole("dialog", { name: "Image viewer" });
    await viewer.getByText("Red").first().waitFor();
    await page.keyboard.press("ArrowLeft");
    await viewer.getByText("Green").first().waitFor();
    assert.equal(await viewer.getByRole("link", { name: /^Open original/ }).count(), 0); // no browser would
    await page.keyboard.press("Escape");

    await text.getByRole("link", { name: main.slice(0, 7) }).hover();
    await page.getByRole("button", { name: "Copy full hash" }).waitFor();

    await page.getByRole("link", { name: "the end", exact: true }).click();
    await eventually(async () => {
      const box = await page.getByRole("heading", { name: "The end" }).boundingBox();
      assert(box && box.y > 0 && box.y < 800);
    });
    assert.match(page.url(), /#the-end$/);

    await page.getByRole("link", { name: "setting up" }).click();
    await page.getByText("Set up, then").waitFor();
    await page.getByRole("link", { name: "back", exact: true }).click();
    await page.getByRole("heading", { name: "Manual" }).waitFor();
    assert.doesNotMatch(await page.title(), /harm/);

    await page.goto(`/${hedgerow}/tree/manual/proposals/0001.md`);
    await page.getByText("A proposal.").waitFor();

    await page.goto(`/${hedgerow}/tree/manual/endless.md`);
    await page.getByText("[a](b ([a](b (").waitFor();
    await page.getByRole("link", { name: "Commits" }).first().click();
    await page.getByRole("heading", { name: "Commits" }).waitFor();
  },
};
