/*
 * Builds a git repository full of awkward names, contents and refs. `oddFiles` fills the first
 * commit, `everyChange` alters those files on a side branch, and `manyModules` supplies two
 * revisions that make a very long diff. `buildThicket` hands `buildRepository` a callback that
 * writes the history commit by commit. Each commit gives back a mark that later commits, tags and
 * branches refer to, so parents have to be written before their children.
 */
import { buildRepository, type HistoryWriter, type Identity, type SpecialFile } from "./build-repository";

/** The smallest picture there is, as a file that is no text. */
const picture = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAgAAAAICAIAAABLbSncAAAAHElEQVQI12P4z8DwHx9mIKyAgYGBgZFQCSMjAwMDAN5+Cf0lRQ1ZAAAAAElFTkSuQmCC",
  "base64",
);

const signature = `-----BEGIN SSH SIGNATURE-----
U1NIU0lHAAAAAQAAADMAAAALc3NoLWVkMjU1MTkAAAAgEXAMPLEonlyThisSignsNothingAt
AllAAAAA2dpdAAAAAAAAAAGc2hhNTEyAAAAUwAAAAtzc2gtZWQyNTUxOQ==
-----END SSH SIGNATURE-----`;

/**
 * Rounds up to whole pieces of ten characters and cuts off the rest, so a line has exactly the
 * length asked for: 121 takes 13 pieces, 130 characters, and keeps 121 of them.
 */
const ruler = (length: number) => `${"----+----|".repeat(Math.ceil(length / 10))}`.slice(0, length);

/** Names that trip up programs; each file says why it is here. */
const oddFiles: [string, string | Buffer | SpecialFile][] = [
  [
    "README.md",
    "# thicket\n\nA repository of everything that trips up programs that read repositories.\n\n![dot](pixel.png)\n\n- [A folder named C#](docs/C%23/notes.md)\n- [100% real?](100%25%20real%3F.md)\n",
  ],
  ["docs/C#/notes.md", "A number sign in a folder's name ends an address unless it is written as %23.\n"],
  ["docs/C#/Program.cs", `// line 1\n${Array.from({ length: 40 }, (_, i) => `// line ${i + 2}\n`).join("")}`],
  ["100% real?.md", "A percent sign that escapes nothing, and a question mark.\n"],
  ["two words & more/a+b=c.txt", "Spaces, an ampersand, a plus and an equals sign.\n"],
  ["日本語/読んで.md", "Names beyond Latin letters.\n"],
  ['"caf\\351.txt"', "This name is written in Latin-1: its last letter is a single byte, 0xE9.\n"],
  ["constructor", "Every JavaScript object already has one.\n"],
  ["__proto__/toString", "So do these.\n"],
  ["proposals/issues.md", "A folder named like a page.\n"],
  ["commits/main/tree.md", "Another.\n"],
  ["empty.txt", ""],
  ["no-newline.txt", "The last line just stops"],
  ["windows.txt", "Lines that end\r\nin two characters\r\n"],
  ["ruler.txt", `${ruler(120)}\n${ruler(121)}\n${ruler(4000)}\n`],
  ["pixel.png", picture],
  ["noise.bin", Buffer.from(Array.from({ length: 4096 }, (_, i) => (i * i * 31) % 256))],
  [
    "branch.svg",
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24"><path d="M4 20C12 18 18 12 20 4" stroke="#8b2874" fill="none"/></svg>\n',
  ],
  ["run.sh", { mode: "100755", content: "#!/bin/sh\necho thorns\n" }],
  ["latest", { mode: "120000", content: "docs/C#/notes.md" }],
];

/**
 * Takes the content type from `oddFiles`, so a kind of content allowed there is allowed here too.
 * Undefined stands for a path that is left without content, such as the old path of a file that
 * moved.
 */
type Files = [path: string, file: (typeof oddFiles)[number][1] | undefined][];

/** Something happens to the odd files in every way there is, so that a diff has to tell all of it. */
const everyChange: Files = [
  ["README.md", "# thicket\n\nA repository of everything that trips up programs that show differences.\n"],
  ["docs/C#/Program.cs", undefined],
  [
    "src/Program.cs",
    `// line 1\n${Array.from({ length: 40 }, (_, i) => (i === 20 ? "// changed on the way\n" : `// line ${i + 2}\n`)).join("")}`,
  ],
  ["two words & more/a+b=c.txt", undefined],
  ["two words & more/c=a+b.txt", "Spaces, an ampersand, a plus and an equals sign.\n"],
  ["日本語/読んで.md", "Names beyond Latin letters, and texts: 藪の中。\n"],
  ['"caf\\351.txt"', "This name is written in Latin-1: its last letter is a single byte.\n"],
  ["constructor", undefined],
  ["empty.txt", undefined],
  ["new-and-empty.txt", ""],
  ["no-newline.txt", "The last line no longer just stops\n"],
  ["no-newline-either.txt", "This one does"],
  ["windows.txt", "Lines that end\nin one character\n"],
  ["ruler.txt", `${ruler(119)}\n${ruler(121)}!\n${ruler(4001)}\n`],
  ["query.sql", "select thorn\n-- a/query.sql\nfrom hedge;\n"],
  ["pixel.png", Buffer.concat([picture, Buffer.from("\0")])],
  ["noise.bin", Buffer.from(Array.from({ length: 4096 }, (_, i) => (i * i * 37) % 256))],
  ["run.sh", "#!/bin/sh\necho thorns\n"],
  ["latest", { mode: "120000", content: "src/Program.cs" }],
  ["library", { mode: "160000", content: "5".repeat(40) }],
];

/** Three hundred modules, of which another revision changes 20,000 lines. */
function manyModules(revision: 0 | 1): Files {
  return Array.from({ length: 300 }, (_, number) => {
    // Only the body line depends on the revision. That makes 300 × 34 = 10,200 replaced lines,
    // which a diff shows as 10,200 removed and 10,200 added.
    const functions = Array.from({ length: 34 }, (_, i) => {
      // The number keeps names unique within a module once the four verbs repeat: prune0, graft1,
      // water2, bend3, prune4.
      const name = `${["prune", "graft", "water", "bend"][i % 4]}${i}`;
      const body =
        revision === 0 ? `  return shoots.slice(${i}); // as before` : `  return [...shoots, ${i + number}];`;
      return `export function ${name}(shoots: number[]): number[] {\n${body}\n}\n`;
    });
    // Twenty modules share a folder, so plant-45 lies in bed-2 and the last folder is bed-14. The
    // path ignores the revision, so the second revision changes files instead of adding new ones.
    return [`src/bed-${Math.floor(number / 20)}/plant-${number}.ts`, functions.join("\n")];
  });
}

/** Merges of every kind, roots that share nothing, tags of every kind, and names that need care everywhere. */
export function buildThicket(now: number, author: Identity): Promise<string> {
  const write = (history: HistoryWriter) => {
    // Counts back from `now` in seconds, so a larger number is an older commit: `day(300)` is
    // 25,920,000 seconds before `now`.
    const day = (daysAgo: number) => now - daysAgo * 86_400;
    /** What each commit has grown beside the odd files; a merge holds what all its parents hold. */
    const grown = new Map<number, Map<string, string>>();
    // Commits one more line of text to a log file named after the ref, and returns the mark by
    // which later commits can take this one as a parent.
    const grow = (ref: string, parents: number[], daysAgo: number, message: string) => {
      // A new map each time, so adding to it leaves the parents' maps as they were. The first
      // commit is not in `grown`, and a root has no parents; in both cases the map starts out
      // empty.
      const files = new Map(parents.flatMap((parent) => [...(grown.get(parent) ?? [])]));
      // Everything but ASCII letters, digits and underscores becomes a hyphen, so
      // `refs/heads/fix/issue#42` writes to `log/fix-issue-42.txt`.
      const path = `log/${ref.replace("refs/heads/", "").replace(/\W/g, "-")}.txt`;
      files.set(path, `${files.get(path) ?? ""}${message}\n`);
      // The whole map is handed over, not just the file that got a line, so a merge also writes
      // the log files that came from its other parents.
      const mark = history.commit({
        ref,
        parents,
        author,
        time: day(daysAgo),
        message,
        tree: "changes",
        files,
      });
      // Without this entry, children of the commit would start with no log files.
      grown.set(mark, files);
      return mark;
    };

    const main = "refs/heads/main";
    let head = history.commit({
      ref: main,
      parents: [],
      author,
      time: day(300),
      message: "Plant the first thorns",
      tree: "changes",
      files: oddFiles,
    });
    // Kept because `head` moves on, while a tag further down still has to point at the very first
    // commit.
    const first = head;
    // One commit a day, from 299 days ago down to 180. The branches that follow are younger than
    // that, so time keeps running forwards along the history.
    for (let i = 1; i <= 120; i++) head = grow(main, [head], 300 - i, `Let shoot ${i} grow`);

    // All three branches start from the same commit of main. The first is merged alone, the other
    // two together in a single commit with three parents.
    const fix = grow("refs/heads/fix/issue#42", [head], 170, "Bind what issue #42 shook loose");
    const wide = grow("refs/heads/feature/über-wide", [head], 169, "Grow sideways");
    const tall = grow("refs/heads/feature/tall", [head], 168, "Grow upwards");
    head = grow(main, [head, fix], 160, "Merge branch 'fix/issue#42'");
    head = grow(main, [head, wide, tall], 150, "Merge branches 'feature/über-wide' and 'feature/tall'");
    // No parents makes this a second root, so the merge after it joins two histories without a
    // common ancestor.
    const stranger = grow("refs/heads/graft", [], 140, "Start from nothing");
    head = grow(main, [head, stranger], 130, "Graft on a tree with other roots");
    // A branch and a tag share the name `stable` but point at different commits, so the short name
    // alone does not tell which one is meant.
    history.point("refs/heads/stable", head);
    history.point("refs/tags/stable", first);
    history.annotatedTag(
      "v1.0",
      head,
      author,
      day(120),
      "Thicket 1.0\n\nThe first one with a hedge around it.",
    );
    head = grow(
      main,
      [head],
      60,
      "Cut back\n\nThe subject stands above, this is the rest: it names\nhttps://example.org and nostr:npub1 and <script>alert(1)</script>.",
    );
    const change = (ref: string, parent: number, daysAgo: number, message: string, files: Files) =>
      history.commit({ ref, parents: [parent], author, time: day(daysAgo), message, tree: "changes", files });
    // The mark is not kept and `head` stays put, so main never contains this commit.
    change("refs/heads/every-change", head, 50, "Change a file in every way there is", everyChange);
    // The second revision needs this mark as its parent; the long diff is the one between these
    // two commits.
    const planted = change("refs/heads/overgrown", head, 49, "Plant three hundred beds", manyModules(0));
    change("refs/heads/overgrown", planted, 48, "Tend every bed at once", manyModules(1));
    history.annotatedTag("v1.1-rc#1", head, author, day(59), `Nearly 1.1\n${signature}`);
    grow("refs/heads/wip/half-done%", [head], 20, "Leave this for later");
    history.point("refs/tags/a/b/c", head);
  };
  // A function in a template string turns into its source text. Editing `write` or `manyModules`
  // therefore changes this argument, just as another `now` or a change to either table does.
  return buildRepository(
    "thicket",
    `${now} ${write} ${JSON.stringify([oddFiles, everyChange])} ${manyModules}`,
    write,
  );
}
