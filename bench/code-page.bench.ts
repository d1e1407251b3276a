/*
 * Measures how long opening a very large source file holds the page up, once for a file that is a
 * single line of about a megabyte and once for one of 20,000 lines. Both files are committed to a
 * branch of their own on the world's servers, and the page starts at that branch's folder. Each
 * hold is set against laying out the bare text.
 */
import type { Page } from "playwright-core";
import { BrowserSlot } from "../e2e/browser-slot";
import { git } from "../world/git";
import { person } from "../world/people";
import type { Figure } from "./figure";
import { longestHold, timePlainLayout } from "./page-hold";

const statement =
  'if(e!==void 0&&t.length>0){for(const n of t)r.push({name:n.name,"value":e[n.name]??"none"})}';
/**
 * The first text has no line break at all and at least 1,000,000 characters; the second repeats
 * the same statement line by line.
 */
const texts = {
  "minified.js": statement.repeat(Math.ceil(1_000_000 / statement.length)),
  "long.ts": `${statement}\n`.repeat(20_000),
};

async function openFile(page: Page, name: string): Promise<void> {
  await page.getByRole("link", { name, exact: true }).click();
  await page.getByRole("heading", { name }).waitFor();
}

export async function measure(): Promise<Figure[]> {
  const slot = await BrowserSlot.open();
  try {
    const world = await slot.enter();
    const repository = `${person("hiro").npub}/thicket`;
    // Git reads this count as bytes, while length counts UTF-16 units. They agree only because the
    // texts are pure ASCII; one accented letter would shift everything after it.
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
        ms: await longestHold(page, () => openFile(page, name)),
        peer: { name: "laying out its bare text", ms: await timePlainLayout(page, text) },
        atMost: 0.5,
      });
    }
    await slot.leave();
    return figures;
  } finally {
    await slot.close();
  }
}
