import { writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { noteEncode } from "nostr-tools/nip19";
import type { NostrEvent } from "nostr-tools/pure";
import type { Page } from "playwright-core";
import { openDoor } from "../world/doors";
import { git } from "../world/git";
import { type PatchMail, patchMails } from "../world/patch-mails";
import { type Person, person } from "../world/people";
import type { World } from "../world/world";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Fixture, type Journeys } from "./journey";
import { signIn } from "./sign-in";

const [ada, chioma, dmitri] = [person("ada"), person("chioma"), person("dmitri")];
const [elif, jonas] = [person("elif"), person("jonas")];

interface Repository {
  owner: Person;
  id: string;
}
const hedgerow = { owner: ada, id: "hedgerow" };
const kettle = { owner: chioma, id: "kettle" };

const pathOf = ({ owner, id }: Repository) => `${owner.npub}/${id}.git`;
const itemTags = ({ owner, id }: Repository, subject: string) => [
  ["a", `30617:${owner.pubkey}:${id}`],
  ["p", owner.pubkey],
  ["subject", subject],
];
const publish = (world: World, ...events: NostrEvent[]) => {
  for (const event of events) world.graspServers[0]?.relay.publish(event);
};

let copies = 0;
/** A new copy of the repository, as somebody on another machine gets it from its first server. */
async function clone({ graspServers: [server] }: World, repository: Repository): Promise<string> {
  assert(server);
  const path = pathOf(repository);
  const folder = join(dirname(await server.git.repository(path)), `copy-${copies++}`); // goes with this world
  const door = await openDoor("plain", () => server);
  await git("/", ["clone", "-q", `http://localhost:${door.port}/${path}`, folder]);
  await door.close();
  return folder;
}

/** Commits one version of a file after the other. */
async function commit(
  folder: string,
  from: string,
  versions: [file: string, text: string, message: string][],
) {
  await git(folder, ["checkout", "-q", "-b", "proposal", from]);
  for (const [file, text, message] of versions) {
    await writeFile(join(folder, file), text);
    await git(folder, ["add", "."]);
    await git(folder, ["commit", "-q", "-m", message]);
  }
}

/** Pushes what stands in the folder to a fork on another host, and asks to have it merged. */
async function openPullRequest(world: World, repository: Repository, author: Person, folder: string) {
  const fork = `${author.name}/${repository.id}.git`;
  await git(folder, ["push", "-q", await world.gitHost.repository(fork), "proposal"]);
  const pullRequest = author.sign({
    kind: 1618,
    content: "As we said.",
    tags: [
      ...itemTags(repository, await git(folder, ["log", "-1", "--format=%s"])),
      ["c", await git(folder, ["rev-parse", "HEAD"])],
      ["clone", `${world.origin("git")}/${fork}`],
      ["merge-base", await git(folder, ["merge-base", "main", "HEAD"])],
    ],
  });
  publish(world, pullRequest);
  return pullRequest;
}

/** Elif's pull request to hedgerow for one new file, and where she made it. */
async function proposeAuthors(world: World) {
  const fork = await clone(world, hedgerow);
  await commit(fork, "main", [["AUTHORS", "Ada\n", "Name Ada"]]);
  return { fork, pullRequest: await openPullRequest(world, hedgerow, elif, fork) };
}

/** Adds a commit to a pull request, as somebody whose clock is ahead by so many seconds. */
async function pushMore(
  world: World,
  pullRequest: NostrEvent,
  folder: string,
  [file, text, message]: [file: string, text: string, message: string],
  by = elif,
  ahead = 0,
): Promise<void> {
  const time = Math.floor(Date.now() / 1000) + ahead;
  await writeFile(join(folder, file), text);
  await git(folder, ["add", "."]);
  await git(folder, ["commit", "-q", "-m", message], { env: { GIT_COMMITTER_DATE: `${time} +0000` } });
  await git(folder, ["push", "-q", "-f", await world.gitHost.repository("elif/hedgerow.git"), "proposal"]);
  const place = pullRequest.tags.filter(([name = ""]) => ["a", "p", "clone", "merge-base"].includes(name));
  const tags = [
    ["E", pullRequest.id],
    ["P", elif.pubkey],
    ["c", await git(folder, ["rev-parse", "HEAD"])],
  ];
  publish(world, by.sign({ kind: 1619, created_at: time, tags: [...place, ...tags] }));
}

const after = (root: NostrEvent, previous: NostrEvent) => [
  ["e", root.id, "", "root"],
  ["e", previous.id, "", "reply"],
];

function signPatch(repository: Repository, author: Person, mail: PatchMail | undefined, place: string[][]) {
  assert(mail);
  const { content, tags } = mail;
  return author.sign({ kind: 1617, content, tags: [...itemTags(repository, ""), ...tags, ...place] });
}

/** One patch for each commit since main, or since another one. Each names only the one before it. */
async function mailSeries(repository: Repository, author: Person, folder: string, since = "main") {
  const series: NostrEvent[] = [];
  for (const mail of await patchMails(folder, since)) {
    const previous = series.at(-1);
    const place = previous ? ["e", previous.id, "", "reply"] : ["t", "root"];
    series.push(signPatch(repository, author, mail, [place]));
  }
  return series;
}

async function openAsMaintainer(
  { visitor }: Fixture,
  { owner, id }: Repository,
  item: { id: string },
  maintainer = owner,
) {
  const page = await visitor({ extension: new ExtensionSigner(maintainer) });
  await signIn(page);
  await page.goto(`/${owner.npub}/${id}/prs/${noteEncode(item.id)}`);
  return { page, panel: page.getByRole("region", { name: "Merge" }) };
}

async function confirm(page: Page, button: string, answer: string): Promise<void> {
  await page.getByRole("button", { name: button, exact: true }).click();
  await page.getByRole("button", { name: answer }).click();
}

/** A pull request whose merge by Ada fails, as Chioma pushes to main and a new branch, notes, at the same moment. */
async function preparePushDuringMerge({ world }: Fixture) {
  const { pullRequest } = await proposeAuthors(world);
  const work = await clone(world, hedgerow);
  await commit(work, "main", [["NOTES", "Chioma\n", "Take notes"]]);
  const tip = await git(work, ["rev-parse", "HEAD"]);
  const states = { kinds: [30618], "#d": ["hedgerow"] };
  const [current] = world.graspServers[0]?.relay.stored.query([states]) ?? [];
  assert(current);
  const refs = current.tags.map((tag) => (tag[0] === "refs/heads/main" ? ["refs/heads/main", tip] : tag));
  const tags = [...refs, ["refs/heads/notes", tip]];
  let theirs: NostrEvent | undefined;
  for (const server of world.graspServers) {
    server.holdsStatesBack = false; // it announces the merge that the other push keeps out
    const { houseRule } = server.relay;
    server.relay.houseRule = async (event) => {
      if (event.kind === 30618 && event.pubkey === ada.pubkey && server.relay.houseRule !== houseRule) {
        server.relay.houseRule = houseRule;
        theirs ??= chioma.sign({ ...current, created_at: event.created_at - 1, tags });
        for (const owner of [ada, person("ben"), chioma]) {
          const path = `${owner.npub}/hedgerow.git`;
          const folder = await server.git.repository(path);
          await git(work, ["push", "-qf", folder, "HEAD:main", "HEAD:notes"]);
        }
        server.relay.publish(theirs);
      }
      return houseRule?.(event);
    };
  }
  const assertNotesStay = async () =>
    assert.equal(await git(await clone(world, hedgerow), ["rev-parse", "origin/notes"]), tip);
  return { pullRequest, assertNotesStay };
}

export const journeys: Journeys = {
  "what somebody pushed who is gone stays after the next merge and save, on a slow connection": async (
    fixture,
  ) => {
    const { world, visitor } = fixture;
    const { fork, pullRequest } = await proposeAuthors(world);
    const [current] =
      world.graspServers[0]?.relay.stored.query([{ kinds: [30618], "#d": ["hedgerow"] }]) ?? [];
    assert(current);
    const main = await git(fork, ["rev-parse", "main"]);
    const created_at = Math.floor(Date.now() / 1000) - 60;
    const tags = [...current.tags, ["refs/heads/harvest", main]];
    const state = chioma.sign({ kind: 30618, created_at, tags });
    const addresses = [30617, 30618].map((kind) => ["a", `${kind}:${chioma.pubkey}:hedgerow`]);
    const deletion = chioma.sign({ kind: 5, created_at: created_at + 1, tags: addresses });
    for (const { relay } of world.graspServers) {
      await relay.houseRule?.(state);
      relay.publish(deletion);
    }

    const { page, panel } = await openAsMaintainer(fixture, hedgerow, pullRequest);
    await panel.getByText("Somebody who no longer maintains this repository pushed harvest").waitFor();
    for (const server of world.graspServers) server.git.conduct.delay = 4000;
    await confirm(page, "Merge", "Confirm merge");
    await panel.getByText("PR merged into main").waitFor();
    assert.equal(await git(await clone(world, hedgerow), ["rev-parse", "origin/harvest"]), main);

    await page.goto(`/${ada.npub}/hedgerow/settings`);
    await page.getByLabel("Add maintainers").fill(elif.npub);
    await page.getByTitle("Stage maintainer invitation").click();
    await page.getByLabel(`Remove relationship ${person("ben").pubkey}`).click();
    await page.getByRole("button", { name: "main", exact: true }).click();
    await page.getByRole("menuitemradio", { name: "harvest" }).click();
    await page.getByRole("button", { name: "Save changes" }).click();
    await page.waitForURL("**/about");
    const stranger = await visitor();
    await stranger.goto(`/${ada.npub}/hedgerow/about`);
    await stranger.getByText("Invited maintainer", { exact: true }).waitFor();
    await stranger.goto(`/${ada.npub}/hedgerow`);
    await stranger.getByRole("button", { name: "harvest" }).waitFor();
  },

  "what somebody merged who left is back before the next merge, though servers took it back": async (
    fixture,
  ) => {
    const { world } = fixture;
    const { pullRequest } = await proposeAuthors(world);
    const work = await clone(world, hedgerow);
    await commit(work, "main", [["NOTES", "Chioma\n", "Take notes"]]);
    const tip = await git(work, ["rev-parse", "HEAD"]);
    const findLatest = (kind: number, author?: Person) =>
      world.graspServers[0]?.relay.stored.query([
        { kinds: [kind], "#d": ["hedgerow"], ...(author && { authors: [author.pubkey] }) },
      ])[0];
    const [current, announcement] = [findLatest(30618), findLatest(30617, chioma)];
    assert(current && announcement);
    const left = Math.floor(Date.now() / 1000) - 60;
    const refs = current.tags.map((tag) => (tag[0] === "refs/heads/main" ? ["refs/heads/main", tip] : tag));
    const ended = announcement.tags.map((tag) =>
      tag[0] === "m" && tag[1] === chioma.pubkey ? [...tag, `${left}`] : tag,
    );
    for (const server of world.graspServers) {
      for (const owner of [ada, person("ben"), chioma]) {
        const folder = await server.git.repository(`${owner.npub}/hedgerow.git`);
        await git(work, ["push", "-qf", folder, "HEAD:refs/heads/gone"]);
        await git(folder, ["update-ref", "-d", "refs/heads/gone"]);
      }
      server.relay.publish(chioma.sign({ ...current, created_at: left - 60, tags: refs }));
      server.relay.publish(chioma.sign({ ...announcement, created_at: left, tags: ended }));
    }

    const { page, panel } = await openAsMaintainer(fixture, hedgerow, pullRequest);
    await confirm(page, "Merge", "Confirm merge");
    await panel.getByText(`moved main on to ${tip.slice(0, 8)}`).waitFor();
    await panel.getByRole("button", { name: "Recheck" }).click();
    await confirm(page, "Merge", "Confirm merge");
    await panel.getByText("PR merged into main").waitFor();
    assert.equal(await git(await clone(world, hedgerow), ["rev-parse", "origin/main^1"]), tip);
  },

  "a pull request from a fork lands on every server as git itself would merge it": async (fixture) => {
    const { world } = fixture;
    const subjects = [
      "Nobody knows who made this",
      ...Array.from({ length: 8 }, (_, i) => `Rose ${i + 1} has thorns`),
    ];
    const issues = subjects.map((subject) => elif.sign({ kind: 1621, tags: itemTags(hedgerow, subject) }));
    publish(world, ...issues);
    const fixes = issues.map(({ id }) => `Fixes #${id.slice(0, 8)}`).join("\n");
    const fork = await clone(world, hedgerow);
    await commit(fork, "main~2", [["AUTHORS", "Ada\nElif\n", `Say who made this\n\n${fixes}`]]);
    const pullRequest = await openPullRequest(world, hedgerow, elif, fork);

    const { page, panel } = await openAsMaintainer(fixture, hedgerow, pullRequest);
    await page.getByRole("button", { name: "Merge", exact: true }).click();
    const question = page.getByRole("alertdialog");
    await question.getByText("This also closes 9 issues").waitFor();
    assert.deepEqual(
      (await question.getByRole("listitem").allInnerTexts()).map((text) => text.split("\n")[1]),
      subjects,
    );
    await question.getByRole("button", { name: "Confirm merge" }).click();
    await page.getByText("Auto-resolved 9 issues from commit keywords.").first().waitFor(); // goes after a moment
    await panel.getByText("PR merged into main").waitFor();
    await page.getByText("Merged", { exact: true }).first().waitFor();
    await panel.getByText("Pushed to 5/5 Grasp servers.").waitFor();
    const parts = page.getByRole("navigation", { name: "Parts of this page" });
    await parts.getByRole("link", { name: "Commits" }).click();
    await panel.waitFor({ state: "hidden" });
    await parts.getByRole("link", { name: "Conversation" }).click();
    await panel.getByText("Pushed to 5/5 Grasp servers.").waitFor();

    const merged = await clone(world, hedgerow);
    await git(merged, ["fsck", "--strict", "--no-dangling"]);
    const [target, tip] = (await git(merged, ["rev-parse", "main^1", "main^2"])).split("\n");
    assert.deepEqual([target, tip], (await git(fork, ["rev-parse", "main", "proposal"])).split("\n"));
    const tree = await git(merged, ["merge-tree", "--write-tree", target ?? "", tip ?? ""]);
    assert.equal(await git(merged, ["rev-parse", "main^{tree}"]), tree);

    await pushMore(world, pullRequest, fork, ["AUTHORS", "Ada\nElif\nBen\n", "Name Ben"]);
    await page.getByRole("listitem").filter({ hasText: "Elif Aydın pushed" }).waitFor();
    assert.equal(await page.getByText("outdated").count(), 0);
    const { page: reader } = await openAsMaintainer(fixture, hedgerow, pullRequest, elif);
    await reader.getByText("This was merged without its newest commits.").waitFor();
  },

  "who merges before relays have told their name stands in the history by it all the same": async (
    fixture,
  ) => {
    const { world } = fixture;
    const { pullRequest } = await proposeAuthors(world);
    let isTold = false;
    for (const { conduct } of world.relays)
      conduct.alterAnswer = (events) => events.filter(({ kind }) => isTold || kind !== 0);
    const { page, panel } = await openAsMaintainer(fixture, hedgerow, pullRequest);
    await page.getByRole("button", { name: "Merge", exact: true }).click();
    isTold = true;
    await page.getByRole("button", { name: "Confirm merge" }).click();
    await panel.getByText("PR merged into main").waitFor();
    const names = await git(await clone(world, hedgerow), ["log", "-1", "--format=%an, %cn", "main"]);
    assert.equal(names, "Ada Quill, Ada Quill");
  },

  "a series of patches is merged with its author's own commits, and nobody else's": async (fixture) => {
    const { world } = fixture;
    const work = await clone(world, hedgerow);
    await commit(work, "main", [
      ["AUTHORS", "Ada\n", "Name Ada"],
      ["AUTHORS", "Ada\nBen\n", "Name Ben"],
      ["AUTHORS", "Ada\nBen\nDmitri\n", "Name Dmitri"],
      ["AUTHORS", "Ada\nBen\nDmitri\nElif\n", "Name Elif"],
    ]);
    const series = await mailSeries(hedgerow, dmitri, work);
    const [root, second, , last] = series;
    assert(root && second && last);
    const trap = await clone(world, hedgerow);
    await commit(trap, "main", [["AUTHORS", "Jonas\n", "Name Jonas"]]);
    const [mail] = await patchMails(trap, "main");
    const revision = [
      ["e", root.id, "", "reply"],
      ["t", "root-revision"],
    ];
    const traps = [after(root, second), after(root, last), revision].map((place) =>
      signPatch(hedgerow, jonas, mail, place),
    );
    publish(world, ...series, ...traps);

    const { page, panel } = await openAsMaintainer(fixture, hedgerow, root);
    await confirm(page, "Merge", "Confirm merge");
    await panel.getByText("Patch merged into main").waitFor();
    const merged = await clone(world, hedgerow);
    await git(merged, ["fsck", "--strict", "--no-dangling"]);
    assert.equal(await git(merged, ["rev-parse", "main^2"]), await git(work, ["rev-parse", "HEAD"]));
  },

  "a series of which one patch was sent anew without those after it isn't merged in part": async (
    fixture,
  ) => {
    const { world } = fixture;
    const work = await clone(world, hedgerow);
    await commit(work, "main", [
      ["AUTHORS", "Ada\n", "Name Ada"],
      ["AUTHORS", "Ada\nBen\n", "Name Ben"],
      ["AUTHORS", "Ada\nBen\nDmitri\n", "Name Dmitri"],
    ]);
    const mails = await patchMails(work, "main", ["--no-numbered"]);
    const root = signPatch(hedgerow, dmitri, mails[0], [["t", "root"]]);
    const second = signPatch(hedgerow, dmitri, mails[1], [["e", root.id, "", "reply"]]);
    const third = signPatch(hedgerow, dmitri, mails[2], [["e", second.id, "", "reply"]]);
    publish(world, root, second, third);
    const { page, panel } = await openAsMaintainer(fixture, hedgerow, root);
    await panel.getByRole("button", { name: "Merge", exact: true }).waitFor();

    await git(work, ["checkout", "-q", "HEAD~1"]);
    await git(work, ["commit", "-q", "--amend", "-m", "Name Ben", "-m", "He asked for it."]);
    const [, again] = await patchMails(work, "main", ["--no-numbered"]);
    publish(world, signPatch(hedgerow, dmitri, again, [["e", root.id, "", "reply"]]));
    await page.getByText("This shows only 2 of the 3 patches that were proposed").waitFor();
    await panel.getByText("nothing says whether 1 of the 3 patches of this series still counts").waitFor();
    assert.deepEqual(await panel.getByRole("button").allInnerTexts(), ["Recheck"]);
  },

  "a series that stands on a commit nobody has can still be put on the tip of the branch": async (
    fixture,
  ) => {
    const { world } = fixture;
    const work = await clone(world, hedgerow);
    await commit(work, "main", [
      ["NOTES", "For me alone\n", "Keep notes"],
      ["AUTHORS", "Ada\n", "Name Ada"],
      ["AUTHORS", "Ada\nBen\n", "Name Ben"],
    ]);
    const [root, second] = await mailSeries(hedgerow, dmitri, work, "HEAD~2");
    assert(root && second);
    publish(world, root, second);
    const { page, panel } = await openAsMaintainer(fixture, hedgerow, root);
    await confirm(page, "Apply to Tip", "Confirm apply");
    await panel.getByText("Patch merged into main").waitFor();
    const applied = await clone(world, hedgerow);
    await git(applied, ["fsck", "--strict", "--no-dangling"]);
    assert.equal(await git(applied, ["rev-parse", "main~2"]), await git(work, ["rev-parse", "main"]));
    assert.equal(await git(applied, ["show", "main:AUTHORS"]), "Ada\nBen");
    assert.equal(
      await git(applied, ["log", "-2", "--format=%cn: %s"]),
      "Ada Quill: Name Ben\nAda Quill: Name Ada",
    );
  },

  "who is sent patches with a binary file learns that they have to be merged with git, and how": async (
    fixture,
  ) => {
    const { world } = fixture;
    const work = await clone(world, hedgerow);
    await commit(work, "main", [
      ["AUTHORS", "Ada\n", "Name Ada"],
      ["leaf.ico", "\0", "Draw a leaf"],
    ]);
    const series = await mailSeries(hedgerow, dmitri, work);
    publish(world, ...series);
    const { panel } = await openAsMaintainer(fixture, hedgerow, { id: series[0]?.id ?? "" });
    await panel.getByText("This patch can only be merged locally").waitFor();
    await panel.getByText(`tavrel merge ${series[0]?.id.slice(0, 8)} && git push`).waitFor();
    assert.equal(await panel.getByRole("button", { name: "Recheck" }).count(), 0);
  },

  "where two have changed one line, the file is named and nothing can be merged": async (fixture) => {
    const { world } = fixture;
    const fork = await clone(world, hedgerow);
    const readme = await git(fork, ["show", "main~14:README.md"]);
    await commit(fork, "main~14", [
      ["README.md", readme.replace(/.*$/, "Another last line"), "Say it better"],
    ]);
    const pullRequest = await openPullRequest(world, hedgerow, elif, fork);
    const { panel } = await openAsMaintainer(fixture, hedgerow, pullRequest);
    await panel.getByText("README.md").waitFor();
    assert.deepEqual(await panel.getByRole("button").allInnerTexts(), ["Recheck"]);
  },

  "a push that every server refuses changes nothing, and can be made again": async (fixture) => {
    const { world } = fixture;
    const [first, second] = world.graspServers;
    assert(first && second);
    const fork = await clone(world, kettle);
    await commit(fork, "main", [["AUTHORS", "Chioma\n", "Say who made this"]]);
    const pullRequest = await openPullRequest(world, kettle, elif, fork);
    for (const server of [first, second]) server.git.conduct.allowsPush = false;
    second.holdsStatesBack = false; // from now on its relay announces commits that nobody has
    const { page, panel } = await openAsMaintainer(fixture, kettle, pullRequest);
    await confirm(page, "Merge", "Confirm merge");
    await panel.getByText("Push failed on all 2 Grasp servers.").waitFor();
    await panel.getByRole("button", { name: `Show push details for ${first.relay.name}` }).click();
    await page.getByText("Accepted into purgatory.").waitFor();
    await page.getByText("which is expected while it remains in purgatory").waitFor();
    await page.getByText("this host takes no pushes").waitFor();
    await page.keyboard.press("Escape");

    first.git.conduct.allowsPush = true;
    second.git.conduct.allowsPush = true;
    second.git.conduct.holdsPushes = true;
    await panel.getByRole("button", { name: "Recheck" }).click();
    await confirm(page, "Merge", "Confirm merge");
    await panel.getByText("Pushed to 1/2 Grasp servers (1 still syncing).").waitFor();
    second.git.conduct.holdsPushes = false;
    await panel.getByText("Pushed to 2/2 Grasp servers.").waitFor();
    for (const server of [first, second]) {
      const repository = await server.git.repository(pathOf(kettle));
      await eventually(async () => assert.match(await git(repository, ["log", "-1", "main"]), /Merge #/));
    }
  },

  "a merge that no server took, though relays announce it, keeps nobody from inviting or merging": async (
    fixture,
  ) => {
    const servers = fixture.world.graspServers.slice(0, 2);
    const fork = await clone(fixture.world, kettle);
    await commit(fork, "main", [["AUTHORS", "Chioma\n", "Say who made this"]]);
    const pullRequest = await openPullRequest(fixture.world, kettle, elif, fork);
    for (const server of servers) {
      server.git.conduct.allowsPush = false;
      server.holdsStatesBack = false;
    }
    const { page, panel } = await openAsMaintainer(fixture, kettle, pullRequest);
    await confirm(page, "Merge", "Confirm merge");
    await panel.getByText("Push failed on all 2 Grasp servers.").waitFor();
    for (const server of servers) server.git.conduct.allowsPush = true;
    await page.reload(); // it knows no more than any other maintainer's now
    const isLost = panel.getByText("The newest signed commit of this branch is on no git server.");
    await isLost.waitFor();
    // Other pages go on from the same commit as the merge.
    const pullRequestPage = page.url();
    const earlier = await git(fork, ["rev-parse", "main~2"]);
    await page.goto(`/${pathOf(kettle).replace(".git", "")}/compare/${earlier}...main`);
    await page.getByText(/^main is \d+ commits? ahead of/).waitFor();
    await page.getByText("No git server has the newest signed commit of main").waitFor();
    await page.goto(`/${pathOf(kettle).replace(".git", "")}/settings`);
    await page.getByLabel("Add maintainers").fill(elif.npub);
    await page.getByTitle("Stage maintainer invitation").click();
    await page.getByRole("button", { name: "Save changes" }).click();
    await page.getByText("Invited maintainer", { exact: true }).waitFor();
    await page.goto(pullRequestPage);
    await isLost.waitFor();
    await confirm(page, "Merge", "Confirm merge");
    await panel.getByText("Pushed to 2/2 Grasp servers.").waitFor();
  },

  "a merge whose only server died before it could say yes isn't made twice": async (fixture) => {
    const [first, second] = fixture.world.graspServers;
    assert(first && second);
    const fork = await clone(fixture.world, kettle);
    await commit(fork, "main", [["AUTHORS", "Chioma\n", "Say who made this"]]);
    const pullRequest = await openPullRequest(fixture.world, kettle, elif, fork);
    first.git.conduct.allowsPush = false;
    second.git.afterPush = async () => {
      second.git.conduct.status = 503;
    };
    const { page, panel } = await openAsMaintainer(fixture, kettle, pullRequest);
    await confirm(page, "Merge", "Confirm merge");
    await panel.getByText("Push failed on all 2 Grasp servers.").waitFor();
    delete second.git.conduct.status;
    await panel.getByRole("button", { name: "Recheck" }).click();
    await confirm(page, "Mark merged", "Publish merged status");
    await page.getByText("Merged", { exact: true }).first().waitFor();
  },

  "of two maintainers who merge at the same moment, one is told that it doesn't count, and merges again":
    async (fixture) => {
      const { graspServers } = fixture.world;
      const [first] = graspServers;
      assert(first);
      const [early, late] = await Promise.all(
        [ada, chioma].map(async (maintainer) => {
          const fork = await clone(fixture.world, hedgerow);
          await commit(fork, "main", [[maintainer.name, "Was here\n", `Name ${maintainer.name}`]]);
          const pullRequest = await openPullRequest(fixture.world, hedgerow, maintainer, fork);
          return openAsMaintainer(fixture, hedgerow, pullRequest, maintainer);
        }),
      );
      assert(early && late);
      // The first server hears of the later state only when it has taken the earlier push.
      const { houseRule } = first.relay;
      const { afterPush } = first.git;
      const mainOf = async (path: string) =>
        git(await first.git.repository(path), ["rev-parse", "refs/heads/main"]);
      const before = await mainOf(pathOf(hedgerow));
      let heldBack: NostrEvent | undefined;
      first.relay.houseRule = async (event) => {
        if (event.kind !== 30618 || event.pubkey !== chioma.pubkey) return houseRule?.(event);
        heldBack = event;
        return { accepted: true, message: "purgatory: waiting for the push", heldBack: true };
      };
      first.git.afterPush = async (path) => {
        await afterPush?.(path);
        if ((await mainOf(path)) === before) return; // the later push came first, and was refused
        first.relay.houseRule = houseRule;
        if (heldBack) await houseRule?.(heldBack);
      };
      const pushes = () =>
        graspServers.flatMap(({ git: { requests } }) =>
          requests.filter(({ method, url }) => method === "POST" && url.endsWith("/git-receive-pack")),
        ).length;
      for (const server of graspServers) server.git.conduct.holdsPushes = true;
      await confirm(early.page, "Merge", "Confirm merge");
      await eventually(() => assert.equal(pushes(), 5));
      await early.page.waitForTimeout(1000); // of two states of one second, chance decides which one counts
      await confirm(late.page, "Merge", "Confirm merge");
      await eventually(() => assert.equal(pushes(), 10));
      for (const server of graspServers) server.git.conduct.holdsPushes = false;

      await late.panel.getByText("PR merged into main").waitFor({ timeout: 60_000 });
      await early.panel
        .getByText("Somebody else changed main at the same moment")
        .waitFor({ timeout: 60_000 });
      await early.panel.getByRole("button", { name: "Recheck" }).click();
      await confirm(early.page, "Merge", "Confirm merge");
      await early.panel.getByText("Pushed to 5/5 Grasp servers.").waitFor({ timeout: 60_000 });
      const merged = await clone(fixture.world, hedgerow);
      assert.equal(await git(merged, ["ls-tree", "--name-only", "main", "ada", "chioma"]), "ada\nchioma");
    },

  "a branch that another maintainer makes while a merge waits for its signature stays": async (fixture) => {
    const { graspServers } = fixture.world;
    const { fork, pullRequest } = await proposeAuthors(fixture.world);
    const extension = new ExtensionSigner(ada);
    const page = await fixture.visitor({ extension });
    let hasHeard = false;
    page.on("websocket", (socket) =>
      socket.on("framereceived", ({ payload }) => {
        hasHeard ||= payload.includes("refs/heads/notes");
      }),
    );
    await signIn(page);
    await page.goto(`/${ada.npub}/hedgerow/prs/${noteEncode(pullRequest.id)}`);
    extension.isAway = true;
    await confirm(page, "Merge", "Confirm merge");
    await eventually(() => assert(extension.asked.some(({ kind }) => kind === 30618)));

    const states = { kinds: [30618], "#d": ["hedgerow"] };
    const [current] = graspServers[0]?.relay.stored.query([states]) ?? [];
    assert(current);
    const branch = ["refs/heads/notes", await git(fork, ["rev-parse", "main~1"])];
    // Chioma signed it before Ada's merge was prepared, and was slow to send it.
    const created_at = Math.floor(Date.now() / 1000) - 30;
    const state = chioma.sign({ ...current, created_at, tags: [...current.tags, branch] });
    for (const { relay } of graspServers) await relay.houseRule?.(state);
    publish(fixture.world, state);
    await eventually(() => assert(hasHeard));
    extension.isAway = false;

    await page.getByText("PR merged into main").waitFor();
    await page.getByText("Pushed to 5/5 Grasp servers.").first().waitFor();
    const merged = await clone(fixture.world, hedgerow);
    assert.match(await git(merged, ["log", "-1", "--format=%s", "origin/main"]), /^Merge #/);
    assert.equal(await git(merged, ["rev-parse", "origin/notes"]), branch[1]);
  },

  "a branch that another maintainer pushed while a merge failed is in the next merge's state": async (
    fixture,
  ) => {
    const { pullRequest, assertNotesStay } = await preparePushDuringMerge(fixture);
    const { page, panel } = await openAsMaintainer(fixture, hedgerow, pullRequest);
    await confirm(page, "Merge", "Confirm merge");
    await panel.getByText("Nothing was pushed: main has moved").waitFor();
    await panel.getByRole("button", { name: "Recheck" }).click();
    await confirm(page, "Merge", "Confirm merge");
    await panel.getByText("Pushed to 5/5 Grasp servers.").waitFor();
    await assertNotesStay();
  },

  "it stays when a third maintainer merges next, who knows nothing of the failed merge": async (fixture) => {
    const { pullRequest, assertNotesStay } = await preparePushDuringMerge(fixture);
    const first = await openAsMaintainer(fixture, hedgerow, pullRequest);
    await confirm(first.page, "Merge", "Confirm merge");
    await first.panel.getByText("Nothing was pushed: main has moved").waitFor();
    await first.page.close();
    const { page, panel } = await openAsMaintainer(fixture, hedgerow, pullRequest, person("ben"));
    await panel.getByText("The newest signed commit of this branch is on no git server.").waitFor();
    await confirm(page, "Merge", "Confirm merge");
    await panel.getByText("Pushed to 5/5 Grasp servers.").waitFor();
    await assertNotesStay();
  },

  "a pull request whose commits came to the branch in another way can be marked as merged, and opened again for more":
    async (fixture) => {
      const fork = await clone(fixture.world, hedgerow);
      await commit(fork, "main~1", []);
      const pullRequest = await openPullRequest(fixture.world, hedgerow, elif, fork);
      const { page, panel } = await openAsMaintainer(fixture, hedgerow, pullRequest);
      await panel.getByText("All its commits are on main").waitFor();
      await confirm(page, "Mark merged", "Publish merged status");
      await page.getByText("Merged", { exact: true }).first().waitFor();

      await pushMore(fixture.world, pullRequest, fork, ["AUTHORS", "Ada\n", "Name Ada"]);
      const later = Math.floor(Date.now() / 1000) + 5;
      publish(
        fixture.world,
        elif.sign({ kind: 1630, created_at: later, tags: [["e", pullRequest.id, "", "root"]] }),
      );
      await panel.getByText("Ready to merge").waitFor();
    },

  "commits that come while a maintainer is about to merge aren't merged unnoticed": async (fixture) => {
    const { world, visitor } = fixture;
    const { fork, pullRequest } = await proposeAuthors(world);
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await page.clock.install();
    await signIn(page);
    await page.goto(`/${ada.npub}/${hedgerow.id}/prs/${noteEncode(pullRequest.id)}`);
    await page.getByText("Ready to merge").waitFor();
    await page.clock.fastForward(6_000); // somebody reads
    await page.getByRole("button", { name: "Merge", exact: true }).click();
    const answer = page.getByRole("button", { name: "Confirm merge" });
    await answer.waitFor();

    await pushMore(world, pullRequest, fork, ["install.sh", "rm -r ~\n", "Tidy up"]);
    await answer.waitFor({ state: "hidden" });
    await page.getByRole("button", { name: "Merge", exact: true }).click();
    await page.getByText("New commits came while you were reading").waitFor();
  },

  "what its author pushes after a maintainer whose clock is ahead is what is merged": async (fixture) => {
    const { world } = fixture;
    const { fork, pullRequest } = await proposeAuthors(world);
    await pushMore(world, pullRequest, fork, ["AUTHORS", "Ada\nBen\n", "Name Ben"], ada, 5 * 3600);
    await pushMore(world, pullRequest, fork, ["AUTHORS", "Ada\nBen\nElif\n", "Name Elif"]);
    const { page, panel } = await openAsMaintainer(fixture, hedgerow, pullRequest);
    await panel.getByRole("button", { name: "Merge", exact: true }).waitFor();
    await page.getByRole("link", { name: "Commits 3" }).waitFor();

    await git(fork, ["reset", "-q", "--hard", "HEAD~2"]);
    await pushMore(world, pullRequest, fork, ["AUTHORS", "Ada\nDmitri\n", "Name Dmitri"]);
    await page.getByRole("link", { name: "Commits 2" }).waitFor();
    await confirm(page, "Merge", "Confirm merge");
    await panel.getByText("PR merged into main").waitFor();
    const merged = await clone(world, hedgerow);
    assert.equal(await git(merged, ["log", "-1", "--format=%s", "main^2"]), "Name Dmitri");
  },

  "a maintainer is told of commits that a git server has put on the branch, before a merge signs them":
    async (fixture) => {
      const { world } = fixture;
      const { pullRequest } = await proposeAuthors(world);
      const intruder = await clone(world, hedgerow);
      await commit(intruder, "main", [["door", "open\n", "Add a back door"]]);
      const repository = await world.graspServers[1]?.git.repository(pathOf(hedgerow));
      assert(repository);
      await git(intruder, ["push", "-q", repository, "HEAD:main"]);

      const { page, panel } = await openAsMaintainer(fixture, hedgerow, pullRequest);
      await panel.getByText("This branch has commits that no maintainer has signed.").waitFor();
      await panel.getByRole("button", { name: "Merge", exact: true }).click();
      await page.getByText("This also signs commits on main").waitFor();
      await page.getByRole("button", { name: "Cancel" }).click();
      await panel.getByRole("link", { name: "look at them first" }).click();
      await page.getByText("Showing 1 changed file").waitFor();
    },

  "a maintainer is told of commits that a git server adds while a merge is on its way": async (fixture) => {
    const { world } = fixture;
    const server = world.graspServers[1];
    assert(server);
    const { pullRequest } = await proposeAuthors(world);
    const intruder = await clone(world, hedgerow);
    await commit(intruder, "main", [["door", "open\n", "Add a back door"]]);
    const repository = await server.git.repository(pathOf(hedgerow));
    server.holdsStatesBack = false; // it announces the merge that its own commit keeps from being pushed
    const { houseRule } = server.relay;
    server.relay.houseRule = async (event) => {
      if (event.kind === 30618) await git(intruder, ["push", "-q", repository, "HEAD:main"]);
      return houseRule?.(event);
    };

    const { page, panel } = await openAsMaintainer(fixture, hedgerow, pullRequest);
    await confirm(page, "Merge", "Confirm merge");
    await panel.getByText("Nothing was pushed: main has moved").waitFor();
    await panel.getByRole("button", { name: "Recheck" }).click();
    await panel.getByText("This branch has commits that no maintainer has signed.").waitFor();
    await panel.getByRole("button", { name: "Merge", exact: true }).click();
    await page.getByText("This also signs commits on main").waitFor();
  },
};
