import type { Locator, Page } from "playwright-core";
import { git } from "../world/git";
import { person } from "../world/people";
import type { World } from "../world/world";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { copied, eventually, type Journeys } from "./journey";

const thicket = `${person("hiro").npub}/thicket`;

async function repositoryOf(world: World): Promise<string> {
  const repository = await world.graspServers[0]?.git.repository(`${thicket}.git`);
  assert(repository);
  return repository;
}

/** What the page says about each file: its name and how many lines came and went. */
const shownFiles = (page: Page) =>
  page.locator("main section[id^=diff-]").evaluateAll((cards) =>
    cards.map((card) => {
      const [added = "0"] = /(?<=\+)\d+/.exec(card.textContent ?? "") ?? [];
      const [deleted = "0"] = /(?<=-)\d+$/.exec(card.textContent ?? "") ?? [];
      return `${added} ${deleted} ${card.getAttribute("aria-label")}`;
    }),
  );

/** Without the bytes of file names that are no letters. */
const readable = (rows: string[]) =>
  rows
    .map((row) => row.replace(/[\ud800-\udfff\ufffd]/g, ""))
    .filter(Boolean)
    .sort();

export const journeys: Journeys = {
  "a commit shows what git says changed, and a link to lines of it shows them to others": async ({
    world,
    visitor,
  }) => {
    const repository = await repositoryOf(world);
    const commit = await git(repository, ["rev-parse", "every-change"]);
    const page = await visitor();
    await page.goto(`/${thicket}/commit/${commit}`);
    await page.getByText("Showing 17 changed files").waitFor();
    const asked = ["-c", "core.quotePath=false", "diff", "-M", "--numstat", "-z", `${commit}~`, commit];
    // A renamed file has its names in fields of their own, and a binary one has no lines.
    const told = (await git(repository, asked)).replace(/\t\0[^\0]+\0/g, "\t").replaceAll("-\t-", "0\t0");
    assert.deepEqual(readable(await shownFiles(page)), readable(told.replaceAll("\t", " ").split("\0")));

    await page.getByRole("region", { name: "library" }).getByText("submodule", { exact: true }).waitFor();

    const card = page.getByRole("region", { name: "src/Program.cs" });
    await card.getByRole("button", { name: "src/Program.cs" }).click();
    const lineOf = (text: string) =>
      card.locator("[data-line-key]", { hasText: text }).locator("[data-line-number]");
    await lineOf("// line 22").click();
    await lineOf("// line 25").click({ modifiers: ["Shift"] }); // the last one that the card shows
    await card.getByRole("button", { name: "Copy permalink" }).click();
    const link = await copied(page, /#diff-/);
    await expectAccessible(page);
    // The way back leads to the open file.
    await page.getByText("Parents:").getByRole("link").click();
    await page.getByRole("heading", { name: "Cut back" }).waitFor();
    await page.goBack();
    await lineOf("// line 22").waitFor();

    const reader = await visitor({ phone: true });
    await reader.goto(link);
    const marked = reader.locator("[data-selected]");
    await marked.first().waitFor();
    assert.deepEqual(await marked.evaluateAll((rows) => rows.map((row) => row.children[1]?.textContent)), [
      "// line 22",
      "// line 23",
      "// line 24",
      "// line 25",
    ]);
    await eventually(async () => {
      const box = await marked.first().boundingBox();
      assert(box && box.y > 56 && box.y < 800, `the line stands at ${box?.y}`);
    });
    await expectAccessible(reader);
  },

  "among hundreds of files a link finds its lines, and the tree finds a file": async ({ world, visitor }) => {
    const commit = await git(await repositoryOf(world), ["rev-parse", "overgrown"]);
    const page = await visitor();
    await page.goto(`/${thicket}/commit/${commit}#diff-src_bed-12_plant-250_ts_DL98-L99`);
    const marked = page.locator("[data-selected]");
    await marked.nth(1).waitFor();
    assert.deepEqual(await marked.evaluateAll((rows) => rows.map((row) => row.children[1]?.textContent)), [
      "  return shoots.slice(24); // as before",
      "}",
    ]);
    const isInView = (line: Locator) =>
      eventually(async () => {
        const box = await line.boundingBox();
        assert(box && box.y > 56 && box.y < 700, `it stands at ${box?.y}`);
      });
    await isInView(marked.first());

    // The keys copy the lines as they are in the file.
    await page.locator("[data-selected] > :nth-child(2)").first().click();
    await page.keyboard.press("Control+c");
    await eventually(async () =>
      assert.equal(
        await page.evaluate(() => navigator.clipboard.readText()),
        "  return shoots.slice(24); // as before\n}",
      ),
    );
    await page.keyboard.press("Escape");
    await marked.first().waitFor({ state: "detached" });

    await page.getByRole("navigation", { name: "Changed files" }).getByText("plant-33.ts").click();
    const card = page.getByRole("region", { name: "src/bed-1/plant-33.ts" });
    await card.getByText("export function prune0").waitFor();
    await isInView(card.getByText("export function prune0"));
  },
};
