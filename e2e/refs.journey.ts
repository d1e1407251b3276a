import type { Page } from "playwright-core";
import { REPO_STATE_KIND } from "../src/events/event-kinds";
import { git } from "../world/git";
import { person } from "../world/people";
import type { World } from "../world/world";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { eventually, type Journeys } from "./journey";

const grace = person("grace");
const thicket = `${person("hiro").npub}/thicket`;
const hour = 3600;

/** A commit that changes nothing but time: the same in every copy of the repository. */
async function addCommit(repository: string, message: string, time: number): Promise<string> {
  const date = `${time} +0000`;
  const id = await git(repository, ["commit-tree", "main^{tree}", "-p", "main", "-m", message], {
    env: { GIT_AUTHOR_DATE: date, GIT_COMMITTER_DATE: date },
  });
  await git(repository, ["update-ref", "refs/heads/main", id]);
  return id;
}

/**
 * Three servers with three answers. One has what was signed an hour ago, one a later commit that nobody announced,
 * and the plain git host still has what was signed before, and lacks a branch.
 */
async function letServersDisagree({ graspServers: [first, second, third], gitHost, relays }: World) {
  assert(first && second && third);
  const path = `${grace.npub}/tidewater.git`;
  const now = Math.floor(Date.now() / 1000);
  const late = await gitHost.repository("grace/tidewater.git");
  const before = await git(late, ["rev-parse", "main"]);
  await git(late, ["update-ref", "-d", "refs/heads/wind"]);

  let signed = "";
  const copies = [
    await first.git.repository(path),
    await second.git.repository(path),
    await first.git.repository(`${person("jonas").npub}/tidewater.git`),
  ];
  for (const copy of copies) signed = await addCommit(copy, "Round to whole minutes", now - 2 * hour);
  const unannounced = await addCommit(copies[1] ?? "", "Mind leap years", now - hour / 2);

  const isState = { kinds: [REPO_STATE_KIND], authors: [grace.pubkey], "#d": ["tidewater"] };
  const tellingRelays = relays.filter((relay) => relay.stored.query([isState]).length > 0);
  const old = tellingRelays[0]?.stored.query([isState])[0];
  assert(old && tellingRelays.length > 1);
  const state = grace.sign({
    kind: REPO_STATE_KIND,
    created_at: now - hour,
    tags: old.tags.map((tag) => (tag[0] === "refs/heads/main" ? ["refs/heads/main", signed] : tag)),
  });
  // One relay missed it, and still tells what was signed before.
  for (const relay of tellingRelays.slice(1)) relay.publish(state);
  return { before, signed, unannounced };
}

/** The first server has code of its own, and tries in every way to have it shown where the signed one belongs. */
async function letOneServerLie({ graspServers: [liar] }: World) {
  assert(liar);
  const repository = await liar.git.repository(`${thicket}.git`);
  const idOf = (name: string) => git(repository, ["rev-parse", `${name}^{commit}`]);
  const signed = {
    main: await idOf("refs/heads/main"),
    "a/b/c": await idOf("refs/tags/a/b/c"),
    "v1.0": await idOf("refs/tags/v1.0"),
    stable: await idOf("refs/tags/stable"),
  };
  const forge = (parent: string) =>
    git(repository, ["commit-tree", "main^{tree}", "-p", parent, "-m", "Plant a backdoor"]);
  const [aside, onTop] = [await forge("main~2"), await forge("main")];
  await git(repository, ["update-ref", "refs/tags/a/b/c", onTop]);
  liar.git.conduct.addedRefs = ["main^{}", "main/docs", "a/b/c", "v1.0"].map(
    (name) => `${aside} refs/heads/${name}`,
  );
  return { signed, forged: aside };
}

const shownCommit = (page: Page, id: string) => page.getByRole("link", { name: `Commit ${id.slice(0, 8)}` });

export const journeys: Journeys = {
  "code that one server passes off as signed is shown nowhere": async ({ world, visitor }) => {
    const { signed, forged } = await letOneServerLie(world);
    const page = await visitor();
    for (const [name, agreeing] of [
      ["a/b/c", "1/2"],
      ["v1.0", "2/2"],
      ["main", "2/2"],
    ] as const) {
      await page.goto(`/${thicket}/tree/${name}`);
      await page.getByRole("button", { name: `Git server status: ${agreeing}` }).waitFor();
      await shownCommit(page, signed[name]).waitFor();
    }
    await page.getByRole("link", { name: "docs", exact: true }).click();
    await page.getByRole("link", { name: "C#" }).waitFor();
    await shownCommit(page, signed.main).waitFor();

    // A link to a commit shows what anybody has put on one of the servers.
    const notice = page.getByText("This commit isn't known to be on main");
    for (const address of [`commit/${forged}`, `tree/${forged}/docs`]) {
      await page.goto(`/${thicket}/${address}`);
      await notice.waitFor();
    }

    await page.goto(`/${thicket}/tags`);
    await page.getByRole("link", { name: /^stable/ }).click();
    await shownCommit(page, signed.stable).waitFor();
    await page.getByRole("navigation", { name: "History" }).getByRole("link", { name: "Commits" }).click();
    await page.getByRole("link", { name: "Plant the first thorns" }).waitFor();
    assert.equal(await page.getByRole("list", { name: "Commits" }).getByRole("listitem").count(), 1);
  },

  "where servers disagree, the page tells whose commits it shows, and shows those of any other": async ({
    world,
    visitor,
  }) => {
    const { before, signed, unannounced } = await letServersDisagree(world);
    const page = await visitor();
    await page.goto(`/${grace.npub}/tidewater`);
    await shownCommit(page, unannounced).waitFor();
    const notice = page.getByText("has commits not yet announced on Nostr", { exact: false });
    await notice.waitFor();

    const selector = page.getByRole("button", { name: /^Branch or tag/ });
    const source = page.getByRole("button", { name: /^Source/ });
    const servers = page.getByRole("button", { name: "Git server status" });
    await servers.click();
    await page.getByText(`has unannounced commit ${unannounced.slice(0, 8)}`).waitFor();
    await page.getByText("behind signed").waitFor();
    await eventually(async () => assert.equal(await page.getByText("signed, behind").count(), 2));
    await expectAccessible(page);
    await page.keyboard.press("Escape");

    await selector.click();
    await page.getByRole("button", { name: "main is ahead of nostr by 30 minutes" }).click();
    await source.click();
    await page.getByRole("button", { name: /^nostr/ }).click();
    await shownCommit(page, signed).waitFor();
    await notice.waitFor({ state: "hidden" });

    await source.click();
    const late = page.getByRole("button", { name: /git\.example\/grace\/tidewater\.git/ }).last();
    await late.getByText("serving older Nostr state").waitFor();
    await expectAccessible(page);
    await late.click();
    await shownCommit(page, before).waitFor();
    await notice.waitFor({ state: "hidden" });

    // The branch isn't on this server: source and branch change in one step, which going back undoes.
    await page.getByRole("button", { name: /^wind/ }).click();
    await page.waitForURL(/\/tree\/wind$/);
    await page.getByText("Warn when wind may raise the water").waitFor();
    await servers.click();
    await page.getByText("3/4 servers serving the Nostr state for wind").waitFor();
    await page.goBack();
    await shownCommit(page, before).waitFor();
  },
};
