// Runs every *.bench.ts here, or those whose name holds the word given, and prints each figure against its peer.
// A bench file exports `measure`, which gives its figures. One that fails doesn't keep the others from running.
import { readdirSync } from "node:fs";
import type { Figure } from "./figure";

const word = process.argv[2] ?? "";
const files = readdirSync(import.meta.dirname).filter(
  (file) => file.endsWith(".bench.ts") && file.includes(word),
);
if (files.length === 0) throw new Error(`No benchmark has "${word}" in its name`);

async function figuresOf(file: string): Promise<Figure[]> {
  const { measure }: { measure: () => Figure[] | Promise<Figure[]> } = await import(`./${file}`);
  return measure();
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
  for (const { name, ms, peer, unit, atMost } of figures) {
    const ratio = ms / peer.ms;
    const isOver = atMost !== undefined && ratio > atMost;
    if (isOver) process.exitCode = 1;
    const limit = atMost === undefined ? "" : ` (${isOver ? "TOO MUCH, " : ""}at most ${atMost})`;
    console.log(
      `  ${name}: ${unit ? ms : ms.toFixed(1)} ${unit ?? "ms"}, ${ratio.toFixed(2)} × ${peer.name}${limit}`,
    );
  }
}
if (failed.length > 0) {
  console.log(`Not measured, since they failed: ${failed.join(", ")}`);
  process.exitCode = 1;
}
process.exit(); // what was measured may have left timers running
