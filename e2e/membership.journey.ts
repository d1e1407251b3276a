import { noteEncode } from "nostr-tools/nip19";
import type { NostrEvent } from "nostr-tools/pure";
import type { Page } from "playwright-core";
import { DEFAULT_GIT_INDEX_RELAYS } from "../src/device/built-in-services";
import { git } from "../world/git";
import { type Person, person } from "../world/people";
import type { World } from "../world/world";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Fixture, type Journeys, notice } from "./journey";
import { signIn } from "./sign-in";

const ada = person("ada");
const ben = person("ben");
const chioma = person("chioma");
const elif = person("elif");
const path = `/${ada.npub}/hedgerow`;

/** The newest announcement that any relay has of this person's copy. */
function announcementOf(world: World, author: typeof ada): NostrEvent | undefined {
  const filter = { kinds: [30617], authors: [author.pubkey], "#d": ["hedgerow"] };
  const events = world.relays.flatMap((relay) => relay.stored.query([filter]));
  return events.sort((a, b) => b.created_at - a.created_at)[0];
}

/** Ada names Elif a maintainer, from another device. */
function invite(world: World): NostrEvent {
  const current = announcementOf(world, ada);
  assert(current);
  const now = Math.floor(Date.now() / 1000);
  const { content, tags } = current;
  const invitation = ada.sign({
    kind: 30617,
    content,
    created_at: now - 60,
    tags: tags.flatMap((tag) => {
      if (tag[0] === "maintainers")
        return [
          ["m", elif.pubkey, `${now - 60}`],
          [...tag, elif.pubkey],
        ];
      return [tag];
    }),
  });
  for (const relay of world.relays)
    if (relay.stored.query([{ ids: [current.id] }]).length > 0) relay.publish(invitation);
  return invitation;
}

const now = () => Math.floor(Date.now() / 1000);

/** A repository that Ada leads, without any commits. Everybody in it lists Ada and themselves, and some list others. */
function announceReedbed(world: World, lists: readonly (readonly [Person, ...Person[]])[]): void {
  const start = `${now() - 90_000}`;
  for (const [author, ...listed] of lists) {
    const members = [...(author === ada ? [] : [author]), ...listed];
    const event = author.sign({
      kind: 30617,
      created_at: now() - 80_000,
      tags: [
        ["d", "reedbed"],
        ["name", "reedbed"],
        ["relays", ...DEFAULT_GIT_INDEX_RELAYS],
        ["M", ada.pubkey, start],
        ...members.map(({ pubkey }) => ["m", pubkey, start]),
        ["maintainers", ...[ada, ...members].map(({ pubkey }) => pubkey)],
      ],
    });
    for (const relay of DEFAULT_GIT_INDEX_RELAYS) world.relay(relay).publish(event);
  }
}

const reedbed = `/${ada.npub}/reedbed`;

async function openSettings(visitor: Fixture["visitor"], who: Person): Promise<Page> {
  const page = await visitor({ extension: new ExtensionSigner(who) });
  await signIn(page);
  await page.goto(`${reedbed}/settings`);
  await page.getByRole("heading", { name: "Repository settings" }).waitFor();
  return page;
}

async function save(page: Page): Promise<void> {
  await page.getByRole("button", { name: "Save changes" }).click();
  await page.waitForURL("**/about");
}

const remove = (page: Page, who: Person) => page.getByLabel(`Remove relationship ${who.pubkey}`).click();

async function invitePerson(page: Page, who: Person): Promise<void> {
  await page.getByLabel("Add maintainers").fill(who.npub);
  await page.getByTitle("Stage maintainer invitation").click();
}

/** Whom the About page tells a stranger that they maintain the repository. */
async function expectMaintainers(visitor: Fixture["visitor"], ...names: string[]): Promise<void> {
  const page = await visitor();
  await page.goto(`${reedbed}/about`);
  const section = page.locator("section").filter({ has: page.getByRole("heading", { name: "Maintainers" }) });
  for (const name of names) await section.getByRole("link", { name }).first().waitFor();
  assert.equal(await section.getByRole("list").first().getByRole("listitem").count(), names.length);
}

async function openOwnCopy(visitor: Fixture["visitor"], who: Person, page: string): Promise<Page> {
  const opened = await visitor({ extension: new ExtensionSigner(who) });
  await signIn(opened);
  await opened.goto(`/${who.npub}/${page}`);
  return opened;
}

/** In advanced repair. */
async function chooseLead(page: Page, choice: string): Promise<void> {
  await page.getByRole("button", { name: choice }).click();
  await expectAccessible(page);
  await page.getByRole("button", { name: "Publish replacement…" }).click();
  await page.getByLabel("Confirm you reviewed the preview").check();
  await page.getByRole("button", { name: "Publish replacement", exact: true }).click();
}

export const journeys: Journeys = {
  "the lead removes somebody whom a colleague lists too, and the colleague follows": async ({
    world,
    visitor,
  }) => {
    announceReedbed(world, [
      [ada, ben, chioma],
      [ben, chioma],
      [chioma, ben],
    ]);
    const page = await openSettings(visitor, ada);
    await page.getByText("No state event found for this repository.").waitFor(); // nobody has pushed anything
    await remove(page, ben);
    await page.getByText("Ben Achterberg will stay a maintainer for now").waitFor();
    await expectAccessible(page);
    await save(page);

    const colleague = await openSettings(visitor, chioma);
    await remove(colleague, ben);
    await expectAccessible(colleague);
    await save(colleague);
    await expectMaintainers(visitor, "Ada", "Chioma");
  },

  "the lead removes who signed the branches last, together with the second key that they brought in": async ({
    world,
    visitor,
  }) => {
    const second = person("ben at night");
    announceReedbed(world, [[ada, ben, chioma], [ben, second], [second, ben], [chioma]]);
    const tags = [
      ["d", "reedbed"],
      ["HEAD", "ref: refs/heads/reeds"],
    ];
    const relays = DEFAULT_GIT_INDEX_RELAYS.map((relay) => world.relay(relay));
    for (const relay of relays) relay.publish(ben.sign({ kind: 30618, tags }));
    const page = await openSettings(visitor, ada);
    await remove(page, ben);
    await page.getByText("will lose the role as well").waitFor();
    await save(page);
    await expectMaintainers(visitor, "Ada", "Chioma");
    const states = { kinds: [30618], authors: [ada.pubkey], "#d": ["reedbed"] };
    await eventually(() => assert.deepEqual(relays[0]?.stored.query([states])[0]?.tags, tags));
  },

  "whoever removes a vandal reads what they did to the branches, and takes it back": async ({
    world,
    visitor,
  }) => {
    const [server] = world.graspServers;
    assert(server);
    const repository = await server.git.repository(`${ada.npub}/hedgerow.git`);
    const tags = [
      ["d", "hedgerow"],
      ["refs/heads/ransom", await git(repository, ["rev-parse", "main"])],
      ["HEAD", "ref: refs/heads/ransom"],
    ];
    const ransom = chioma.sign({ kind: 30618, created_at: now() + 2_000_000_000, tags });
    for (const { relay } of world.graspServers) {
      await relay.houseRule?.(ransom);
      relay.publish(ransom);
    }
    const extension = new ExtensionSigner(ada);
    const page = await visitor({ extension });
    await signIn(page);
    await page.goto(`${path}/settings`);
    for (const maintainer of [ben, chioma]) await remove(page, maintainer); // each lists the other
    await page.getByRole("radio", { name: "Go back to where" }).check();
    await expectAccessible(page);
    extension.refusesEvent = ({ kind }) => kind === 30618; // the second signature
    await page.getByRole("button", { name: "Save changes" }).click();
    await page.getByText("so nothing was published").waitFor();
    extension.refusesEvent = () => false;
    await save(page);
    await eventually(async () => {
      const branches = await git(repository, [
        "branch",
        "--list",
        "--format=%(refname:short)",
        "main",
        "ransom",
      ]);
      assert.equal(branches, "main");
    });
  },

  "whoever removes somebody reads that only that person’s git servers have their last release": async ({
    world,
    visitor,
  }) => {
    const ines = person("ines");
    const [server] = world.graspServers;
    const signed = server?.relay.stored.query([{ kinds: [30618], "#d": ["seed-library"] }])[0];
    assert(server && signed);
    const folder = await server.git.repository(`${elif.npub}/seed-library.git`);
    const release = await git(folder, ["commit-tree", "main^{tree}", "-p", "main", "-m", "v9"]);
    await git(folder, ["tag", "v9", release]);
    const publish = (state: NostrEvent) => {
      for (const { relay } of world.graspServers) relay.publish(state);
    };
    publish(elif.sign({ kind: 30618, tags: [...signed.tags, ["refs/tags/v9", release]] }));
    const page = await visitor({ extension: new ExtensionSigner(ines) });
    await signIn(page);
    await page.goto(`/${ines.npub}/seed-library/settings`);
    await remove(page, elif);
    const onlyThere = page.getByText("Only git servers of people who go have v9.");
    await onlyThere.waitFor();
    await page.getByRole("radio", { name: "Go back to where" }).check();
    await onlyThere.waitFor({ state: "detached" });
    await page.getByRole("radio", { name: "Keep them" }).check();
    // Signed by a clock that is decades ahead: nothing that others push reaches the lead's own servers.
    publish(ines.sign({ kind: 30618, created_at: 4_000_000_000, tags: signed.tags }));
    await page.getByText("Only git servers of people who go have the last push to v9.").waitFor();
    await expectAccessible(page);
  },

  "a maintainer who names seventy keys keeps the lead neither from inviting nor from removing": async ({
    world,
    visitor,
  }) => {
    const crowd = Array.from({ length: 70 }, (_, number) => person(`nobody ${number}`));
    announceReedbed(world, [
      [ada, ben],
      [ben, ...crowd],
    ]);
    const page = await openSettings(visitor, ada);
    await invitePerson(page, elif);
    await save(page);
    await page.getByText("Invited maintainer", { exact: true }).waitFor();
    await page.goto(`${reedbed}/settings`);
    await remove(page, ben);
    await save(page);
    await expectMaintainers(visitor, "Ada");
  },

  "who left and who was removed are taken back": async ({ world, visitor }) => {
    announceReedbed(world, [[ada, ben, chioma], [ben], [chioma], [elif]]); // nobody lists Elif any more
    const leaving = await openSettings(visitor, ben);
    await leaving.getByRole("button", { name: "Leave repository" }).click();
    await notice(leaving, "Leave announcement published").waitFor();
    const page = await openSettings(visitor, ada);
    await page.getByText("has left").waitFor();
    await remove(page, chioma);
    await save(page);
    await expectMaintainers(visitor, "Ada");

    await page.goto(`${reedbed}/settings`);
    await invitePerson(page, ben);
    await invitePerson(page, chioma);
    await page.getByText("Chioma Eze will be back at once").waitFor();
    await invitePerson(page, elif);
    await page.getByText(/Chioma Eze and Elif .* will be back at once/).waitFor();
    await save(page);
    await leaving.goto(reedbed);
    await leaving.getByRole("button", { name: "Accept invitation" }).click();
    await notice(leaving, "Acceptance published").waitFor();
    await expectMaintainers(visitor, "Ada", "Ben", "Chioma", "Elif");
  },

  "the lead is handed over, and who still names the former one hears of it once they have left": async ({
    world,
    visitor,
  }) => {
    announceReedbed(world, [[ada, ben, chioma, elif], [ben], [chioma], [elif, ben]]);
    // From the time when Ada was alone.
    const named = ["a", `30617:${ada.pubkey}:reedbed`];
    const issue = { kind: 1621, tags: [named, ["subject", "Reeds grow into the path"]] };
    for (const event of [issue, { kind: 7, content: "+", tags: [named] }])
      for (const relay of DEFAULT_GIT_INDEX_RELAYS)
        world.relay(relay).publish(chioma.sign({ ...event, created_at: now() - 70_000 }));
    const leading = await openOwnCopy(visitor, ben, "reedbed/settings/advanced");
    await chooseLead(leading, "You lead");
    await leading.getByText("Replacement published.").waitFor();
    const former = await openSettings(visitor, ada);
    await former.getByText("Ben Achterberg offers to lead this repository").waitFor();
    await remove(former, chioma);
    await save(former);
    await former.goto(`${reedbed}/settings/advanced`);
    await chooseLead(former, "Ben Achterberg leads");
    await former.waitForURL(`**/${ben.npub}/reedbed/**`);
    await expectMaintainers(visitor, "Ben", "Ada", "Chioma", "Elif");

    await leading.goto(`/${ben.npub}/reedbed/settings`);
    await leading.getByText("Since you took the lead, Ada Quill has removed Chioma Eze.").waitFor();
    await expectAccessible(leading);
    await leading.getByRole("button", { name: "Do the same" }).click();
    await save(leading);
    await expectMaintainers(visitor, "Ben", "Ada", "Elif");

    await former.goto(`/${ben.npub}/reedbed/settings`);
    await former.getByRole("button", { name: "Leave repository" }).click();
    await notice(former, "Leave announcement published").waitFor();
    const following = await openOwnCopy(visitor, elif, "reedbed/settings");
    await following.getByRole("button", { name: "Leave repository" }).waitFor();
    await following.getByText("Your copy of this repository still names its former lead.").waitFor();
    await following.getByRole("link", { name: "Name them as the lead" }).click();
    await chooseLead(following, "Ben Achterberg leads");
    await following.waitForURL(`**/${ben.npub}/reedbed/**`);
    await expectMaintainers(visitor, "Ben", "Elif");
    const stranger = await visitor();
    await stranger.goto(`${reedbed}/issues`);
    await stranger.getByRole("link", { name: "Reeds grow into the path" }).waitFor();
    await stranger.getByRole("button", { name: "Stargazers: 1" }).waitFor();
  },

  "the lead deletes a repository, and a colleague carries it on until decisions count again": async ({
    world,
    visitor,
  }) => {
    const deleted = [30617, 30618].map((kind) => ["a", `${kind}:${ada.pubkey}:hedgerow`]);
    for (const relay of world.relays) relay.publish(ada.sign({ kind: 5, tags: deleted }));

    const stranger = await visitor();
    await stranger.goto(path);
    await stranger.getByRole("heading", { name: "Repository was deleted" }).waitFor();
    await stranger.getByRole("link", { name: "Open copy" }).first().waitFor();
    await expectAccessible(stranger);

    const copy = `/${ben.npub}/hedgerow`;
    await stranger.goto(`${copy}/issues`);
    const resolvedByChioma = stranger.getByRole("link", {
      name: "Dates are off by one day west of Greenwich",
    });
    await resolvedByChioma.waitFor();

    const leading = await openOwnCopy(visitor, ben, "hedgerow");
    await leading.getByRole("link", { name: "carry the repository on" }).click();
    await chooseLead(leading, "You lead");
    await leading.getByText("Replacement published.").waitFor();
    await resolvedByChioma.waitFor({ state: "detached" });
    const follower = await openOwnCopy(visitor, chioma, "hedgerow");
    await follower.getByRole("link", { name: "Name them as the lead" }).click();
    await chooseLead(follower, "Ben Achterberg leads");
    await follower.waitForURL(`**${copy}/**`);
  },

  "two who carry on apart from each other what the lead deleted find together": async ({
    world,
    visitor,
  }) => {
    announceReedbed(world, [[ben, chioma], [chioma]]);
    const carryOn = async (who: Person) => {
      const page = await openOwnCopy(visitor, who, "reedbed");
      await page.getByRole("link", { name: "carry the repository on" }).click();
      await chooseLead(page, "You lead");
      await page.getByText("Replacement published.").waitFor();
      return page;
    };
    await carryOn(ben);
    const joining = await carryOn(chioma);
    await joining.goto(`/${ben.npub}/reedbed`);
    await joining.getByText("Once you accept, your own copy takes on").waitFor();
    await joining.getByRole("button", { name: "Accept invitation" }).click();
    await expectAccessible(joining);
    await joining.getByRole("button", { name: "Give it away" }).click();
    await notice(joining, "Acceptance published").waitFor();
    await joining.getByRole("link", { name: "Settings", exact: true }).click();
    await joining.getByRole("heading", { name: "Repository settings" }).waitFor();
  },

  "whoever has a copy of their own joins by naming the lead, who doesn't know them yet": async ({
    world,
    visitor,
  }) => {
    announceReedbed(world, [[ben], [chioma]]);
    const leading = await openOwnCopy(visitor, ben, "reedbed");
    await leading.getByRole("link", { name: "carry the repository on" }).click();
    await chooseLead(leading, "You lead");
    await leading.getByText("Replacement published.").waitFor();
    const joining = await visitor({ extension: new ExtensionSigner(chioma) });
    await signIn(joining);
    await joining.goto(`/${ben.npub}/reedbed/settings/advanced`);
    await chooseLead(joining, "Ben Achterberg leads");
    await joining.getByText("Replacement published.").waitFor();
  },

  "whoever has given their own repository away by accepting leads it again once they have left": async ({
    world,
    visitor,
  }) => {
    const [server] = world.graspServers;
    assert(server);
    const kettle = `/${chioma.npub}/kettle`;
    const original = await server.git.repository(`${chioma.npub}/kettle.git`);
    const main = await git(original, ["rev-parse", "main"]);
    const copy = `${elif.npub}/kettle.git`;
    const folder = await server.git.repository(copy);
    await git(folder, ["fetch", "-q", original, "main:main"]);
    const other = await git(folder, ["commit-tree", "main^{tree}", "-p", "main", "-m", "Boil over"]);
    await git(folder, ["update-ref", "refs/heads/main", other]);
    const ofElif = [
      {
        kind: 30617,
        tags: [
          ["d", "kettle"],
          ["clone", `https://${server.relay.name}/${copy}`],
          ["relays", `wss://${server.relay.name}`],
          ["M", elif.pubkey, `${now() - 9000}`],
          ["m", chioma.pubkey, `${now() - 9000}`],
          ["maintainers", elif.pubkey, chioma.pubkey],
        ],
      },
      {
        kind: 30618,
        tags: [
          ["d", "kettle"],
          ["refs/heads/main", other],
          ["HEAD", "ref: refs/heads/main"],
        ],
      },
    ].map((event) => elif.sign({ ...event, created_at: now() - 9000 }));
    for (const event of ofElif) {
      await server.relay.take(event);
      for (const relay of DEFAULT_GIT_INDEX_RELAYS) world.relay(relay).publish(event);
    }

    const page = await openOwnCopy(visitor, chioma, "kettle");
    await page.goto(`/${elif.npub}/kettle`);
    await page.getByRole("button", { name: "Accept invitation" }).click();
    const question = page.getByRole("alertdialog");
    await question.getByText("elif@people.example").waitFor();
    await expectAccessible(page);
    await question.getByRole("button", { name: "Give it away" }).click();
    await notice(page, "Acceptance published").waitFor();
    const stranger = await visitor();
    await stranger.goto(kettle);
    await stranger.waitForURL(`**/${elif.npub}/kettle`);

    // Whoever pushes with plain git signs only what their clone has.
    const pushed = chioma.sign({ kind: 30618, created_at: now(), tags: ofElif[1]?.tags ?? [] });
    await server.relay.take(pushed);
    for (const relay of DEFAULT_GIT_INDEX_RELAYS) world.relay(relay).publish(pushed);
    await page.goto(`/${elif.npub}/kettle/settings`);
    await page.getByRole("button", { name: "Leave repository" }).click();
    await page.getByText("Your own kettle still leads everybody here.").waitFor();
    await page.getByRole("link", { name: "lead it again" }).click();
    await chooseLead(page, "You lead");
    await page.getByText("Replacement published.").waitFor();

    await stranger.goto(`${kettle}/issues`);
    await stranger.getByRole("link", { name: "Two pots, two timers" }).waitFor();
    await stranger.getByRole("button", { name: /^Stargazers: [1-9]/ }).waitFor();
    await stranger.goto(kettle);
    await stranger.getByText(main.slice(0, 8)).waitFor();
    await stranger.getByText("A timer for the terminal", { exact: true }).waitFor();
    await page.goto(`${kettle}/settings`);
    await page.getByRole("heading", { name: "Repository settings" }).waitFor();
  },

  "a contributor accepts an invitation beside their open pull request, and its branch stays": async ({
    world,
    visitor,
  }) => {
    const [server] = world.graspServers;
    assert(server);
    const copy = `${elif.npub}/hedgerow.git`;
    const folder = await server.git.repository(copy);
    const original = await server.git.repository(`${ada.npub}/hedgerow.git`);
    await git(folder, ["fetch", "-q", original, "main:main"]);
    const change = "committer Elif <elif@people.example> 1700000000 +0000\ndata 14\nLink the feeds\n";
    await git(folder, ["fast-import", "--quiet"], {
      input: `commit refs/heads/atom-links\n${change}from refs/heads/main\nM 644 inline ATOM\ndata 5\nfeeds\n`,
    });
    const [main, tip] = (await git(folder, ["rev-parse", "main", "atom-links"])).split("\n");
    assert(main && tip);
    const cloneUrl = `https://${server.relay.name}/${copy}`;
    const ofElif = [
      {
        kind: 30617,
        tags: [
          ["d", "hedgerow"],
          ["clone", cloneUrl],
          ["relays", `wss://${server.relay.name}`],
          ["M", elif.pubkey, `${now() - 9000}`],
          ["maintainers", elif.pubkey],
        ],
      },
      {
        kind: 30618,
        tags: [
          ["d", "hedgerow"],
          ["refs/heads/main", main],
          ["refs/heads/atom-links", tip],
          ["HEAD", "ref: refs/heads/main"],
        ],
      },
    ];
    for (const event of ofElif) await server.relay.take(elif.sign({ ...event, created_at: now() - 9000 }));
    const pullRequest = elif.sign({
      kind: 1618,
      tags: [
        ["a", `30617:${ada.pubkey}:hedgerow`],
        ["p", ada.pubkey],
        ["subject", "Link the feeds"],
        ["c", tip],
        ["clone", cloneUrl],
        ["merge-base", main],
      ],
    });
    server.relay.publish(pullRequest);
    invite(world);
    const pullRequestPath = `${path}/prs/${noteEncode(pullRequest.id)}`;
    const page = await visitor({ extension: new ExtensionSigner(elif) });
    await signIn(page);
    await page.goto(pullRequestPath);
    await expectAccessible(page);
    await page.getByRole("button", { name: "Accept invitation" }).click();
    await notice(page, "Acceptance published").waitFor();
    assert.equal(await git(folder, ["rev-parse", "atom-links"]), tip);

    const maintainer = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(maintainer);
    await maintainer.goto(pullRequestPath);
    await maintainer.getByRole("button", { name: "Merge", exact: true }).click();
    await maintainer.getByRole("button", { name: "Confirm merge" }).click();
    await maintainer.getByText("PR merged into main").waitFor();
    const stranger = await visitor();
    await stranger.goto(`${path}/branches`);
    await stranger.getByRole("link", { name: "atom-links", exact: true }).waitFor();
    await eventually(async () => assert.equal(await git(original, ["rev-parse", "atom-links"]), tip));
  },

  "somebody accepts an invitation, and the repository's relays and their git servers know": async ({
    world,
    visitor,
  }) => {
    invite(world);
    const page = await visitor({ extension: new ExtensionSigner(elif) });
    await signIn(page);
    await page.goto(path);
    await page.getByText("You’re invited to maintain hedgerow").waitFor();
    await page.getByRole("button", { name: "Accept invitation" }).click();
    await page.getByText("You’re invited to maintain hedgerow").waitFor({ state: "detached" });

    const accepted = announcementOf(world, elif);
    assert(accepted);
    const roles = accepted.tags.filter(([name = ""]) => ["M", "m"].includes(name));
    assert(roles.some(([role, subject]) => role === "M" && subject === ada.pubkey));
    assert(
      roles.some(([role, subject, , end]) => role === "m" && subject === elif.pubkey && end === undefined),
    );
    await page.goto(`${path}/about`);
    await page
      .getByRole("listitem")
      .filter({ has: page.getByRole("link", { name: "Elif" }) })
      .first()
      .waitFor();
  },
};
