/*
 * Measures how long the page is held up by opening, unfolding and leaving commits of great size.
 * Two huge changes are first written into the repository as branches beside what the sample
 * already holds. The page then moves from commit to commit without reloading, so each measurement
 * starts from the state that the previous step left. Texts that prove a step has finished are
 * waited for between the measurements.
 */
import type { Page } from "playwright-core";
import { BrowserSlot } from "../e2e/browser-slot";
import { git } from "../world/git";
import { person } from "../world/people";
import { HistoryWriter } from "../world/sample/build-repository";
import type { Figure } from "./figure";
import { longestHold } from "./page-hold";

const author = { name: "Hiro", email: "hiro@example.org" };
/**
 * The word is part of each name, so the same count with another word changes every line, while the
 * same word gives identical lines.
 */
const lines = (count: number, word: string) =>
  Array.from({ length: count }, (_, i) => `export const ${word}${i} = (x: number) => x + ${i};\n`).join("");

/** Commits beyond what people write by hand, by the branch that they are on. */
const hugeChanges: Record<string, (word: string) => [path: string, text: string][]> = {
  "5,000 changed files": (word) =>
    Array.from({ length: 5_000 }, (_, i) => [`bed-${i % 50}/plant-${i}.ts`, lines(4, word) + lines(20, "y")]),
  "a file of 40,000 changed lines": (word) => [["hedge.ts", lines(20_000, word)]],
};

async function addHugeChanges(repository: string): Promise<void> {
  const history = new HistoryWriter();
  // The position in the table names the branch, and the measurement later counts through the same
  // table to find it.
  Object.values(hugeChanges).forEach((filesOf, index) => {
    const draft = { ref: `refs/heads/huge-${index}`, author, time: 1_700_000_000, message: "Grow" };
    // The second commit rewrites what the first one planted. In the first change, 4 of 24 lines
    // differ in each of 5,000 files; in the second, all 20,000 lines of one file do. Both
    // therefore add 20,000 lines and remove as many.
    const planted = history.commit({ ...draft, parents: [], tree: "whole", files: filesOf("old") });
    history.commit({ ...draft, parents: [planted], tree: "changes", files: filesOf("new") });
  });
  const input = Buffer.concat(history.parts.map((part) => Buffer.from(part)));
  await git(repository, ["fast-import", "--quiet", "--date-format=raw"], { input });
}

/** The page is driven from within: looking for elements from outside would count as its own work. */
const open = (page: Page, address: string) =>
  page.evaluate((to) => {
    // Changing the address this way fires no event by itself, so the one that the client's router
    // listens for is sent by hand.
    history.pushState({}, "", to);
    dispatchEvent(new PopStateEvent("popstate", { state: {} }));
  }, address);
const press = (page: Page, label: string) =>
  page.evaluate((text) => {
    const buttons = [...document.querySelectorAll<HTMLElement>("section[id^=diff-] button")];
    // Only the first button with the text is pressed, and nothing happens when there is none. The
    // waits for a text that follow are what notice that.
    buttons.find((button) => button.textContent?.includes(text))?.click();
  }, label);

/** What people do with a commit that changes 20,000 lines in 300 files, and with larger ones. */
export async function measure(): Promise<Figure[]> {
  const slot = await BrowserSlot.open();
  try {
    const world = await slot.enter();
    const path = `${person("hiro").npub}/thicket`;
    const repository = await world.graspServers[0]?.git.repository(`${path}.git`);
    if (!repository) throw new Error("Nobody hosts the repository");
    await addHugeChanges(repository);
    const addressOf = async (name: string) => `/${path}/commit/${await git(repository, ["rev-parse", name])}`;

    // Whatever else loads with a repository has loaded before.
    const page = await slot.visitor();
    // The commit before the measured one is opened first.
    await page.goto(await addressOf("overgrown~"));
    await page.getByText("Showing 300 changed files").waitFor();
    await page.waitForTimeout(3_000);

    const figures: Figure[] = [];
    const watch = async (name: string, action: () => Promise<unknown>) =>
      figures.push({
        name: `longest time that ${name} holds the page up`,
        ms: await longestHold(page, action),
        peer: { name: "what nobody notices", ms: 100 },
        atMost: 1,
      });
    const overgrown = await addressOf("overgrown");
    await watch("opening 20,000 changed lines in 300 files", () => open(page, overgrown));
    await page.getByText("+10,200").waitFor();
    await watch("unfolding one of them", () => press(page, "plant-0.ts"));
    await page.getByText("as before").first().waitFor();
    for (const [index, name] of Object.keys(hugeChanges).entries()) {
      const address = await addressOf(`huge-${index}`);
      await watch(`opening ${name}`, () => open(page, address));
      // Both huge changes add this many lines, so one text serves for both.
      await page.getByText("+20,000").waitFor();
    }
    // The loop ends on the commit with the single huge file. Its first press is not measured, only
    // the one that loads the diff.
    await press(page, "hedge.ts");
    await watch("unfolding them", () => press(page, "Load diff"));
    await page.getByText("old0 =").waitFor();
    await watch("leaving them", () => open(page, overgrown));
    await slot.leave();
    return figures;
  } finally {
    await slot.close();
  }
}
