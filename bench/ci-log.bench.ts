/*
 * Measures how long the page is held up when somebody opens a job's log of 200,000 lines. The log
 * is put on the world's log server, and a signed job that links to it and a result that quotes the
 * job are published to the relays. The browser then unfolds that run and shows the log, and the
 * hold is set against laying out the same text on a bare page.
 */
import { BrowserSlot } from "../e2e/browser-slot";
import { ciCoordinator, ciProvider } from "../world/ci-coordinator";
import { person } from "../world/people";
import type { World } from "../world/world";
import type { Figure } from "./figure";
import { longestHold, timePlainLayout } from "./page-hold";

const lineCount = 200_000;
/**
 * Built once when the module loads, since the log server and the bare page need the very same
 * text.
 */
const log = Array.from(
  { length: lineCount },
  (_, i) => `\x1b[32m✔\x1b[39m page ${i + 1} keeps its address when titles change (0.${i % 10}ms)\n`,
).join("");

/** Gives hedgerow a run whose job wrote the log. */
function addRun(world: World): string {
  const ada = person("ada");
  const about = [["a", `30617:${ada.pubkey}:hedgerow`]];
  world.ciLogs.logs.set("/long.log", log);
  const link = ["logs", `${world.origin("windrow-logs")}/long.log`];
  const job = ciProvider.sign({ kind: 9841, content: "…", tags: [...about, ["job", "test"], link] });
  const tags = [...about, ["w", ".ci/long.yml"], ["conclusion", "success"], ["q", job.id]];
  const result = ciCoordinator.sign({ kind: 9842, tags });
  for (const { relay } of world.graspServers) for (const event of [job, result]) relay.publish(event);
  return `/${ada.npub}/hedgerow/actions`;
}

/** Reading a log of many lines. */
export async function measure(): Promise<Figure[]> {
  const slot = await BrowserSlot.open();
  try {
    const path = addRun(await slot.enter());
    const page = await slot.visitor();
    await page.goto(path);
    const run = page.getByRole("listitem").filter({ hasText: "long.yml" });
    await run.getByRole("button", { name: "Expand workflow run" }).click();
    // To look through the whole text would hold the page up for longer than to draw it.
    const lastPart = page.locator("pre > :last-child").filter({ hasText: `page ${lineCount} keeps` });
    const ms = await longestHold(page, async () => {
      await run.getByRole("button", { name: "Show log" }).click();
      await lastPart.waitFor({ timeout: 120_000 });
    });
    // The client's page is left first, so that it has no share in the time of the bare one.
    await page.goto("about:blank");
    const plain = await timePlainLayout(page, log);
    await slot.leave();
    return [
      {
        name: `longest time that a log of ${lineCount} lines holds the page up`,
        ms,
        peer: { name: "the same text on a bare page", ms: plain },
        atMost: 0.25,
      },
    ];
  } finally {
    await slot.close();
  }
}
