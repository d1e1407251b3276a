import type { Page } from "playwright-core";
import { git } from "../world/git";
import { person } from "../world/people";
import type { World } from "../world/world";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { copied, eventually, type Journeys } from "./journey";
import { settled } from "./settled";

const thicket = `${person("hiro").npub}/thicket`;

const fileRows = (page: Page) => page.getByRole("list", { name: "Files" }).getByRole("link");
const openRow = (page: Page, name: string) =>
  page.getByRole("list", { name: "Files" }).getByRole("link", { name, exact: true }).click();

async function openFiles(page: Page, path: string): Promise<void> {
  await page.goto(path);
  await fileRows(page).first().waitFor();
}

/** The names as people see them: bytes that are no UTF-8 have no letters. */
const readable = (names: string[]) => names.map((name) => name.replace(/[\ud800-\udfff]/g, "\ufffd")).sort();

async function shownNames(page: Page): Promise<string[]> {
  const names = await fileRows(page).locator("span:first-of-type").allTextContents();
  return readable(names.filter((name) => name !== ".."));
}

async function trackedNames(repository: string, tree: string): Promise<string[]> {
  return readable(
    (await git(repository, ["ls-tree", "-z", "--name-only", tree])).split("\0").filter(Boolean),
  );
}

const gitRequestCount = ({ graspServers }: World) =>
  graspServers.reduce((count, server) => count + server.git.requests.length, 0);

export const journeys: Journeys = {
  "folders open without asking a server, and a link to lines shows them to others": async ({
    world,
    visitor,
  }) => {
    const repository = await world.graspServers[0]?.git.repository(`${thicket}.git`);
    assert(repository);
    const page = await visitor();
    await openFiles(page, `/${thicket}`);
    const head = await git(repository, ["rev-parse", "main"]);
    await page.getByRole("link", { name: `Commit ${head.slice(0, 8)}` }).waitFor();
    await page.getByText("A repository of everything that trips up programs").waitFor();
    assert.deepEqual(await shownNames(page), await trackedNames(repository, "main:"));
    await expectAccessible(page);

    await settled(page); // the rest of the tree is read once the page stands
    const requestCount = gitRequestCount(world);
    for (const name of ["docs", "C#"]) {
      await fileRows(page)
        .getByText(name, { exact: true })
        .evaluate(async (row) => {
          if (row instanceof HTMLElement) row.click();
          await new Promise(requestAnimationFrame);
          if (row.isConnected) throw new Error("The next frame still shows the old folder.");
        });
    }
    await page.getByRole("navigation", { name: "Path" }).getByText("C#").waitFor();
    assert.deepEqual(await shownNames(page), await trackedNames(repository, "main:docs/C#/"));
    assert.equal(gitRequestCount(world), requestCount);

    await openRow(page, "Program.cs");
    await page.getByText("5", { exact: true }).click();
    await page.getByText("9", { exact: true }).click({ modifiers: ["Shift"] });
    await page.getByRole("button", { name: "Copy permalink" }).click();
    const link = await copied(page, /L5-L9$/);

    const reader = await visitor({ phone: true });
    await reader.goto(link);
    const marked = reader.locator("[data-line][data-selected]");
    await marked.first().waitFor();
    const texts = await marked.evaluateAll((lines) => lines.map((line) => line.lastChild?.textContent));
    assert.deepEqual(
      texts,
      [5, 6, 7, 8, 9].map((line) => `// line ${line}`),
    );
    await eventually(async () => {
      const box = await marked.first().boundingBox();
      assert(box && box.y > 0 && box.y < 844);
    });
    await expectAccessible(reader);
    // The way up has room on a phone.
    await reader.getByRole("link", { name: "C#", exact: true }).click();
    await fileRows(reader).getByText("notes.md").waitFor();
    // Lines of a text that would else be shown without its source.
    await reader.goto(`/${thicket}/tree/main/README.md#code-README_md_L3`);
    await marked.getByText("A repository of everything").waitFor();

    // A folder opens at its first entry, however far down people were in a file beside it.
    await page.goto(`/${thicket}/tree/overgrown/ruler.txt`);
    await page.getByText("4 lines").waitFor();
    await page.evaluate(() => window.scrollTo(0, document.body.scrollHeight));
    await openRow(page, "src");
    await fileRows(page).getByText("bed-0").waitFor();
    const wayUp = await page.getByRole("link", { name: "Parent directory" }).boundingBox();
    assert(wayUp && wayUp.y > 56, "the page's header covers it");

    // Another branch is its first letters away, and Enter.
    await page.getByRole("button", { name: "Branch or tag" }).press("Enter");
    await page.getByLabel("Find a branch or tag").fill("gra");
    await page.keyboard.press("Enter");
    await page.waitForURL("**/tree/graft");
  },

  "a hidden sign that turns text around shows in names of branches and files, and in titles": async ({
    world,
    visitor,
  }) => {
    for (const server of world.graspServers) {
      const repository = await server.git.repository(`${thicket}.git`);
      await git(repository, ["fast-import", "--quiet"], {
        input:
          "commit refs/heads/dis\u202eguise\ncommitter Hiro <hiro@example.org> 1700000000 +0000\ndata 12\nAdd \u202egnp.s\nM 100644 inline holiday\u202egnp.exe\ndata 2\nMZ\n",
      });
    }
    const page = await visitor();
    await openFiles(page, `/${thicket}/tree/${encodeURIComponent("dis\u202eguise")}`);
    const signs = page.locator('[data-sign="U+202E"]');
    await page.getByRole("button", { name: "Branch or tag" }).locator(signs).waitFor();
    await page.getByRole("link", { name: /^Add/ }).locator(signs).waitFor();
    await fileRows(page).locator(signs).click();
    await page
      .getByRole("heading", { name: /^holiday/ })
      .locator(signs)
      .waitFor();
    await page.getByRole("navigation", { name: "Path" }).locator(signs).waitFor();
    await page.getByRole("link", { name: "Commits", exact: true }).click();
    await page.getByRole("link", { name: /^Add/ }).locator(signs).click();
    await page.getByRole("heading", { name: /^Add/ }).locator(signs).waitFor();
  },

  "names that mean something in addresses lead to their files, and what no page can show is saved": async ({
    world,
    visitor,
  }) => {
    const name = "a%41b#c?.txt";
    const folder = "org.example.collaboration.extension-service.tests";
    for (const server of world.graspServers) {
      const repository = await server.git.repository(`${thicket}.git`);
      await git(repository, ["fast-import", "--quiet"], {
        input: `commit refs/heads/fix-#12/100%25\ncommitter Hiro <hiro@example.org> 1700000000 +0000\ndata 9\nל-README\nM 100644 inline deep/${name}\ndata 5\nfound\nM 120000 inline README\ndata ${5 + name.length}\ndeep/${name}\nM 100644 inline elsewhere.png\ndata 9\nversion 1\nM 100644 inline elsewhere.mp4\ndata 9\nversion 1\nM 100644 inline ${folder}/x\ndata 1\nx\n`,
      });
    }
    const page = await visitor();
    await openFiles(page, `/${thicket}/tree/fix-%2312/100%2525`);
    await page.getByText("This ref isn't tracked on Nostr").waitFor();
    await page.getByText("ל-README").and(page.locator(":dir(rtl)")).first().waitFor(); // or its words change places
    // It is a symbolic link.
    await page.getByRole("region", { name: "README" }).getByText("found", { exact: true }).waitFor();
    // By keyboard: what was opened has the focus, so the next row is near.
    await page.getByRole("list", { name: "Files" }).getByRole("link", { name: "deep" }).press("Enter");
    await page.getByRole("list", { name: "Files" }).and(page.locator(":focus")).waitFor();
    for (const key of ["Tab", "Tab", "Enter"]) await page.keyboard.press(key);
    await page.getByRole("region", { name }).and(page.locator(":focus")).waitFor();
    await page.getByText("found", { exact: true }).waitFor();
    await page.reload();
    await page.getByText("found", { exact: true }).waitFor();
    await page.getByRole("combobox", { name: "Go to file" }).fill("41B#");
    await page.getByRole("option", { name: `deep/${name}` }).waitFor();
    await page.keyboard.press("Enter");
    await page.getByRole("heading", { name }).waitFor();
    await page.goto(`/${thicket}/tree/fix-%2312/100%2525/elsewhere.png`);
    await page.getByText("This picture can't be shown").waitFor();
    await page.getByRole("link", { name: "elsewhere.mp4" }).click();
    await page.getByText("This file can't be played").waitFor();
    const phone = await visitor({ phone: true });
    await phone.goto(`/${thicket}/tree/fix-%2312/100%2525/${folder}/x`);
    const button = await phone.getByRole("button", { name: "Download file" }).boundingBox();
    assert(button && button.x + button.width < 390, `the button stands at ${button?.x}`);

    await openFiles(page, `/${thicket}`);
    const [download] = await Promise.all([page.waitForEvent("download"), openRow(page, "noise.bin")]);
    const repository = await world.graspServers[0]?.git.repository(`${thicket}.git`);
    assert(repository);
    const savedId = await git(repository, ["hash-object", await download.path()]);
    assert.equal(savedId, await git(repository, ["rev-parse", "main:noise.bin"]));
    await page.getByRole("list", { name: "Files" }).waitFor();
  },

  "while no server has the code the page says why, and shows it once one is back": async ({
    world,
    visitor,
  }) => {
    const [first, second, third] = world.graspServers;
    assert(first && second && third);
    first.git.conduct.status = 404;
    second.git.conduct.status = 503;
    third.down = true;
    const page = await visitor();
    await page.goto(`/${person("ada").npub}/hedgerow`);
    // Servers that are only busy get a few chances first.
    await page.getByRole("heading", { name: "No git server is serving this repository" }).waitFor();
    await page.getByText("no git repository served at this URL (404)").first().waitFor();
    await page.getByText("temporarily unreachable").first().waitFor();
    await page.getByText("proxy error — unreachable via CORS proxy").first().waitFor();
    await expectAccessible(page);
    const reader = await visitor();
    await reader.goto(`/${person("ada").npub}/hedgerow/commit/${"c0ffee1234".repeat(4)}`);
    await reader.getByText("Failed to load commit: No Git server can be reached").waitFor();
    first.git.conduct.status = undefined;
    await fileRows(page).getByText("package.json").waitFor();
  },

  "a file that no server supplies is told, and read again on request": async ({ world, visitor }) => {
    const repository = await world.graspServers[0]?.git.repository(`${thicket}.git`);
    assert(repository);
    const blob = await git(repository, ["rev-parse", "main:docs/C#/notes.md"]);
    for (const server of world.graspServers) server.git.conduct.missingObjects.add(blob);
    const page = await visitor();
    await openFiles(page, `/${thicket}/tree/main/docs/C%23/notes.md`);
    await page.getByText("Could not load notes.md.").waitFor();
    await page.getByRole("button", { name: "Pause retries" }).click();
    for (const server of world.graspServers) server.git.conduct.missingObjects.clear();
    await page.getByRole("button", { name: "Retry now" }).click();
    await page.getByText("A number sign in a folder's name").waitFor();
  },
};
