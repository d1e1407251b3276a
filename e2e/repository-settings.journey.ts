import type { NostrEvent } from "nostr-tools/pure";
import type { Page } from "playwright-core";
import { type Person, person } from "../world/people";
import type { World } from "../world/world";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Journeys, notice } from "./journey";
import { signIn } from "./sign-in";

const ada = person("ada");
const elif = person("elif");
const path = `/${ada.npub}/hedgerow`;

/** The newest of its kind that any relay has of this person for the repository. */
function newest(world: World, kind: number, author: Person): NostrEvent {
  const filter = { kinds: [kind], authors: [author.pubkey], "#d": ["hedgerow"] };
  const events = world.relays.flatMap((relay) => relay.stored.query([filter]));
  const [event] = events.sort((a, b) => b.created_at - a.created_at);
  assert(event, `${author.name} has no event of kind ${kind}`);
  return event;
}

async function openSettings(page: Page): Promise<void> {
  await signIn(page);
  await page.goto(`${path}/settings`);
  await page.getByRole("heading", { name: "Repository settings" }).waitFor();
}

/** Ada invites Elif while every relay takes announcements without a word, and loses them. */
async function inviteUnanswered(page: Page, world: World): Promise<void> {
  await openSettings(page);
  for (const relay of world.relays)
    relay.conduct.answerEvent = ({ kind }) => (kind === 30617 ? "silence" : undefined);
  await page.getByLabel("Add maintainers").fill(elif.npub);
  await page.getByTitle("Stage maintainer invitation").click();
  await page.getByRole("button", { name: "Save changes" }).click();
  await page.getByText("is signed and on its way").first().waitFor();
}

function isInvited(world: World): boolean {
  return newest(world, 30617, ada).tags.some(([role, subject]) => role === "m" && subject === elif.pubkey);
}

export const journeys: Journeys = {
  "a maintainer renames a repository and moves its default branch; all else of both stays": async ({
    world,
    visitor,
  }) => {
    const before = { announcement: newest(world, 30617, ada), state: newest(world, 30618, ada) };
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await openSettings(page);
    await expectAccessible(page);
    const save = page.getByRole("button", { name: "Save changes" });
    assert(await save.isDisabled());
    await page.getByLabel("Name", { exact: true }).fill("Hedgerow 2");
    await page.getByRole("button", { name: "main", exact: true }).click();
    await page.getByRole("menuitemradio", { name: "feeds" }).click();
    await save.click();
    await page.waitForURL(`**${path}/about`);

    await eventually(() => {
      const announcement = newest(world, 30617, ada);
      const state = newest(world, 30618, ada);
      const tags = (event: NostrEvent, changed: readonly string[]) =>
        event.tags.filter(([name = ""]) => !changed.includes(name)).sort();
      assert.deepEqual(
        announcement.tags.find(([name]) => name === "name"),
        ["name", "Hedgerow 2"],
      );
      assert.deepEqual(tags(announcement, ["name", "alt"]), tags(before.announcement, ["name", "alt"]));
      assert.deepEqual(
        state.tags.find(([name]) => name === "HEAD"),
        ["HEAD", "ref: refs/heads/feeds"],
      );
      assert.deepEqual(tags(state, ["HEAD"]), tags(before.state, ["HEAD"]));
    });
  },

  "what another maintainer called the repository stays when somebody saves something else": async ({
    world,
    visitor,
  }) => {
    const ben = person("ben");
    const current = newest(world, 30617, ben);
    const others = current.tags.filter(([name = ""]) => !["name", "description"].includes(name));
    const renamed = ben.sign({
      ...current,
      created_at: Math.floor(Date.now() / 1000),
      tags: [...others, ["name", "Hedgerow 2"], ["description", "Now with berries"]],
    });
    for (const relay of world.relays)
      if (relay.stored.query([{ ids: [current.id] }]).length > 0) relay.publish(renamed);

    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await openSettings(page);
    await eventually(async () =>
      assert.equal(await page.getByLabel("Name", { exact: true }).inputValue(), "Hedgerow 2"),
    );
    assert(await page.getByRole("button", { name: "Save changes" }).isDisabled());
    await page.getByPlaceholder("Add topic…").fill("berries");
    await page.keyboard.press("Enter");
    await page.getByRole("button", { name: "Save changes" }).click();
    await page.waitForURL(`**${path}/about`);
    await eventually(() => {
      const { tags } = newest(world, 30617, ada);
      for (const tag of [
        ["name", "Hedgerow 2"],
        ["description", "Now with berries"],
        ["t", "berries"],
      ])
        assert(
          tags.some((other) => other.join() === tag.join()),
          tag.join(),
        );
    });
  },

  "whoever deletes a version with a wrong name finds the repository and its people as they were before":
    async ({ world, visitor }) => {
      const page = await visitor({ extension: new ExtensionSigner(ada) });
      await openSettings(page);
      const remove = page.getByRole("button", { name: "Delete repository" });
      await remove.click();
      await page.getByRole("button", { name: "Delete entire repository" }).waitFor();
      assert.equal(await page.getByRole("radio").count(), 0, "relays keep nothing that could come back");
      await page.keyboard.press("Escape");
      await page.getByLabel("Name", { exact: true }).fill("Hedgrow");
      await page.getByRole("button", { name: "Save changes" }).click();
      await page.waitForURL(`**${path}/about`);
      await page.getByRole("link", { name: "Settings", exact: true }).click();
      await remove.click();
      await page.getByRole("radio", { name: "Delete this version" }).click();
      await expectAccessible(page);
      await page.getByRole("button", { name: "Delete this version" }).click();
      await notice(page, "Announcement version deleted").waitFor();
      await eventually(() => {
        const { tags } = newest(world, 30617, ada);
        assert.equal(tags.find(([name]) => name === "name")?.[1], "hedgerow");
      });

      const stranger = await visitor();
      await stranger.goto(`${path}/about`);
      await stranger.getByRole("link", { name: "hedgerow", exact: true }).first().waitFor();
      await stranger.getByText("Ben Achterberg").first().waitFor();
      assert.equal(await stranger.getByText("Hedgrow").count(), 0);
    },

  "an upstream can be typed letter by letter": async ({ world, visitor }) => {
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await openSettings(page);
    await page.getByRole("checkbox", { name: "subordinate fork" }).click();
    await page.getByLabel("Repository link or git URL").pressSequentially(`${elif.npub}/moss`);
    await page.getByRole("button", { name: "Save changes" }).click();
    await page.waitForURL(`**${path}/about`);
    await eventually(() => {
      const upstream = newest(world, 30617, ada).tags.find(([name]) => name === "u");
      assert.equal(upstream?.[1], `30617:${elif.pubkey}:moss`);
    });
  },

  "what was saved on another device is never overwritten unseen": async ({ world, visitor }) => {
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await openSettings(page);
    await page.getByLabel("Name", { exact: true }).fill("Mine");
    await page.getByRole("checkbox", { name: "subordinate fork" }).click();
    const upstream = page.getByLabel("Repository link or git URL");
    await upstream.fill("half a link");

    const current = newest(world, 30617, ada);
    const elsewhere = ada.sign({
      ...current,
      created_at: Math.floor(Date.now() / 1000),
      tags: current.tags.map((tag) => {
        if (tag[0] === "name") return ["name", "Theirs"];
        return tag[0] === "description" ? ["description", "Changed on the phone"] : tag;
      }),
    });
    for (const relay of world.relays)
      if (relay.stored.query([{ ids: [current.id] }]).length > 0) relay.publish(elsewhere);

    await page.getByText("These settings were saved elsewhere while you were editing").waitFor();
    await page.getByText("Changed on the phone").waitFor();
    assert(await page.getByRole("button", { name: "Save changes" }).isDisabled());
    await page.getByRole("button", { name: "Keep mine" }).click();
    assert.equal(await upstream.inputValue(), "half a link");
    await page.getByRole("button", { name: "Clear", exact: true }).click();
    await page.getByRole("button", { name: "Save changes" }).click();
    await page.waitForURL(`**${path}/about`);
    await eventually(() => {
      const { tags } = newest(world, 30617, ada);
      assert.deepEqual(
        tags.find(([name]) => name === "name"),
        ["name", "Mine"],
      );
      assert.deepEqual(
        tags.find(([name]) => name === "description"),
        ["description", "Changed on the phone"],
      );
    });
  },

  "with one of two servers slow or down, whatever is saved goes through at the first press": async ({
    world,
    visitor,
  }) => {
    const [, server] = world.graspServers;
    assert(server);
    server.relay.conduct.endOfStoredAfter = 60_000;
    server.git.conduct.delay = 4000;
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    const save = async (change: () => Promise<void>) => {
      await page.goto(`${path}/settings`);
      await change();
      await page.getByRole("button", { name: "Save changes" }).click();
      await page.waitForURL(`**${path}/about`);
    };
    await save(() => page.getByLabel("Description").fill("Now with berries"));
    server.down = true;
    server.relay.dropConnections();
    await save(async () => {
      await page.getByRole("button", { name: "main", exact: true }).click();
      await page.getByRole("menuitemradio", { name: "feeds" }).click();
    });
    await save(async () => {
      await page.getByRole("checkbox", { name: server.relay.name }).click();
      await page.getByLabel("Add maintainers").fill(elif.npub);
      await page.getByTitle("Stage maintainer invitation").click();
    });
    assert(isInvited(world));

    const stranger = await visitor();
    await stranger.goto(`${path}/about`);
    await stranger.getByText("Now with berries").first().waitFor();
    await stranger.goto(path);
    await stranger.getByText("Put the whole text into the feed").first().waitFor();
  },

  "what another device had saved where nobody could read is told later, and asked about before people come or go":
    async ({ world, visitor }) => {
      const current = newest(world, 30617, ada);
      const declared = current.tags.find(([name]) => name === "relays")?.slice(1) ?? [];
      const [, ...others] = declared.map((address) => world.relay(address));
      const onThePhone = ada.sign({
        ...current,
        created_at: Math.floor(Date.now() / 1000) - 10,
        tags: current.tags.map((tag) => (tag[0] === "description" ? [tag[0], "Changed on the phone"] : tag)),
      });
      const setDown = (down: boolean) => {
        for (const relay of others) relay.down = down;
      };
      for (const relay of others) {
        relay.publish(onThePhone);
        relay.conduct.answerEvent = () => "silence"; // the save itself arrives there later
      }
      setDown(true);

      const page = await visitor({ extension: new ExtensionSigner(ada) });
      await openSettings(page);
      const topic = page.getByPlaceholder("Add topic…");
      await topic.fill("berries");
      await topic.press("Enter");
      const save = page.getByRole("button", { name: "Save changes" });
      await save.click();
      await page.waitForURL(`**${path}/about`);
      setDown(false);
      await page.evaluate(() => window.dispatchEvent(new Event("online"))); // or the next try may be a minute away
      await notice(page, "The settings of hedgerow had been saved elsewhere, too").waitFor();
      await page
        .getByText(/Description “Changed on the phone”/)
        .first()
        .waitFor();
      await expectAccessible(page);

      // Some relays never come back.
      setDown(true);
      for (const relay of others) relay.dropConnections();
      await page.reload();
      await page.goto(`${path}/settings`);
      await page.getByLabel("Add maintainers").fill(elif.npub);
      await page.getByTitle("Stage maintainer invitation").click();
      await save.click();
      await page.getByText(/who was removed there would be back/).waitFor();
      await expectAccessible(page);
      assert(!isInvited(world));
      await page.getByRole("button", { name: "Save anyway" }).click();
      await page.waitForURL(`**${path}/about`);
      await eventually(() => assert(isInvited(world)));
    },

  "settings that aren't saved outlast a look at another page, and show the branch that other pages begin with":
    async ({ world, visitor }) => {
      const state = newest(world, 30618, ada);
      const headless = ada.sign({
        ...state,
        created_at: state.created_at + 1,
        tags: state.tags.filter(([name]) => name !== "HEAD"),
      });
      for (const relay of world.relays)
        if (relay.stored.query([{ ids: [state.id] }]).length > 0) relay.publish(headless);
      const page = await visitor({ extension: new ExtensionSigner(ada) });
      await openSettings(page);
      const description = page.getByLabel("Description");
      await description.fill("Now with berries");
      await page.getByLabel("Add maintainers").fill(elif.npub);
      await page.getByTitle("Stage maintainer invitation").click();
      await page.getByRole("button", { name: "main", exact: true }).waitFor();
      await page.getByRole("link", { name: /^Issues/ }).click();
      await page.waitForURL("**/issues");
      const settings = page.getByRole("link", { name: "Settings", exact: true });
      await settings.click();
      assert.equal(await description.inputValue(), "Now with berries");
      await page.getByText("Save changes will publish 1 invitation together.").waitFor();
      await page.getByText("Unsaved: Description, Maintainers").waitFor();
      await page.getByRole("link", { name: "Cancel" }).click();
      await page.waitForURL("**/about");
      await settings.click();
      assert.notEqual(await description.inputValue(), "Now with berries");
      assert(await page.getByRole("button", { name: "Save changes" }).isDisabled());
    },

  "whoever saves at the same moment as a colleague hears if that took their change back": async ({
    world,
    visitor,
  }) => {
    const ben = person("ben");
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await openSettings(page);
    const others = newest(world, 30617, ben);
    const warning = notice(page, "The settings of hedgerow were saved elsewhere at the same time");
    for (const text of ["Now with beries", "Now with berries"]) {
      await page.getByRole("link", { name: "Settings", exact: true }).click();
      await page.getByLabel("Description").fill(text);
      await page.getByRole("button", { name: "Save changes" }).click();
      await page.waitForURL(`**${path}/about`);
      assert.equal(await warning.count(), 0);
    }
    const { created_at } = await eventually(() => {
      const saved = newest(world, 30617, ada);
      assert(saved.tags.some(([, value]) => value === "Now with berries"));
      return saved;
    });
    const crossing = ben.sign({ ...others, created_at: created_at + 1 });
    for (const relay of world.relays)
      if (relay.stored.query([{ ids: [others.id] }]).length > 0) relay.publish(crossing);
    await warning.waitFor();
    await page
      .getByText(/Not as you saved it: Description/)
      .first()
      .waitFor();
  },

  "whoever goes elsewhere while their signer waits stays there, and hears if a save failed": async ({
    world,
    visitor,
  }) => {
    const signer = new ExtensionSigner(ada);
    const page = await visitor({ extension: signer });
    await openSettings(page);
    const rename = async (name: string) => {
      signer.isAway = true;
      const field = page.getByLabel("Name", { exact: true });
      await field.fill(name);
      await page.getByRole("button", { name: "Save changes" }).click();
      await page.getByRole("button", { name: "Saving…" }).waitFor();
      await field.focus();
      await page.keyboard.type("!");
      assert.equal(await field.inputValue(), name, "what is typed while saving would be lost");
      await page.getByRole("link", { name: /^Issues/ }).click();
      await page.waitForURL("**/issues");
      signer.isAway = false;
    };
    await rename("Hedgerow 2");
    await eventually(() =>
      assert(newest(world, 30617, ada).tags.some(([, value]) => value === "Hedgerow 2")),
    );
    assert(page.url().endsWith("/issues"));
    await page.getByRole("link", { name: "Settings" }).click();
    signer.refuses = true;
    await rename("Hedgerow 3");
    await notice(page, "The settings of Hedgerow 2 were not saved").waitFor();
    assert(page.url().endsWith("/issues"));

    // Another maintainer may take over the window, too.
    await page.getByRole("link", { name: "Settings" }).click();
    signer.refuses = false;
    signer.isAway = true;
    await page.getByLabel("Name", { exact: true }).fill("Hedgerow 4");
    await page.getByRole("button", { name: "Save changes" }).click();
    await page
      .getByRole("button", { name: /Ada Quill/ })
      .first()
      .click();
    await page.getByRole("menuitem", { name: "Add another account" }).click();
    await page.getByRole("button", { name: "Secret Key" }).click();
    await page.getByLabel("Your secret key").fill(person("ben").nsec);
    await page.keyboard.press("Enter");
    await page.getByRole("dialog").waitFor({ state: "hidden" });
    await page.getByLabel("Description").fill("Ben's words");
    signer.isAway = false;
    await eventually(() =>
      assert(newest(world, 30617, ada).tags.some(([, value]) => value === "Hedgerow 4")),
    );
    await page.waitForTimeout(500);
    assert.equal(await page.getByLabel("Description").inputValue(), "Ben's words");
  },

  "what the device couldn't keep to send it stays in the form": async ({ visitor }) => {
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await openSettings(page);
    await page.getByLabel("Name", { exact: true }).fill("Hedgerow 2");
    await page.evaluate(() => {
      const { put } = IDBObjectStore.prototype;
      IDBObjectStore.prototype.put = function (...record) {
        if (this.name !== "outbox") return put.apply(this, record); // the page also stores what it reads
        IDBObjectStore.prototype.put = put;
        throw new DOMException("The disk is full", "QuotaExceededError");
      };
    });
    const save = page.getByRole("button", { name: "Save changes" });
    await save.click();
    await page.getByText("Free some space").waitFor();
    assert.equal(await page.getByLabel("Name", { exact: true }).inputValue(), "Hedgerow 2");
    await save.click();
    await page.waitForURL(`**${path}/about`);
  },

  "the lead invites somebody, who accepts and leaves again": async ({ world, visitor }) => {
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await openSettings(page);
    await page.getByLabel("Add maintainers").fill(elif.npub);
    await page.getByTitle("Stage maintainer invitation").click();
    await page.getByText("Save changes will publish 1 invitation together.").waitFor();
    await page.getByLabel("Add maintainers").fill("somebody else");
    await page.getByRole("button", { name: "Save changes" }).click();
    await page.getByText("“somebody else” is not added yet.").waitFor();
    await page.keyboard.press("ControlOrMeta+a"); // the field has the focus
    await page.keyboard.press("Delete");
    await page.getByRole("button", { name: "Save changes" }).click();
    await page.waitForURL(`**${path}/about`);

    const invited = await visitor({ extension: new ExtensionSigner(elif) });
    await signIn(invited);
    await invited.goto(path);
    await invited.getByRole("button", { name: "Accept invitation" }).click();
    await notice(invited, "Acceptance published").waitFor();
    const roleOf = (event: NostrEvent) =>
      event.tags.find(([role, subject]) => role === "m" && subject === elif.pubkey);
    assert.equal(roleOf(newest(world, 30617, ada))?.length, 3);
    assert.equal(roleOf(newest(world, 30617, elif))?.length, 3);

    await invited.goto(`${path}/settings`);
    const leave = invited.getByRole("button", { name: "Leave repository" });
    await leave.click(); // the acceptance is delivered first
    await notice(invited, "Leave announcement published").waitFor();
    assert.equal(roleOf(newest(world, 30617, elif))?.length, 4);
    await invited.waitForURL(`**${path}/about`);
  },

  "a maintainer who names keys that nobody holds can't keep the lead from inviting others": async ({
    world,
    visitor,
  }) => {
    const current = newest(world, 30617, person("ben"));
    const now = Math.floor(Date.now() / 1000);
    const crowded = person("ben").sign({
      ...current,
      created_at: now,
      tags: [...current.tags, ["m", person("nobody").pubkey, `${now}`]].map((tag) =>
        tag[0] === "maintainers" ? [...tag, person("nobody").pubkey] : tag,
      ),
    });
    for (const relay of world.relays)
      if (relay.stored.query([{ ids: [current.id] }]).length > 0) relay.publish(crowded);
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await openSettings(page);
    await page.getByLabel("Add maintainers").fill(elif.npub);
    await page.getByTitle("Stage maintainer invitation").click();
    await page.getByRole("button", { name: "Save changes" }).click();
    await page.waitForURL(`**${path}/about`);
    assert(isInvited(world));
  },

  "an invitation that no relay answered is on its way again after a reload": async ({ world, visitor }) => {
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await inviteUnanswered(page, world);
    assert(!isInvited(world));
    for (const relay of world.relays) relay.conduct.answerEvent = undefined;
    await page.clock.install({ time: Date.now() });
    await page.reload();
    await page.getByText("The maintainers can’t be changed right now").waitFor();
    assert(await page.getByLabel("Add maintainers").isDisabled());
    await page.clock.fastForward(70_000);
    await eventually(() => assert(isInvited(world)));
    await page.getByText("The maintainers can’t be changed right now").waitFor({ state: "detached" });
    assert(await page.getByLabel("Add maintainers").isEnabled());
  },

  "a maintainer hears of a change that another device undid": async ({ world, visitor }) => {
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await inviteUnanswered(page, world);
    const current = newest(world, 30617, ada);
    const elsewhere = ada.sign({ ...current, created_at: Math.floor(Date.now() / 1000) });
    for (const relay of world.relays) relay.conduct.answerEvent = undefined;
    for (const relay of world.relays)
      if (relay.stored.query([{ ids: [current.id] }]).length > 0) relay.publish(elsewhere);
    await notice(page, "Your change to the maintainers of hedgerow was undone").waitFor();
    await page.getByText("is signed and on its way").waitFor({ state: "detached" });
    assert(await page.getByLabel("Add maintainers").isEnabled());
  },
};
