/*
 * Measures how much longer a pull request of 100 commits and 300 files takes to open than one with
 * two of each, and how long opening its files blocks the page. For each turn and size it imports a
 * branch into the hosted repository and publishes a signed pull request that points to the
 * branch's tip. One page then goes from address to address without reloading, and the time until
 * given words show is taken inside the page. The smallest time per size counts.
 */
import type { Page } from "playwright-core";
import { BrowserSlot } from "../e2e/browser-slot";
import { git } from "../world/git";
import { person } from "../world/people";
import type { Figure } from "./figure";
import { longestHold } from "./page-hold";

const [hiro, elif] = [person("hiro"), person("elif")];
const path = `${hiro.npub}/thicket`;
const TURNS = 5;
const SIZES = { small: { commits: 2, files: 2 }, large: { commits: 100, files: 300 } };
type Size = keyof typeof SIZES;
const sizes = Object.keys(SIZES) as Size[];

/**
 * fast-import wants sizes in bytes, and the length of this text serves as one because it is plain
 * ASCII: 20 lines of 23 characters make 460.
 */
const text = "export const step = 1;\n".repeat(20);

/** Commits on a branch of its own that starts at main. */
function branch(name: string, { commits, files }: { commits: number; files: number }): string {
  // The files are shared out evenly, so their number must be a multiple of the commits: 300 over
  // 100 gives three per commit. Just the first commit names main as its parent; the later ones
  // follow the branch's tip within the same import.
  const changes = Array.from({ length: commits }, (_, commit) => [
    `commit refs/heads/${name}`,
    `committer Elif <elif@example.org> ${1_790_000_000 + commit} +0000`,
    `data ${Buffer.byteLength(`Step ${commit}`)}`,
    `Step ${commit}`,
    ...(commit === 0 ? ["from refs/heads/main"] : []),
    ...Array.from({ length: files / commits }, (_, file) => [
      `M 100644 inline new/${name}/${commit}-${file}.ts`,
      `data ${text.length}`,
      text,
    ]).flat(),
  ]);
  return `${changes.flat().join("\n")}\n`;
}

/** Opens an address as a link in the page does, and gives the time until all the words show. */
const timeToShow = (page: Page, address: string, words: readonly string[]) =>
  page.evaluate(
    ([to = "", ...awaited]) =>
      new Promise<number>((resolve) => {
        const start = performance.now();
        history.pushState({}, "", to);
        dispatchEvent(new PopStateEvent("popstate", { state: {} }));
        // The words are looked for at once and then once per frame, so the time is as fine as a
        // frame. They have to be words that the page doesn't show yet, or the wait ends at once;
        // while they are missing, it goes on.
        const look = () => {
          const shown = document.querySelector("main")?.textContent ?? "";
          if (awaited.every((word) => shown.includes(word))) resolve(performance.now() - start);
          else requestAnimationFrame(look);
        };
        look();
      }),
    [address, ...words],
  );

/** A pull request of 100 commits and 300 files, beside one of two. */
export async function measure(): Promise<Figure[]> {
  const slot = await BrowserSlot.open();
  try {
    const world = await slot.enter();
    const [server] = world.graspServers;
    if (!server) throw new Error("Nobody hosts the repository");
    const repository = await server.git.repository(`${path}.git`);
    const base = await git(repository, ["rev-parse", "main"]);
    const open = async (name: string, size: Size) => {
      await git(repository, ["fast-import", "--quiet"], { input: branch(name, SIZES[size]) });
      const pr = elif.sign({
        kind: 1618,
        content: `All about ${name}`,
        tags: [
          ["a", `30617:${hiro.pubkey}:thicket`],
          ["subject", `Grow ${name}`],
          ["c", await git(repository, ["rev-parse", name])],
          ["merge-base", base],
        ],
      });
      server.relay.publish(pr);
      return `/${path}/prs/${pr.id}`;
    };
    const addresses = new Map<string, string>();
    // This makes one more turn than is measured: its large pull request warms the page up and
    // later has its files opened, so the measured ones are new to the page.
    for (let turn = 0; turn <= TURNS; turn++)
      for (const size of sizes) addresses.set(`${size}-${turn}`, await open(`${size}-${turn}`, size));
    const addressOf = (name: string) => addresses.get(name) ?? "";

    const page = await slot.visitor();
    await page.goto(addressOf(`large-${TURNS}`)); // whatever else loads with the page has loaded before
    await page.getByText("Step 99").waitFor();
    await page.waitForTimeout(3_000);

    const firstScreen = { small: Infinity, large: Infinity };
    const commits = { small: Infinity, large: Infinity };
    for (let turn = 0; turn < TURNS; turn++) {
      for (const size of sizes) {
        const name = `${size}-${turn}`;
        const words = [`Grow ${name}`, `All about ${name}`];
        const first = await timeToShow(page, addressOf(name), words);
        // The second call opens the same address again and starts its own clock, so its time is
        // added to the first.
        const all = first + (await timeToShow(page, addressOf(name), [`Step ${SIZES[size].commits - 1}`]));
        firstScreen[size] = Math.min(firstScreen[size], first);
        commits[size] = Math.min(commits[size], all);
        await page.waitForTimeout(1_000);
      }
    }
    const hold = await longestHold(page, () =>
      timeToShow(page, `${addressOf(`large-${TURNS}`)}/files`, ["Showing 300 changed files"]),
    );
    await slot.leave();
    const beside = (name: string, ms: Record<Size, number>): Figure => ({
      name: `${name} of a pull request with 100 commits and 300 files`,
      ms: ms.large,
      peer: { name: "with two of each", ms: ms.small },
    });
    return [
      { ...beside("the first screen", firstScreen), atMost: 1.5 },
      beside("the commits", commits),
      {
        name: "longest time that opening its files holds the page up",
        ms: hold,
        peer: { name: "what nobody notices", ms: 100 },
        atMost: 1,
      },
    ];
  } finally {
    await slot.close();
  }
}
