import { BrowserSlot } from "../e2e/browser-slot";
import { git } from "../world/git";
import { person } from "../world/people";
import type { Figure } from "./figure";
import { longestHold, timePlainLayout } from "./page-hold";

/** A commit that changes 20,000 lines in 300 files. */
export async function measure(): Promise<Figure[]> {
  const slot = await BrowserSlot.open();
  try {
    const world = await slot.enter();
    const path = `${person("hiro").npub}/thicket`;
    const repository = await world.graspServers[0]?.git.repository(`${path}.git`);
    if (!repository) throw new Error("Nobody hosts the repository");
    const commit = await git(repository, ["rev-parse", "overgrown"]);
    const diff = await git(repository, ["diff", `${commit}~`, commit]);

    // Whatever else loads with a repository has loaded before.
    const page = await slot.visitor();
    await page.goto(`/${path}/commit/${await git(repository, ["rev-parse", "overgrown~"])}`);
    await page.getByText("Showing 300 changed files").waitFor();
    await page.waitForTimeout(3_000);

    // The page is driven from within: looking for elements from outside would count as its own work.
    const opening = await longestHold(page, () =>
      page.evaluate((address) => {
        history.pushState({}, "", address);
        dispatchEvent(new PopStateEvent("popstate", { state: {} }));
      }, `/${path}/commit/${commit}`),
    );
    await page.getByText("+10,200").waitFor();
    const unfolding = await longestHold(page, () =>
      page.evaluate(() => document.querySelector<HTMLElement>("section[id^=diff-] button")?.click()),
    );
    await page.getByText("as before").first().waitFor();
    const peer = { name: "laying out the bare text of the diff", ms: await timePlainLayout(page, diff) };
    await slot.leave();
    return [
      {
        name: "longest time that opening 20,000 changed lines in 300 files holds the page up",
        ms: opening,
        peer,
      },
      { name: "longest time that unfolding one of them does", ms: unfolding, peer },
    ];
  } finally {
    await slot.close();
  }
}
