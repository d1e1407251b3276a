import type { Page } from "playwright-core";
import { BrowserSlot } from "../e2e/browser-slot";
import { git } from "../world/git";
import { person } from "../world/people";
import type { Figure } from "./figure";

const statement =
  'if(e!==void 0&&t.length>0){for(const n of t)r.push({name:n.name,"value":e[n.name]??"none"})}';
const texts = {
  "minified.js": statement.repeat(Math.ceil(1_000_000 / statement.length)),
  "long.ts": `${statement}\n`.repeat(20_000),
};

/** The longest time for which the page could answer nobody while the file opened. */
async function holdWhileOpening(page: Page, name: string): Promise<number> {
  await page.evaluate(() => {
    const tasks: number[] = [0];
    new PerformanceObserver((list) => {
      tasks.push(...list.getEntries().map(({ duration }) => duration));
    }).observe({ type: "longtask" });
    Object.assign(window, { tasks });
  });
  await page.getByRole("link", { name, exact: true }).click();
  await page.getByRole("heading", { name }).waitFor();
  await page.waitForTimeout(5_000);
  return page.evaluate(() => Math.max(...(window as unknown as { tasks: number[] }).tasks));
}

/** What it takes the browser to lay out the text as it is. */
const timePlainLayout = (page: Page, text: string): Promise<number> =>
  page.evaluate((content) => {
    const box = document.createElement("pre");
    box.style.cssText = "white-space: pre-wrap; overflow-wrap: anywhere";
    box.textContent = content;
    const start = performance.now();
    document.body.append(box);
    box.getBoundingClientRect();
    const time = performance.now() - start;
    box.remove();
    return time;
  }, text);

export async function measure(): Promise<Figure[]> {
  const slot = await BrowserSlot.open();
  try {
    const world = await slot.enter();
    const repository = `${person("hiro").npub}/thicket`;
    const files = Object.entries(texts).map(
      ([name, text]) => `M 100644 inline ${name}\ndata ${text.length}\n${text}\n`,
    );
    for (const server of world.graspServers) {
      await git(await server.git.repository(`${repository}.git`), ["fast-import", "--quiet"], {
        input: `commit refs/heads/large\ncommitter Hiro <hiro@example.org> 1700000000 +0000\ndata 1\nx\n${files.join("")}`,
      });
    }
    const page = await slot.visitor();
    await page.goto(`/${repository}/tree/large`);
    const figures: Figure[] = [];
    for (const [name, text] of Object.entries(texts)) {
      figures.push({
        name: `longest time that opening ${name} (${Math.round(text.length / 1000)} KB) holds the page up`,
        ms: await holdWhileOpening(page, name),
        peer: { name: "laying out its bare text", ms: await timePlainLayout(page, text) },
      });
    }
    await slot.leave();
    return figures;
  } finally {
    await slot.close();
  }
}
