/*
 * Makes up a large repository and announces it in the test world, so that the client can open it
 * like any other project. The history follows from arithmetic on the commit's number alone,
 * without chance, so each build has the same files, times and tags. Its folder then goes through
 * the step that signs an announcement and a state, loads both into the relays and hands the
 * repository to two servers. That step takes any folder with a main branch, so other sample
 * repositories can use it too.
 */
import { REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "../src/events/event-kinds";
import { graspCloneUrl, graspServiceWsUrl } from "../src/lib/grasp-service-address";
import { git } from "../world/git";
import { person } from "../world/people";
import { buildRepository, type HistoryWriter } from "../world/sample/build-repository";
import type { World } from "../world/world";

const owner = person("ada");
const author = { name: "Ada", email: "ada@example.org" };
const id = "quarry";

const fileCount = 2_400;
const commitCount = 5_000;
const tagCount = 1_000;
/**
 * No generated path ends in winch.ts, so later commits never overwrite this file and it keeps its
 * length.
 */
export const longFile = { path: "src/tools/crane/winch.ts", lines: 1_035 };
export const changedFiles = 22;

const areas = ["src", "tests", "docs", "tools"];
const parts = ["belt", "crane", "drill", "gate", "lamp", "pump", "rail", "scale", "tools", "wagon"];
const names = ["axle", "bolt", "chain", "clamp", "gear", "hook", "lever", "pulley", "spring", "valve"];

/**
 * Spreads the numbers over three levels of folders; the number at the end keeps each path unique.
 * For 57 the area is 57 % 4 = 1, the part 14 % 10 = 4, the inner folder 1 and the name 57 % 9 = 3,
 * which gives tests/lamp/crane/clamp-57.ts.
 */
function pathOf(number: number): string {
  const [area, part, inner] = [
    areas[number % 4],
    parts[(number >> 2) % 10],
    parts[Math.floor(number / 40) % 10],
  ];
  return `${area}/${part}/${inner}/${names[number % 9]}-${number}.ts`;
}

/**
 * Only each fourth line, from the first on, contains the number. Two texts of the same length with
 * different numbers therefore differ in just those lines: 8 of 30.
 */
function moduleText(number: number, lines: number): string {
  const line = (i: number) => {
    const name = `${names[i % 10]}${i}`;
    return i % 4 === 0
      ? `/** Keeps the ${name} from slipping, revision ${number}. */`
      : `export const ${name} = (load: number, rope = "${name}") => load * ${i} + rope.length;`;
  };
  return `${Array.from({ length: lines }, (_, i) => line(i)).join("\n")}\n`;
}

function write(history: HistoryWriter): void {
  const start = Date.UTC(2021, 2, 1) / 1000;
  const readme = `# quarry\n\nCranes, belts and pumps, moved by one program.\n\n${moduleText(0, 3)
    .split("\n")
    .map((line) => `- \`${line.slice(0, 40)}\``)
    .join("\n")}\n\nAsk the foreman before the first blast.\n`;
  const root = ["LICENSE", "Makefile", "package.json", "tsconfig.json", ".editorconfig", "CHANGES.md"];
  const first: [string, string][] = [
    ["README.md", readme],
    ...root.map((name): [string, string] => [name, `${name} of the quarry\n`]),
    [longFile.path, moduleText(1, longFile.lines)],
    ...Array.from({ length: fileCount }, (_, i): [string, string] => [pathOf(i), moduleText(i, 30)]),
  ];
  let head: number | undefined;
  for (let i = 0; i < commitCount; i++) {
    // The last commit touches more files than the others, so that the head of main has a larger
    // change to show.
    const touched = i === commitCount - 1 ? changedFiles : 1;
    const files = Array.from({ length: touched }, (_, j): [string, string] => {
      // Neither 37 nor 101 shares a factor with 2,400. So 2,400 commits in a row start at
      // different files, and the files within one commit are distinct: the last one takes 163,
      // 264, 365 and so on.
      const number = (i * 37 + j * 101) % fileCount;
      // Adding the commit's number makes the text differ from the file's first version, which was
      // made from the file number alone.
      return [pathOf(number), moduleText(number + i, 30)];
    });
    head = history.commit({
      ref: "refs/heads/main",
      parents: head === undefined ? [] : [head],
      author,
      time: start + i * 7_200,
      message: `Oil the ${names[i % 10]} of the ${parts[i % 7]}, round ${i}`,
      tree: "changes",
      files: i === 0 ? first : files,
    });
    // With 5,000 commits and 1,000 tags this marks every fifth commit; commit 1,235 becomes
    // v12.35. The commit count has to be a multiple of the tag count for this to come out even.
    if (i % (commitCount / tagCount) === 0)
      history.point(`refs/tags/v${Math.floor(i / 100)}.${i % 100}`, head);
  }
}

/** Puts a repository of a few thousand files and a thousand tags on two servers; gives its path in the client. */
export async function addLargeProject(world: World): Promise<{ path: string; head: string }> {
  // The source text of the functions that shape the history goes along, so a change in one of them
  // gives buildRepository a different string.
  const folder = await buildRepository(id, `${write} ${moduleText} ${pathOf}`, write);
  const { path } = await offerProject(world, id, "Cranes, belts and pumps", folder);
  return { path, head: await git(folder, ["rev-parse", "main"]) };
}

/** Announces a repository with all its branches and tags, and puts it on two servers; gives its path in the client. */
export async function offerProject(
  world: World,
  name: string,
  description: string,
  folder: string,
): Promise<{ path: string }> {
  // Each line holds a ref's name and its object, which become one tag of the state below, such as
  // ["refs/heads/main", "<hash>"]. For an annotated tag that is the tag object, not the commit.
  const refs = await git(folder, ["for-each-ref", "--format=%(refname) %(objectname)"]);
  const servers = world.services.DEFAULT_GRASP_SERVERS.slice(0, 2);
  const relays = servers.map(graspServiceWsUrl);
  const cloneUrls = servers.map((server) => graspCloneUrl(server, owner.npub, name));
  const announcement = owner.sign({
    kind: REPO_ANNOUNCEMENT_KIND,
    tags: [
      ["d", name],
      ["name", name],
      ["description", description],
      ["clone", ...cloneUrls],
      ["relays", ...relays],
      ["maintainers", owner.pubkey],
    ],
  });
  // HEAD is always given as main, so the folder must have a branch of that name.
  const state = owner.sign({
    kind: REPO_STATE_KIND,
    tags: [["d", name], ...refs.split("\n").map((line) => line.split(" ")), ["HEAD", "ref: refs/heads/main"]],
  });
  for (const relay of [
    ...relays,
    ...world.services.DEFAULT_GIT_INDEX_RELAYS,
    ...world.services.DEFAULT_EXTRA_RELAYS.slice(0, 1),
  ])
    world.relay(relay).stored.load([announcement, state]);
  // The servers get the same signed state as the relays, so both tell of the same branches and
  // tags.
  for (const server of world.graspServers.slice(0, 2))
    await server.offer(`${owner.npub}/${name}.git`, folder, state);
  return { path: `/${owner.npub}/${name}` };
}
