/*
 * Makes a large git history out of plain arithmetic, so that the same authors give the same names,
 * facts, dates and commits. A number stands for an island, and its name, sea, path and facts are
 * worked out from it. The history first charts the islands, one sea per commit, then corrects one
 * island per commit, and buildRepository turns it into a folder on disk.
 */
import { buildRepository, type HistoryWriter, type Identity } from "./build-repository";

const starts =
  "Skerra Brim Hald Tor Fen Lyng Ox Sund Var Ulv Kvit Rau Grim Stor Lang Myr Tind Hest Lam Svart Egg Ask Bjorn Ern Fugl Geit Hav Is Jar Kalv Lom Mel Nes Orm Pil Rens Sel Tarn Ut Vind".split(
    " ",
  );
/**
 * The leading space makes the first entry an empty string, so some names have no middle: island 0
 * is Skerraey.
 */
const middles =
  " a al an ar as bru da el en er fla ga gra he hol i il ka kle la li ma na o or ra sa ste ta".split(" ");
const ends = "ey holm sker vik ness oe ay lund haug stein sund fjall wick ster torp dal berg".split(" ");
const seas =
  "Amber Ash Birch Calm Cinder Copper Dawn Drift Dusk Far Flint Glass Gull Hollow Iron Juniper Kelp Lantern Lichen Long Marsh Mist Moss Narrow North Otter Pale Pebble Plover Quiet Reed Rime Salt Shale Silver Slate Tern Thistle Umber Winter".split(
    " ",
  );

const filesPerSea = 500;
const fileCount = seas.length * filesPerSea;
const commitCount = 5000;
const tagCount = 1500;

/** The name of the island with that number; no two are alike. */
export function islandName(number: number): string {
  // There are 40 × 30 × 17 = 20,400 combinations. 7919 shares no factor with that, so the 20,000
  // numbers in use fall on different ones; lists of other lengths must keep both facts true.
  // Island 1 gives 7919, which splits into start 39, middle 17 and end 6: Vindilay.
  const scattered = (number * 7919) % (starts.length * middles.length * ends.length);
  const start = starts[scattered % starts.length] ?? "";
  const middle = middles[Math.floor(scattered / starts.length) % middles.length] ?? "";
  const end = ends[Math.floor(scattered / starts.length / middles.length)] ?? "";
  return start + middle + end;
}

export const seaOf = (number: number) => `${seas[Math.floor(number / filesPerSea) % seas.length]} Sea`;
const pathOf = (number: number) =>
  `islands/${seaOf(number).toLowerCase().replace(" ", "-")}/${islandName(number).toLowerCase()}.json`;

function island(number: number, revision: number): string {
  // Revision 0 is the first charting and has no checked year. A correction passes its commit
  // number as the revision, which adds the year and can shift height and people.
  const facts = {
    name: islandName(number),
    sea: seaOf(number),
    position: [54 + (number % 1709) / 100, -8 + (number % 2411) / 100],
    highest: 3 + ((number * 37 + revision * 11) % 480),
    people: (number * 13 + revision) % 7 === 0 ? (number * 17 + revision) % 900 : 0,
    ...(revision > 0 && { checked: 2015 + (revision % 10) }),
  };
  return `${JSON.stringify(facts, undefined, 2)}\n`;
}

/** A large one: 20,000 files, 5,000 commits and 1,500 tags. Its dates are fixed, so it is made only once. */
export function buildArchipelago(authors: readonly Identity[]): Promise<string> {
  const write = (history: HistoryWriter) => {
    const start = Date.UTC(2019, 0, 7, 8) / 1000;
    const step = (6 * 365 * 86_400) / commitCount;
    const readme = `# archipelago\n\nEvery island of forty seas, one file each: where it lies, how high it rises, who lives there.\n${fileCount.toLocaleString("en")} islands so far. Corrections are welcome from anyone who has been there.\n`;
    // Mark of the newest commit. It is undefined only before the first one, which therefore
    // becomes the root.
    let head: number | undefined;
    const commit = (message: string, files: [string, string][], number: number) => {
      const author = authors[(number * 7) % authors.length] ?? { name: "Ada", email: "ada@example.org" };
      const time = Math.round(start + number * step);
      const parents = head === undefined ? [] : [head];
      head = history.commit({
        ref: "refs/heads/main",
        parents,
        author,
        time,
        message,
        tree: "changes",
        files,
      });
      // Numbers 0, 3, 6 up to 4497 get a tag, 1,500 in all. Commits are about ten and a half hours
      // apart, so several share a date, and the number keeps their tags distinct.
      if (number % 3 === 0 && number / 3 < tagCount) {
        const date = new Date(time * 1000).toISOString().slice(0, 10).replaceAll("-", ".");
        history.point(`refs/tags/${date}-${number}`, head);
      }
    };
    seas.forEach((sea, i) => {
      const numbers = Array.from({ length: filesPerSea }, (_, j) => i * filesPerSea + j);
      const files = numbers.map((number): [string, string] => [pathOf(number), island(number, 0)]);
      if (i === 0) files.push(["README.md", readme]);
      commit(`Chart the ${sea} Sea`, files, i);
    });
    for (let i = seas.length; i < commitCount; i++) {
      // 6151 shares no factor with 20,000, so no island is corrected twice. Commit 40 takes island
      // 6040, in the Gull Sea.
      const number = (i * 6151) % fileCount;
      const wording =
        ["Measure % again", "Correct the position of %", "Count who lives on %", "Ask about %"][i % 4] ?? "%";
      commit(wording.replace("%", islandName(number)), [[pathOf(number), island(number, i)]], i);
    }
  };
  // The source text of these functions is the key, so an edit to one of them leads to a new
  // folder.
  return buildRepository("archipelago", `${write} ${island} ${pathOf}`, write);
}
