/*
 * Measures what the client downloads from a repository with a very long history, and checks that
 * what it shows is true. One browser slot serves the whole run, and each measurement asks it for a
 * visitor and watches the traffic from before the first page opens. The same repository is also
 * read with git itself, whose answers decide which pages to open and which numbers they have to
 * show. A wrong count or a missing row ends the run with an error, so a small download can't come
 * from leaving something out.
 */
import assert from "node:assert/strict";
import type { Page } from "playwright-core";
import { BrowserSlot } from "../e2e/browser-slot";
import { settled } from "../e2e/settled";
import { countedText } from "../src/lib/number-text";
import type { Figure } from "./figure";
import { addLongHistory, branchCount, tagCount } from "./long-history";
import { longestHold } from "./page-hold";
import { watchTraffic } from "./traffic";

type Repository = Awaited<ReturnType<typeof addLongHistory>>;

/**
 * Puts a fixed limit in the place of the peer, so that sizes and request counts fit into a figure
 * made for times. With atMost at 1, the value is held against the limit itself.
 */
const upTo = (limit: number, unit: string, name: string, value: number): Figure => ({
  name,
  ms: value,
  unit,
  peer: { name: "what is fine", ms: limit },
  atMost: 1,
});
const kilobytes = (bytes: number) => Math.round(bytes / 1000);

async function measureOldCommit(
  slot: BrowserSlot,
  { path, git }: Repository,
  steps: number,
): Promise<Figure> {
  const page = await slot.visitor();
  const traffic = await watchTraffic(page);
  // The tilde follows first parents only, so the steps go back along the main line and skip the
  // commits that merges brought in.
  await page.goto(`${path}/commit/${await git("rev-parse", `main~${steps}`)}`);
  await page.getByText(/Showing \d+ changed file/).waitFor({ timeout: 60_000 });
  await settled(page);
  // The commit is an ancestor of main however far back it lies, so the page must not say that its
  // branch is unknown.
  assert.equal(await page.getByText("isn't known to be on").count(), 0, "a commit of main is doubted");
  return upTo(
    1_000,
    "kB",
    `the page of a commit ${steps} merges ago downloads`,
    kilobytes(traffic().gitBytes),
  );
}

/** Scrolls through a list of branches or tags, and gives what each row says, by name. */
async function measureList(
  slot: BrowserSlot,
  { path }: Repository,
  list: { name: "Branches" | "Tags"; length: number; most: { kilobytes: number; requests: number } },
): Promise<{ figures: Figure[]; rows: string[] }> {
  const { name, length, most } = list;
  const page = await slot.visitor();
  const traffic = await watchTraffic(page);
  await page.goto(`${path}/${name.toLowerCase()}`);
  const rows = page.getByRole("list", { name }).getByRole("listitem");
  await rows.first().waitFor({ timeout: 60_000 });
  const hold = await longestHold(page, () => scrollThrough(page));
  // Read before the style below makes the browser lay out all rows, so that nothing this sets off
  // counts as a download of the page.
  const { gitBytes, gitRequests } = traffic();
  await page.addStyleTag({ content: "* { content-visibility: visible !important }" }); // or far rows had no text
  const texts = await rows.allInnerTexts();
  assert.equal(texts.length, length);
  const about = `the page of ${length} ${name.toLowerCase()}`;
  return {
    figures: [
      upTo(most.kilobytes, "kB", `${about} downloads`, kilobytes(gitBytes)),
      upTo(most.requests, "requests", `${about} sends to git servers`, gitRequests),
      upTo(100, "ms", `longest time that scrolling through ${about} holds it up`, Math.round(hold)),
    ],
    rows: texts.map((text) => text.replace(/\s+/g, " ")),
  };
}

/**
 * Sixty steps of 1,000 pixels with short pauses, so that rows come into view bit by bit and the
 * page can ask for what they need.
 */
async function scrollThrough(page: Page): Promise<void> {
  for (let i = 0; i < 60; i++) {
    await page.mouse.wheel(0, 1_000);
    await page.waitForTimeout(50);
  }
  await settled(page);
}

/** How many branches within reach have no count, or another one than git's. */
async function countWrongRows({ git }: Repository, rows: readonly string[]): Promise<number> {
  const refs = await git("for-each-ref", "--format=%(refname:lstrip=2)", "refs/heads");
  let wrong = 0;
  for (const branch of refs.split("\n").filter((name) => name !== "main")) {
    const counts = await git("rev-list", "--left-right", "--count", `main...${branch}`);
    // git prints the commits that only main has, then those that only the branch has. "12\t3"
    // means 12 behind and 3 ahead, so the row must contain " 3 ahead" and " 12 behind"; with
    // nothing ahead it must say "merged" instead.
    const [behind = 0, ahead = 0] = counts.split("\t").map(Number);
    const row = rows.find((text) => text.startsWith(`${branch} `)) ?? "";
    const isCounted = / behind| ahead/.test(row);
    const isRight =
      row.includes(ahead > 0 ? ` ${ahead} ahead` : "merged") && row.includes(` ${behind} behind`);
    // A row may go without a count only if the branch is more than 5,000 commits behind. A count
    // that is shown must be right at any distance.
    if (isCounted || behind <= 5_000 ? !isRight : false) wrong++;
  }
  return wrong;
}

async function measureComparison(slot: BrowserSlot, { path, git }: Repository): Promise<Figure> {
  const page = await slot.visitor();
  const traffic = await watchTraffic(page);
  // The tag v13.0 is number 650 of 700, as 13 × 50 = 650, so it lies late on the main line and the
  // comparison spans only the last part of the history.
  const [base, head] = ["v13.0", "main"];
  const ahead = await git("rev-list", "--count", `${base}..${head}`);
  await page.goto(`${path}/compare/${base}...${head}`);
  // The text contains git's own count, so a page that works out another number runs into the
  // timeout.
  await page
    .getByText(`${head} is ${countedText(Number(ahead), "commit")} ahead of ${base}.`)
    .waitFor({ timeout: 60_000 });
  const { gitBytes } = traffic();
  return upTo(1_500, "kB", `comparing two commits that are ${ahead} apart downloads`, kilobytes(gitBytes));
}

async function measureSecondVisit(slot: BrowserSlot, { path }: Repository): Promise<Figure> {
  const page = await slot.visitor();
  const traffic = await watchTraffic(page);
  const visit = async () => {
    await page.goto(path);
    await page.getByRole("list", { name: "Files" }).waitFor({ timeout: 60_000 });
    await settled(page);
    return traffic();
  };
  await visit();
  const { gitBytes, relayBytes } = await visit();
  return upTo(100, "kB", "a second visit of its front page downloads", kilobytes(gitBytes + relayBytes));
}

/** What people download of a repository with 36,000 commits and 1,000 branches and tags, in the built client. */
export async function measure(): Promise<Figure[]> {
  const slot = await BrowserSlot.open();
  try {
    const repository = await addLongHistory(await slot.enter());
    const figures = [await measureSecondVisit(slot, repository)];
    for (const steps of [400, 6_000]) figures.push(await measureOldCommit(slot, repository, steps));
    const branches = await measureList(slot, repository, {
      name: "Branches",
      length: branchCount + 1,
      most: { kilobytes: 3_000, requests: 20 },
    });
    const wrong = await countWrongRows(repository, branches.rows);
    assert.equal(wrong, 0, `${wrong} branches have a wrong count`);
    const tags = await measureList(slot, repository, {
      name: "Tags",
      length: tagCount,
      most: { kilobytes: 500, requests: 20 },
    });
    figures.push(...branches.figures, ...tags.figures, await measureComparison(slot, repository));
    await slot.leave();
    return figures;
  } finally {
    await slot.close();
  }
}
