/*
 * Measures how long four common actions hold up a page of 500 CI runs: opening, scrolling,
 * searching and clearing the search. The runs are generated with fixed times and loaded into a
 * relay before the visitor arrives. The actions run in a fixed order, each starting from the page
 * as the one before left it, and the whole round is repeated three times. The shortest hold of
 * each action counts.
 */
import type { NostrEvent } from "nostr-tools/pure";
import { BrowserSlot } from "../e2e/browser-slot";
import { person } from "../world/people";
import type { World } from "../world/world";
import type { Figure } from "./figure";
import { longestHold } from "./page-hold";

const runCount = 500;
const owner = person("ada");
const coordinators = ["windrow", "pennywort", "teasel"].map(person);
const jobs = ["lint", "test", "pack"];

/** Runs of three coordinators, each with its jobs, on branches and for pull requests. */
function repositoryEvents(relay: string): NostrEvent[] {
  const announcement = {
    kind: 30617,
    tags: [
      ["d", "mill"],
      ["relays", relay],
    ],
  };
  const runs = Array.from({ length: runCount }, (_, i) => {
    const coordinator = coordinators[i % coordinators.length] ?? owner;
    const startedAt = 1_700_000_000 + i * 600;
    // Run 255 is a push to topic-15 of the build workflow and a failure, as 255 divides by 3 and 5
    // but not by 4. Its commit is ff, filled up in front to 40 hex digits, which keeps the ids of
    // the runs distinct.
    const about = [
      ["a", `30617:${owner.pubkey}:mill`],
      ["c", i.toString(16).padStart(40, "c0ffee")],
      ["w", `.ci/${["build", "links", "nightly"][i % 3]}.yml`],
      ["o", i % 4 ? "push" : "pull_request"],
      i % 4 ? ["r", `refs/heads/topic-${i % 20}`] : ["E", i.toString(16).padStart(64, "a")],
      ["started_at", String(startedAt)],
      ["conclusion", i % 5 ? "success" : "failure"],
    ];
    const results = jobs.map((job, position) =>
      coordinator.sign({
        kind: 9841,
        created_at: startedAt + position + 1,
        content: "42 tests passed\n".repeat(20),
        tags: [...about, ["job", job]],
      }),
    );
    // The results were made from the jobs in order, so a position names the same job in both
    // arrays.
    const accepted = results.map(({ id }, position) => ["q", id, "", "", jobs[position] ?? ""]);
    const result = { kind: 9842, created_at: startedAt + 60, tags: [...about, ["r", `${i}`], ...accepted] };
    return [...results, coordinator.sign(result)];
  });
  return [owner.sign(announcement), ...runs.flat()];
}

function addMill(world: World): string {
  world.relay("wss://mill.example").stored.load(repositoryEvents("wss://mill.example"));
  return `/${owner.npub}/mill.example/mill`;
}

/** Reading a page of 500 runs. */
export async function measure(): Promise<Figure[]> {
  const slot = await BrowserSlot.open();
  try {
    const path = addMill(await slot.enter());
    const page = await slot.visitor();
    // Locators look for their elements only when used, so they can be made before any page is
    // open.
    const runs = page.getByRole("region", { name: "Actions" }).getByRole("listitem");
    const search = page.getByRole("searchbox", { name: "Search workflow runs" });
    const actions: Record<string, () => Promise<unknown>> = {
      "opening it": async () => {
        await page.getByRole("link", { name: "Actions" }).click();
        await runs.first().waitFor();
      },
      "scrolling quickly through it": async () => {
        // The wheel turns whatever lies under the mouse, so the mouse has to be over the page
        // first.
        await page.mouse.move(600, 500);
        // Forty turns of 1,600 pixels ask for 64,000 pixels, with only 30 ms between them.
        for (let turn = 0; turn < 40; turn++) {
          await page.mouse.wheel(0, 1600);
          await page.waitForTimeout(30);
        }
      },
      "typing what to look for": () => search.pressSequentially("links topic-1", { delay: 150 }),
      "going back to all of them": () => search.fill(""),
    };
    const holds = new Map<string, number>();
    for (let turn = 0; turn < 3; turn++) {
      // Each round starts on another tab, so that opening the runs is work again.
      await page.goto(`${path}/about`);
      await page.getByRole("link", { name: "Actions" }).waitFor();
      for (const [name, action] of Object.entries(actions)) {
        const hold = await longestHold(page, action);
        // In the first round the map has no entry yet, and the hold is compared with itself.
        holds.set(name, Math.min(hold, holds.get(name) ?? hold));
      }
    }
    await slot.leave();
    return Array.from(holds, ([name, ms]) => ({
      name: `longest time that ${name} holds the page up`,
      ms,
      peer: { name: "what nobody notices", ms: 100 },
      atMost: 1,
    }));
  } finally {
    await slot.close();
  }
}
