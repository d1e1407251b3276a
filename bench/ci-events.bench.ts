/*
 * Measures how long an open page of CI runs is held up when 1,000 signed events reach it in one
 * burst. Each batch is signed before the measuring starts, published to the relays of the world's
 * servers as the measured action, and then waited for on the page. Three batches with workflow
 * names of their own go through the same page, and the shortest hold becomes the figure.
 */
import { BrowserSlot } from "../e2e/browser-slot";
import { ExtensionSigner } from "../e2e/extension-signer";
import { signIn } from "../e2e/sign-in";
import { ciCoordinator, ciProvider } from "../world/ci-coordinator";
import { person } from "../world/people";
import type { World } from "../world/world";
import type { Figure } from "./figure";
import { longestHold } from "./page-hold";

const RUNS = 250;
const JOBS = 3;
const ada = person("ada");
const strangers = Array.from({ length: 25 }, (_, index) => person(`stranger ${index}`));

/** Runs with their jobs: every other one of a service that a maintainer asked for, the rest of strangers. */
function signRuns(name: string) {
  const now = Math.floor(Date.now() / 1000);
  const about = [
    ["a", `30617:${ada.pubkey}:hedgerow`],
    ["started_at", String(now - 100)],
  ];
  return Array.from({ length: RUNS }, (_, run) => {
    // Run 27 goes to stranger 2, since 27 % 25 is 2. The odd runs reach all 25 strangers, because
    // 25 is odd itself.
    const stranger = run % 2 === 0 ? undefined : strangers[run % strangers.length];
    // The names end in 0 to 3 and even runs get only 0 or 2, so the workflow ending in 0, which
    // the measurement waits for, is never a stranger's.
    const workflow = ["w", `.ci/${name}-${run % 4}.yml`];
    const jobs = Array.from({ length: JOBS }, (_, job) =>
      (stranger ?? ciProvider).sign({
        kind: 9841,
        created_at: now,
        tags: [...about, workflow, ["job", `job ${job}`], ["conclusion", "success"]],
        content: "a line of the log\n".repeat(50),
      }),
    );
    // The result quotes its jobs by id, so they have to be signed before it.
    const result = (stranger ?? ciCoordinator).sign({
      kind: 9842,
      created_at: now,
      tags: [...about, workflow, ["conclusion", "success"], ...jobs.map(({ id }) => ["q", id])],
    });
    return [...jobs, result];
  }).flat();
}

function publish(world: World, events: ReturnType<typeof signRuns>): void {
  for (const { relay } of world.graspServers) for (const event of events) relay.publish(event);
}

/** The page of a repository's runs while CI services have much to say. */
export async function measure(): Promise<Figure[]> {
  const slot = await BrowserSlot.open();
  try {
    const world = await slot.enter();
    const page = await slot.visitor({ extension: new ExtensionSigner(person("ben")) });
    await signIn(page);
    await page.goto(`/${ada.npub}/hedgerow/actions`);
    await page.getByText("release.yml").first().waitFor();
    await page.waitForTimeout(5_000);

    // A busy machine may hold any of them up: the best of three counts.
    const holds: number[] = [];
    for (const name of ["first", "second", "third"]) {
      const events = signRuns(name);
      holds.push(await longestHold(page, async () => publish(world, events)));
      // Without this wait, drawing this batch could fall into the measurement of the next one.
      await page.getByText(`${name}-0.yml`).first().waitFor();
    }
    await slot.leave();
    return [
      {
        name: `longest time that ${RUNS * (JOBS + 1)} arriving CI events hold the page up`,
        ms: Math.min(...holds),
        peer: { name: "what nobody notices", ms: 100 },
        atMost: 1,
      },
    ];
  } finally {
    await slot.close();
  }
}
