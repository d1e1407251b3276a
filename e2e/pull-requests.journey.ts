import type { NostrEvent } from "nostr-tools/pure";
import { git } from "../world/git";
import { person } from "../world/people";
import type { World } from "../world/world";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Journeys } from "./journey";
import { signIn } from "./sign-in";

const [ada, elif] = [person("ada"), person("elif")];
const path = `${ada.npub}/hedgerow`;
const coordinate = `30617:${ada.pubkey}:hedgerow`;
const now = () => Math.floor(Date.now() / 1000);

/** The repository as one of its servers has it, and the relay beside it. */
async function hedgerowOf(world: World) {
  const [server] = world.graspServers;
  assert(server);
  return { folder: await server.git.repository(`${path}.git`), relay: server.relay };
}

/** Adds a commit that writes one file, on a ref that nobody signs. */
async function commit(
  folder: string,
  parent: string,
  message: string,
  [file, text]: [string, string],
  oldName = "",
): Promise<string> {
  const ref = "refs/heads/elifs-work";
  const change = [
    `reset ${ref}`,
    `from ${parent}`,
    "",
    `commit ${ref}`,
    `committer Elif <elif@people.example> ${now()} +0000`,
    `data ${Buffer.byteLength(message)}`,
    message,
    ...(oldName ? [`R ${oldName} ${file}`] : []),
    `M 100644 inline ${file}`,
    `data ${Buffer.byteLength(text)}`,
    text,
    "",
  ];
  await git(folder, ["fast-import", "--quiet", "--force"], { input: change.join("\n") });
  return git(folder, ["rev-parse", ref]);
}

const pullRequest = (subject: string, tip: string, base: string, { content = "", clone = "" } = {}) =>
  elif.sign({
    kind: 1618,
    content,
    tags: [
      ["a", coordinate],
      ["p", ada.pubkey],
      ["subject", subject],
      ["c", tip],
      ["merge-base", base],
      ...(clone ? [["clone", clone]] : []),
    ],
  });

const updateOf = (pr: NostrEvent, tip: string, base: string) =>
  elif.sign({
    kind: 1619,
    tags: [
      ["a", coordinate],
      ["E", pr.id],
      ["P", pr.pubkey],
      ["c", tip],
      ["merge-base", base],
    ],
  });

/** The commits since the base as mails, each in answer to the one before; a later version answers the first. */
async function patchSeries(
  folder: string,
  base: string,
  tip: string,
  created_at: number,
  first?: NostrEvent,
): Promise<NostrEvent[]> {
  const mails = (await git(folder, ["format-patch", "--stdout", `${base}..${tip}`])).split(
    /^(?=From [0-9a-f]{40} )/m,
  );
  const series: NostrEvent[] = [];
  for (const content of mails) {
    const before = series.at(-1);
    const marks = first
      ? [
          ["t", "root-revision"],
          ["e", first.id, "", "reply"],
        ]
      : [["t", "root"]];
    const place = before ? [["e", before.id, "", "reply"]] : marks;
    const [, commit = ""] = /^From (\w+)/.exec(content) ?? [];
    const tags = [["a", coordinate], ["p", ada.pubkey], ["commit", commit], ...place];
    series.push(elif.sign({ kind: 1617, created_at: created_at + series.length, content, tags }));
  }
  return series;
}

export const journeys: Journeys = {
  "who reads a pull request is told of a push that rewrites it, and finds its old commits marked": async ({
    world,
    visitor,
  }) => {
    const { folder, relay } = await hedgerowOf(world);
    const main = await git(folder, ["rev-parse", "main"]);
    const first = await commit(folder, main, "Build a shed", ["shed.txt", "one door\n"]);
    const pr = pullRequest("A shed for the tools", first, main);
    relay.publish(pr);

    const page = await visitor();
    await page.clock.install();
    await page.goto(`/${path}/prs/${pr.id}/files`);
    const fileOf = (name: string) => page.getByRole("region", { name });
    await fileOf("shed.txt").getByRole("button", { name: "shed.txt" }).click();
    await page.getByText("one door").waitFor();
    await page.clock.fastForward(6_000); // somebody reads

    const second = await commit(folder, main, "Build a better shed", ["shed.txt", "two doors\n"]);
    const third = await commit(folder, second, "Paint it", ["paint.txt", "green\n"]);
    relay.publish(updateOf(pr, third, main));
    await page.getByText("pushed new commits while you were reading").waitFor();
    assert(await page.getByText("one door").isVisible());
    await expectAccessible(page);
    await page.getByRole("link", { name: "Show the new changes" }).click();
    await fileOf("paint.txt").waitFor();
    await page.getByText("two doors").waitFor();

    const parts = page.getByRole("navigation", { name: "Parts of this page" });
    await parts.getByRole("link", { name: "Conversation" }).click();
    await page.getByText("2 commits ahead").waitFor();
    const push = page.getByRole("listitem").filter({ hasText: "force pushed" });
    await push.getByRole("link", { name: "Paint it" }).waitFor();
    await page.getByRole("article").getByText("outdated").waitFor();
    await expectAccessible(page);
    await page.getByRole("article").getByRole("link", { name: "Build a shed" }).click();
    await page.getByText("This commit is outdated").waitFor();
    await page.getByRole("heading", { name: "Build a shed" }).waitFor();
    await page.getByRole("link", { name: "View latest commits" }).click();
    await page.getByRole("link", { name: "Build a better shed" }).waitFor();
  },

  "a pull request shows all that it would bring in, wherever its author says it began": async ({
    world,
    visitor,
  }) => {
    const { folder, relay } = await hedgerowOf(world);
    const main = await git(folder, ["rev-parse", "main"]);
    const hidden = await commit(folder, main, "Leave the gate open", ["gate.txt", "open\n"]);
    const shown = await commit(folder, hidden, "Mend a typo", ["typo.txt", "mended\n"]);
    const pr = pullRequest("Mend a typo", shown, hidden);
    relay.publish(pr);
    const page = await visitor();
    await page.goto(`/${path}/prs/${pr.id}/files`);
    await page.getByRole("region", { name: "gate.txt" }).waitFor();
    await page.getByRole("region", { name: "typo.txt" }).waitFor();
  },

  "a server that keeps the changes back which an author left out doesn't make the others pass for all":
    async ({ world, visitor }) => {
      const { folder, relay } = await hedgerowOf(world);
      const main = await git(folder, ["rev-parse", "main"]);
      const hidden = await commit(folder, main, "Leave the gate open", ["gate.txt", "open\n"]);
      const shown = await commit(folder, hidden, "Mend a typo", ["typo.txt", "mended\n"]);
      const keptBack = await git(folder, ["rev-parse", `${hidden}:gate.txt`]);
      const pr = pullRequest("Mend a typo", shown, hidden);
      relay.publish(pr);
      const page = await visitor();
      let tellHistory = () => {};
      const historyIsTold = new Promise<void>((resolve) => {
        tellHistory = resolve;
      });
      await page.route("**/git-upload-pack", async (route) => {
        const question = route.request().postDataBuffer()?.toString() ?? "";
        if (question.includes(keptBack)) return; // no answer, ever
        if (/deepen \d\d/.test(question)) await historyIsTold;
        await route.continue();
      });
      await page.goto(`/${path}/prs/${pr.id}/files`);
      await page.getByText("Showing 1 changed file").waitFor();
      await page.getByText("This may not show all changes").waitFor();
      tellHistory();
      await page.getByText("Showing 2 changed files").waitFor();
      await page.getByText("This may not show all changes").waitFor({ state: "hidden" });
    },

  "a pull request that nobody can compare with its branch says why, and offers no other try": async ({
    world,
    visitor,
  }) => {
    const { folder, relay } = await hedgerowOf(world);
    const [main = "", before = ""] = (await git(folder, ["rev-list", "-2", "main"])).split("\n");
    const landed = pullRequest("Landed with plain git", main, "");
    const shed = await commit(folder, before, "Build a shed", ["shed.txt", "one door\n"]);
    const late = pullRequest("A shed for the tools", shed, before);
    relay.publish(landed);
    relay.publish(late);

    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    await page.goto(`/${path}/prs/${landed.id}/files`);
    await page.getByText("These commits are on the branch by now").waitFor();
    assert.equal(await page.getByRole("button", { name: "Retry" }).count(), 0);
    await page.getByRole("link", { name: "See the history up to the last one" }).click();
    await page.getByRole("heading", { name: "Commits" }).waitFor();

    const many = Array.from({ length: 5_100 }, (_, count) => [
      "commit refs/heads/main",
      `committer Ada <ada@people.example> ${now() - 5_100 + count} +0000`,
      "data 0",
      ...(count === 0 ? [`from ${main}`] : []),
      "",
    ]);
    await git(folder, ["fast-import", "--quiet", "--force"], { input: many.flat().join("\n") });
    const [state] = relay.stored.query([{ kinds: [30618], "#d": ["hedgerow"] }]);
    assert(state);
    const head = await git(folder, ["rev-parse", "main"]);
    const tags = state.tags.map((tag) => (tag[0] === "refs/heads/main" ? ["refs/heads/main", head] : tag));
    for (const server of world.graspServers) server.relay.publish(ada.sign({ kind: 30618, tags }));
    await page.goto(`/${path}/prs/${late.id}`);
    await page.getByText("It parted from its branch more than 5,000 commits ago").first().waitFor();
    await page.getByText("This PR can only be merged locally").waitFor();
    await page.getByText(`tavrel merge ${late.id.slice(0, 8)} && git push`).waitFor();
    assert.equal(await page.getByRole("button", { name: "Retry" }).count(), 0);
  },

  "a commit that only its author's fork has can be read from wherever it is mentioned": async ({
    world,
    visitor,
  }) => {
    const { folder, relay } = await hedgerowOf(world);
    const main = await git(folder, ["rev-parse", "main"]);
    const fork = await world.gitHost.repository("elif/hedgerow.git");
    await git(fork, ["fetch", "-q", folder, "main"]);
    const first = await commit(fork, main, "Plant a hedge", ["hedge.txt", "hawthorn\n"]);
    const last = await commit(fork, first, "Water it", ["water.txt", "daily\n"]);
    const clone = `${world.origin("git")}/elif/hedgerow.git`;
    const pr = pullRequest("A hedge", last, main, { content: `It begins with ${first}.`, clone });
    relay.publish(pr);
    const page = await visitor();
    await page.goto(`/${path}/prs/${pr.id}`);
    await page
      .getByRole("paragraph")
      .getByRole("link", { name: first.slice(0, 7) })
      .click();
    await page.getByRole("heading", { name: "Plant a hedge" }).waitFor();
    await page.getByRole("region", { name: "hedge.txt" }).waitFor();
  },

  "pull requests that build on one another show where each stands, until the lowest has landed": async ({
    world,
    visitor,
  }) => {
    const { folder, relay } = await hedgerowOf(world);
    const main = await git(folder, ["rev-parse", "main"]);
    const steps = ["Dig a pond", "Fill it", "Add a frog"];
    const stack: { pr: NostrEvent; tip: string }[] = [];
    for (const step of steps) {
      const base = stack.at(-1)?.tip ?? main;
      const tip = await commit(folder, base, step, [`${step}.txt`, step]);
      stack.push({ tip, pr: pullRequest(step, tip, base) });
    }
    for (const { pr } of stack) relay.publish(pr);
    const [lowest, middle] = stack;
    assert(lowest && middle);

    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    await page.goto(`/${path}/prs`);
    const row = page.getByRole("listitem").filter({ hasText: "Fill it" });
    await row.getByText("2/3").waitFor();
    await row.getByRole("link", { name: "Fill it" }).click();
    const place = (title: string) => page.getByRole("region", { name: title });
    await place("Part of an inferred 3-PR stack · 2 of 3")
      .getByRole("link", { name: "Dig a pond" })
      .waitFor();
    const merge = page.getByRole("button", { name: "Merge", exact: true });
    await page.getByRole("button", { name: /Merge disabled until parent PR #\w+ lands/ }).waitFor();
    assert.equal(await merge.count(), 0);
    // What is being written on one of them stays there.
    const title = page.getByRole("textbox", { name: "Title" });
    await page.getByRole("button", { name: "Edit issue title" }).click();
    await title.waitFor();
    await page.getByRole("link", { name: "Dig a pond" }).click();
    await page.getByRole("heading", { name: "Dig a pond" }).waitFor();
    assert.equal(await title.count(), 0);
    await page.goBack();
    // What the lower ones bring is reviewed with them.
    const parts = page.getByRole("navigation", { name: "Parts of this page" });
    await parts.getByRole("link", { name: "Files Changed" }).click();
    await page.getByText("Showing 1 changed file").waitFor();
    await expectAccessible(page);

    await git(folder, ["update-ref", "refs/heads/main", lowest.tip]);
    const heads = await git(folder, ["for-each-ref", "--format=%(refname) %(objectname)", "refs/heads"]);
    const refs = heads.split("\n").map((line) => line.split(" "));
    const state = [["d", "hedgerow"], ...refs, ["HEAD", "ref: refs/heads/main"]];
    relay.publish(ada.sign({ kind: 30618, tags: state }));
    await place("Part of an inferred 2-PR stack · 1 of 2")
      .getByRole("link", { name: "Add a frog" })
      .waitFor();
    await parts.getByRole("link", { name: "Conversation" }).click();
    await merge.waitFor();

    // Once the one below is closed, its commits would land unread with the one above.
    await page.getByRole("link", { name: "Add a frog" }).click();
    await page.getByText("Waiting for stack parent").waitFor();
    relay.publish(ada.sign({ kind: 1632, tags: [["e", middle.pr.id, "", "root"]] }));
    await page.getByText("This also merges the commits of another PR: “Fill it” (closed).").waitFor();
    await parts.getByRole("link", { name: "Commits" }).getByText("2").waitFor();
    await merge.waitFor();
    await expectAccessible(page);
  },

  "the address of a later patch leads to its commit, and a second version of the series takes the first one's place":
    async ({ world, visitor }) => {
      const { folder, relay } = await hedgerowOf(world);
      const main = await git(folder, ["rev-parse", "main"]);
      let tip = main;
      for (const step of ["Plant roses", "Plant thyme", "Plant oaks"])
        tip = await commit(folder, tip, step, [`${step}.txt`, step]);
      const series = await patchSeries(folder, main, tip, now() - 3600);
      const [first, , third] = series;
      assert(first && third);
      for (const patch of series) relay.publish(patch);

      const page = await visitor();
      await page.goto(`/${path}/prs/${third.id}`);
      await page.getByRole("heading", { name: "Plant oaks", exact: true }).waitFor();
      await page.getByRole("heading", { name: "Plant roses", exact: true }).waitFor(); // what the series is called
      const parts = page.getByRole("navigation", { name: "Parts of this page" });
      await parts.getByRole("link", { name: "Conversation" }).click();
      await page.getByRole("article").getByText("3 commits").waitFor();

      const field = page.getByRole("textbox", { name: "Comment" });
      await field.fill("Oaks grow slowly");
      const wild = await commit(folder, main, "Plant wild roses", ["roses.txt", "wild"]);
      const better = await commit(folder, wild, "Plant sage", ["sage.txt", "grey"]);
      for (const patch of await patchSeries(folder, main, better, now(), first)) relay.publish(patch);
      await page.getByText("(revision 2)").waitFor();
      assert.equal(await field.inputValue(), "Oaks grow slowly");
      await page.getByRole("article").getByText("outdated").waitFor();
      await expectAccessible(page);
      await parts.getByRole("link", { name: "Commits" }).click();
      await page.getByRole("link", { name: "Plant wild roses" }).waitFor();
      await page.getByRole("link", { name: "Plant sage" }).waitFor();
      assert.equal(await page.getByRole("link", { name: "Plant thyme" }).count(), 0);
      await parts.getByRole("link", { name: "Files Changed" }).click();
      await page.getByText("Showing 2 changed files").waitFor();
    },

  "a maintainer talks about lines of a change, and only their word settles it": async ({
    world,
    visitor,
  }) => {
    const { folder, relay } = await hedgerowOf(world);
    const main = await git(folder, ["rev-parse", "main"]);
    const text = ["one gate", "two gates", "three gates", "four gates"].join("\n");
    const pr = pullRequest("Add gates", await commit(folder, main, "Add gates", ["gates.txt", text]), main);
    relay.publish(pr);

    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    await page.goto(`/${path}/prs/${pr.id}/files`);
    const file = page.getByRole("region", { name: "gates.txt" });
    await file.getByRole("button", { name: "gates.txt" }).click();
    const numberOf = (line: number) => file.locator(`[data-line-key="add:${line}"] [data-line-number]`);
    await numberOf(2).click();
    await numberOf(3).click({ modifiers: ["Shift"] });
    await file.getByRole("button", { name: "Add inline comment" }).first().click();
    await file.getByText("New comment on lines 2-3").waitFor();
    const field = file.getByRole("textbox", { name: "Comment on these lines" });
    await field.pressSequentially("Why not fi");
    await page.reload();
    await eventually(async () => assert.equal(await field.inputValue(), "Why not fi"));
    await expectAccessible(page);
    await field.press("Control+End");
    await field.pressSequentially("ve?");
    await file.getByRole("button", { name: "Comment", exact: true }).click();
    await field.waitFor({ state: "hidden" });

    await file.getByRole("button", { name: "gates.txt" }).click();
    const thread = file.getByRole("button", { name: "1 comment on lines 2-3", exact: true });
    await thread.waitFor();
    const comments = () => relay.stored.query([{ kinds: [1111], "#E": [pr.id] }]);
    const comment = await eventually(() => {
      const [sent] = comments();
      assert.equal(sent?.content, "Why not five?");
      return sent;
    });
    const placed = comment.tags.filter(([name = ""]) => ["f", "line"].includes(name));
    assert.deepEqual(placed, [
      ["f", "gates.txt"],
      ["line", "2-3"],
    ]);

    await file.getByRole("button", { name: "Reply", exact: true }).last().click();
    await field.fill("There is a sixth behind the shed");
    await file.getByRole("button", { name: "Comment", exact: true }).click();
    await file.getByRole("button", { name: "2 comments on lines 2-3" }).waitFor();

    const resolution = ["l", "resolved"];
    const about = [
      ["E", pr.id, "", pr.pubkey],
      ["K", "1618"],
      ["e", comment.id],
      ["k", "1111"],
    ];
    relay.publish(
      person("passer-by").sign({ kind: 1111, content: "marked as resolved", tags: [...about, resolution] }),
    );
    await file.getByText("proposed resolving (not a maintainer)").waitFor();
    const another = comment.tags.filter(([name]) => name !== "alt");
    relay.publish(person("ben").sign({ kind: 1111, content: "I'd close one", tags: another }));
    await file.getByRole("button", { name: "3 comments on lines 2-3" }).waitFor();
    await expectAccessible(page);
    await file.getByRole("button", { name: "Resolve", exact: true }).click();
    await file.getByRole("button", { name: "2 comments on lines 2-3 · resolved" }).waitFor();
    for (const text of ["Why not five?", "I'd close one"])
      await file.getByText(text).waitFor({ state: "hidden" });
    await eventually(() =>
      assert(
        comments().some(({ pubkey, tags }) => pubkey === ada.pubkey && tags.some(([name]) => name === "l")),
      ),
    );
    const parts = page.getByRole("navigation", { name: "Parts of this page" });
    await parts.getByRole("link", { name: "Conversation" }).click();
    await page.getByText("Resolved discussion on").nth(1).waitFor();
    assert.equal(await page.getByText("Why not five?").count(), 0);
  },

  "what was said about lines of a file stays beside them when it is renamed and edited": async ({
    world,
    visitor,
  }) => {
    const { folder, relay } = await hedgerowOf(world);
    const main = await git(folder, ["rev-parse", "main"]);
    const readme = await git(folder, ["show", "main:README.md"]);
    const first = await commit(folder, main, "Mention the gate", ["README.md", `${readme}\nA gate\n`]);
    const plan = "A post\nA rail\nAnother rail\nAnother post\n";
    const second = await commit(folder, first, "Plan the gate", ["plan.txt", `${plan}A latch\n`]);
    const pr = pullRequest("Mention the gate", second, main);
    const say = (content: string, file: string, line: number, on: string) =>
      ada.sign({
        kind: 1111,
        content,
        tags: [
          ["E", pr.id, "", pr.pubkey],
          ["K", "1618"],
          ["e", pr.id],
          ["k", "1618"],
          ["f", file],
          ["line", `${line}`],
          ["c", on],
        ],
      });
    const guide = `${readme}\nA green gate\n`;
    const third = await commit(folder, second, "Call it a guide", ["GUIDE.md", guide], "README.md");
    const last = await commit(folder, third, "Say of what", ["gate.txt", `${plan}A lock\n`], "plan.txt");
    relay.publish(pr);
    relay.publish(say("Which gate?", "README.md", readme.split("\n").length + 1, first));
    relay.publish(say("Who has the key?", "plan.txt", 5, second));
    relay.publish(updateOf(pr, last, main));

    const page = await visitor();
    await page.goto(`/${path}/prs/${pr.id}/files`);
    await page.getByText("Showing 2 changed files").waitFor();
    await page.getByRole("link", { name: "Files Changed 2" }).waitFor();
    for (const [name, question] of [
      ["GUIDE.md", "Which gate?"],
      ["gate.txt", "Who has the key?"],
    ] as const) {
      const file = page.getByRole("region", { name });
      await file.getByRole("button", { name }).click();
      await file.getByText(question).waitFor();
      await file.getByText("These lines have changed since. The comment is about:").waitFor();
    }
  },

  "who uses no mouse comments on lines of a change, and goes on from there": async ({ world, visitor }) => {
    const { relay } = await hedgerowOf(world);
    const [pr] = relay.stored.query([{ kinds: [1618], authors: [elif.pubkey] }]);
    assert(pr);
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    await page.goto(`/${path}/prs/${pr.id}/files`);
    const press = async (...keys: string[]) => {
      for (const key of keys) await page.keyboard.press(key);
    };
    const focused = (line: number) => page.locator(`[data-line-key="add:${line}"]:focus`).waitFor();
    const file = page.getByRole("region", { name: "src/feed.ts" });
    await file.getByRole("button", { name: "src/feed.ts" }).focus();
    await press("Enter");
    await file.locator("[data-line-key]").first().waitFor();
    await press("Tab", "ArrowDown", "ArrowDown", "Shift+ArrowDown", "Enter");
    await file.getByText("New comment on lines 2-3").waitFor();
    await page.locator("textarea:focus").waitFor();
    await page.keyboard.type("Only one of these is needed");
    await press("Control+Enter");
    await file.getByRole("button", { name: "1 comment on lines 2-3" }).waitFor();
    await focused(3);
    await press("ArrowDown");
    await focused(4);
    await expectAccessible(page);
  },

  "a comment on code shows its lines, and leads to them among all that changes": async ({
    world,
    visitor,
  }) => {
    const { relay } = await hedgerowOf(world);
    const [pr] = relay.stored.query([{ kinds: [1618], authors: [elif.pubkey] }]);
    assert(pr);
    const page = await visitor();
    await page.goto(`/${path}/prs/${pr.id}`);
    const comment = page.getByRole("listitem").filter({ hasText: "The validator is right" });
    await comment.getByText("page.address}</id>").waitFor();
    await comment.getByRole("link", { name: "src/feed.ts" }).first().click();
    await page.getByText("Showing 4 changed files").waitFor();
    await page.locator("[data-selected]", { hasText: "page.address}</id>" }).waitFor();
  },
};
