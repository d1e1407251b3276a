import type { NostrEvent } from "nostr-tools/pure";
import type { Page } from "playwright-core";
import { BrowserSlot } from "../e2e/browser-slot";
import { person } from "../world/people";
import type { Figure } from "./figure";

const issueCount = 5000;
const prCount = 200;
const owner = person("ada");
const people = ["ben", "cleo", "dan"].map(person);

/** Issues and pull requests with a comment or two each, and every third of them closed. */
function repositoryEvents(relay: string): NostrEvent[] {
  const coordinate = `30617:${owner.pubkey}:anthill`;
  const roots = Array.from({ length: issueCount + prCount }, (_, i) =>
    (people[i % people.length] ?? owner).sign({
      kind: i < issueCount ? 1621 : 1618,
      created_at: 1_700_000_000 + i * 100,
      content: "What happens, and what should happen. ".repeat(10),
      tags: [
        ["a", coordinate],
        ["subject", `The ant of tunnel ${i} is lost`],
      ],
    }),
  );
  const activity = roots.flatMap((root, i) => {
    const comment = (by: number) =>
      (people[by % people.length] ?? owner).sign({
        kind: 1111,
        created_at: root.created_at + by + 1,
        content: "It came home by itself.",
        tags: [
          ["E", root.id],
          ["e", root.id],
        ],
      });
    const closing = { kind: 1632, created_at: root.created_at + 50, tags: [["e", root.id, "", "root"]] };
    return [comment(i), ...(i % 2 ? [comment(i + 1)] : []), ...(i % 3 ? [] : [owner.sign(closing)])];
  });
  const announcement = {
    kind: 30617,
    tags: [
      ["d", "anthill"],
      ["relays", relay],
    ],
  };
  return [owner.sign(announcement), ...roots, ...activity];
}

/** Opens the repository's issues, waits until both tabs tell how many are open, and gives the longest task on the way. */
async function timeLongestTask(page: Page, path: string, counts: number[]): Promise<number> {
  await page.addInitScript(() => {
    const longTasks: number[] = [];
    Object.assign(window, { longTasks });
    const observer = new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) longTasks.push(duration);
    });
    observer.observe({ type: "longtask" });
  });
  await page.goto(path);
  const tabs = page.getByRole("link", { name: /^(Issues|PRs)/ });
  for (const [i, count] of counts.entries())
    await tabs
      .nth(i)
      .filter({ hasText: String(count) })
      .waitFor({ timeout: 120_000 });
  return page.evaluate(() => Math.max(0, ...(window as unknown as { longTasks: number[] }).longTasks));
}

/** Means something on a quiet machine only: a task that has to wait for its turn takes longer. */
export async function measure(): Promise<Figure[]> {
  const slot = await BrowserSlot.open();
  try {
    const world = await slot.enter();
    const relay = world.relay("wss://anthill.example");
    relay.conduct.maxPage = 500;
    relay.stored.load(repositoryEvents("wss://anthill.example"));
    const isOpen = (_: unknown, i: number) => i % 3 !== 0;
    const roots = Array.from({ length: issueCount + prCount }, isOpen);
    const counts = [roots.slice(0, issueCount), roots.slice(issueCount)].map((o) => o.filter(Boolean).length);
    const path = `/${owner.npub}/anthill.example/anthill/issues`;
    const page = await slot.visitor();
    const visits = ["first", "second"];
    const figures: Figure[] = [];
    for (const visit of visits) {
      figures.push({
        name: `longest task while ${issueCount} issues and ${prCount} pull requests load, ${visit} visit`,
        ms: await timeLongestTask(page, path, counts),
        peer: { name: "what nobody notices", ms: 100 },
        atMost: 1,
      });
    }
    await slot.leave();
    return figures;
  } finally {
    await slot.close();
  }
}
