// Runs the browser journeys side by side: `npm run journeys [-- words…]`. With words, only the journeys whose
// file name or sentence holds one of them.
import { existsSync } from "node:fs";
import { mkdir, readdir, rm, writeFile } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { BrowserSlot, builtClient } from "./browser-slot";
import { freeProcessors } from "./free-processors";
import type { Journeys } from "./journey";

const at = (path: string) => fileURLToPath(new URL(path, import.meta.url));
const findingsFolder = at("../.cache/journeys");
const timeLimit = 600_000;
/** With more failures than these, the machine is not what they have in common. */
const MOST_TRIED_AGAIN = 5;

interface Named {
  title: string;
  journey: Journeys[string];
}

async function findJourneys(words: string[]): Promise<Named[]> {
  const found: Named[] = [];
  const files = (await readdir(at("."))).filter((name) => name.endsWith(".journey.ts")).sort();
  for (const file of files) {
    const { journeys }: { journeys: Journeys } = await import(at(file));
    for (const [name, journey] of Object.entries(journeys)) {
      found.push({ title: `${file.replace(".journey.ts", "")}: ${name}`, journey });
    }
  }
  const wanted = words.map((word) => word.toLowerCase());
  return found.filter(
    ({ title }) => wanted.length === 0 || wanted.some((word) => title.toLowerCase().includes(word)),
  );
}

async function run(slot: BrowserSlot, { title, journey }: Named): Promise<string | undefined> {
  const world = await slot.enter();
  let timer: NodeJS.Timeout | undefined;
  try {
    await Promise.race([
      journey({ world, visitor: (options) => slot.visitor(options) }),
      new Promise((_, reject) => {
        timer = setTimeout(() => reject(new Error(`not done after ${timeLimit / 1000} s`)), timeLimit);
      }),
    ]);
    if (slot.uncaught.length > 0) throw new Error(`The page threw: ${slot.uncaught.join("; ")}`);
    await slot.leave();
    return undefined;
  } catch (error) {
    const report = error instanceof Error ? (error.stack ?? error.message) : String(error);
    const folder = `${findingsFolder}/${title.replace(/[^\w]+/g, "-").slice(0, 80)}`;
    await mkdir(folder, { recursive: true });
    let number = 0;
    await slot.leave(async (page, log) => {
      number += 1;
      await page.screenshot({ path: `${folder}/page-${number}.png` }).catch(() => {});
      await writeFile(`${folder}/page-${number}.log`, [page.url(), ...log, ""].join("\n"));
    });
    const strangers = slot.strangers.length > 0 ? `\nnot played: ${slot.strangers.join(", ")}` : "";
    return `${report}${strangers}\npictures and logs: ${folder}`;
  } finally {
    clearTimeout(timer);
  }
}

if (!existsSync(`${builtClient}/index.html`))
  throw new Error("There is no built client: run `npm run build` first.");
await rm(findingsFolder, { recursive: true, force: true });
const queue = await findJourneys(process.argv.slice(2));
// Pages spend much of their time waiting, so two browsers get on even where there is room for one.
const slotCount = Math.min(queue.length, 6, Math.max(2, Math.round(await freeProcessors()) - 1));
let passed = 0;
const failures: Named[] = [];

async function runAll(
  slot: BrowserSlot,
  journeys: Named[],
  onFailure: (journey: Named) => void,
): Promise<void> {
  for (let next = journeys.shift(); next; next = journeys.shift()) {
    const start = Date.now();
    const failure = await run(slot, next);
    const seconds = ((Date.now() - start) / 1000).toFixed(1);
    console.log(`${failure ? "FAILED" : "passed"} ${next.title} (${seconds} s)`);
    if (failure) {
      console.log(failure.replace(/^/gm, "    "));
      onFailure(next);
    } else passed += 1;
  }
}

await Promise.all(
  Array.from({ length: slotCount }, async () => {
    const slot = await BrowserSlot.open();
    await runAll(slot, queue, (journey) => failures.push(journey));
    await slot.close();
  }),
);

// Beside others a page may take longer than anybody would wait. What fails alone, too, is a fault.
let failed = failures.length;
if (slotCount > 1 && failed > 0 && failed <= MOST_TRIED_AGAIN) {
  console.log(`Trying again, one at a time: ${failed}`);
  failed = 0;
  const slot = await BrowserSlot.open();
  await runAll(slot, failures, () => {
    failed += 1;
  });
  await slot.close();
}

console.log(`${passed} passed, ${failed} failed`);
process.exit(failed > 0 || passed === 0 ? 1 : 0);
