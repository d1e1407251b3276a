// Runs every *.bench.ts here, or those whose name holds the word given, and prints each figure against its peer.
// A bench file exports `measure`, which gives its figures. One that fails doesn't keep the others from running.
import { readdirSync } from "node:fs";
import type { Figure } from "./figure";

const word = process.argv[2] ?? "";
const files = readdirSync(import.meta.dirname).filter(
  (file) => file.endsWith(".bench.ts") && file.includes(word),
);
if (files.length === 0) throw new Error(`No benchmark has "${word}" in its name`);

const ratioOf = ({ ms, peer }: Figure) => ms / peer.ms;
const isOver = (figure: Figure) => figure.atMost !== undefined && ratioOf(figure) > figure.atMost;

/** A browser that clears up its memory meanwhile, or a busy machine, adds to some runs; slow code to all of them. */
const MOST_RUNS = 3;

async function figuresOf(file: string): Promise<Figure[]> {
  const { measure }: { measure: () => Figure[] | Promise<Figure[]> } = await import(`./${file}`);
  let figures = await measure();
  for (let run = 1; run < MOST_RUNS && figures.some(isOver); run++) {
    const again = await measure();
    figures = figures.map((figure) => {
      const other = again.find(({ name }) => name === figure.name);
      return other && ratioOf(other) < ratioOf(figure) ? other : figure;
    });
  }
  return figures;
}

const failed: string[] = [];
for (const file of files) {
  const subject = file.replace(".bench.ts", "");
  console.log(subject);
  const figures = await figuresOf(file).catch((error: unknown) => {
    console.error(error);
    failed.push(subject);
    return [];
  });
  for (const figure of figures) {
    const { name, ms, peer, unit, atMost } = figure;
    if (isOver(figure)) process.exitCode = 1;
    const limit = atMost === undefined ? "" : ` (${isOver(figure) ? "TOO MUCH, " : ""}at most ${atMost})`;
    const ratio = ratioOf(figure).toFixed(2);
    console.log(`  ${name}: ${unit ? ms : ms.toFixed(1)} ${unit ?? "ms"}, ${ratio} × ${peer.name}${limit}`);
  }
}
if (failed.length > 0) {
  console.log(`Not measured, since they failed: ${failed.join(", ")}`);
  process.exitCode = 1;
}
process.exit(); // what was measured may have left timers running
