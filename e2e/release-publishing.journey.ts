import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import type { Locator, Page } from "playwright-core";
import { person } from "../world/people";
import type { World } from "../world/world";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Journeys, notice } from "./journey";
import { signIn } from "./sign-in";

const [ada, ben] = [person("ada"), person("ben")];
const hedgerow = `/${ada.npub}/hedgerow`;

const [APPLICATION, RELEASE, ASSET] = [32267, 30063, 3063];

const file = (name: string, text = `What ${name} holds`) => ({
  name,
  mimeType: "",
  buffer: Buffer.from(text),
});

const published = (world: World, kind: number, author: string) =>
  world
    .relay(world.services.DEFAULT_EXTRA_RELAYS[0] ?? "")
    .stored.query([{ kinds: [kind], authors: [author] }]);

/** The order in which a relay was sent the last events of these kinds. */
const sentKinds = (world: World, author: string) =>
  world.relay(world.services.DEFAULT_EXTRA_RELAYS[0] ?? "").frames.flatMap(({ from, text }) => {
    if (from !== "client" || !text.startsWith('["EVENT"')) return [];
    const [, { kind, pubkey }] = JSON.parse(text);
    return pubkey === author && [RELEASE, ASSET].includes(kind) ? [kind] : [];
  });

async function choose(dialog: Locator, field: string, option: string): Promise<void> {
  await dialog.getByRole("combobox", { name: field }).click();
  await dialog.page().getByRole("option", { name: option }).click();
}

/** A release of Hedgerow with one file that is uploaded, ready to be published. */
async function writeRelease(page: Page, version: string): Promise<Locator> {
  await page.goto(`${hedgerow}/releases`);
  await page.getByRole("button", { name: "New release" }).click();
  const dialog = page.getByRole("dialog", { name: "Publish a software release" });
  await choose(dialog, "Version / Git tag", "Custom version…");
  await dialog.getByRole("textbox", { name: "Custom version" }).fill(version);
  await dialog.getByRole("textbox", { name: "Release notes" }).fill("Fewer thorns");
  await dialog.locator("input[type=file]").setInputFiles(file("hedgerow.zip"));
  await dialog.getByText("Uploaded to Blossom").waitFor();
  return dialog;
}

export const journeys: Journeys = {
  "a maintainer publishes an application and its first release, and a visitor gets the very files": async ({
    world,
    visitor,
  }) => {
    const [refusing, slow] = world.blossomServers;
    assert(refusing && slow);
    refusing.conduct.refuses = "Only for members";
    slow.conduct.delay = 300;
    const page = await visitor({ extension: new ExtensionSigner(ben) });
    await signIn(page);
    await page.goto(`${hedgerow}/releases`);
    await page.getByRole("button", { name: "New release" }).click();
    const dialog = page.getByRole("dialog", { name: "Publish a software release" });
    await dialog.getByText("No applications controlled by this account").waitFor();
    await expectAccessible(page);
    await dialog.getByRole("button", { name: "Add application" }).click();
    const editor = page.getByRole("dialog", { name: "Add a software application" });
    await editor.getByRole("textbox", { name: "Name" }).fill("Hedge reader");
    await editor.getByRole("textbox", { name: "Application ID" }).fill("example.reader");
    await expectAccessible(page);
    await editor.getByRole("button", { name: "Publish application" }).click();
    await page.getByRole("alertdialog").getByRole("button", { name: "Publish application" }).click();

    await choose(dialog, "Version / Git tag", "1.1");
    await dialog.getByRole("textbox", { name: "Release notes" }).fill("Pages turn **by themselves**");
    const files = [file("reader.tar.gz"), file("reader.tar.gz.sig")];
    await dialog.locator("input[type=file]").setInputFiles(files);
    await eventually(async () => assert.equal(await dialog.getByText("Uploaded to Blossom").count(), 2));
    await expectAccessible(page);
    await dialog.getByRole("button", { name: "Publish release" }).click();
    await notice(page, "Hedge reader 1.1 is now available.").waitFor();
    await eventually(() => assert.deepEqual(sentKinds(world, ben.pubkey), [ASSET, ASSET, RELEASE]));

    const reader = await visitor();
    await reader.goto(`${hedgerow}/releases`);
    const card = reader.getByRole("article").filter({ hasText: "Pages turn by themselves" });
    await card.getByText("Latest", { exact: true }).waitFor();
    const row = card.getByRole("listitem").filter({ hasText: "reader.tar.gz.sig" });
    const [download] = await Promise.all([
      reader.waitForEvent("download"),
      row.getByRole("link", { name: "Download reader.tar.gz.sig" }).click(),
    ]);
    const hash = createHash("sha256")
      .update(await readFile(await download.path()))
      .digest("hex");
    await row.getByText(hash).waitFor();
    assert.equal(await card.getByText(/Git tag not found|Tag points elsewhere/).count(), 0);
  },

  "a version that another device has published meanwhile is not published again": async ({
    world,
    visitor,
  }) => {
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    const dialog = await writeRelease(page, "3.0");
    const tags = [
      ["d", "hedgerow@3.0"],
      ["i", "hedgerow"],
      ["version", "3.0"],
    ];
    const before = published(world, ASSET, ada.pubkey).length;
    // It names no file, so that the page doesn't list it: only the check can know.
    world.relay(world.services.DEFAULT_EXTRA_RELAYS[0] ?? "").publish(ada.sign({ kind: RELEASE, tags }));
    await dialog.getByRole("button", { name: "Publish release" }).click();
    await dialog.getByText("This application already has that release version.").waitFor();
    assert.equal(published(world, ASSET, ada.pubkey).length, before);
    assert.deepEqual(sentKinds(world, ada.pubkey), []);
  },

  "a release whose signature was refused, or whose upload failed, is tried again with nothing lost": async ({
    world,
    visitor,
  }) => {
    const extension = new ExtensionSigner(ada);
    const page = await visitor({ extension });
    await signIn(page);
    const dialog = await writeRelease(page, "3.1");
    for (const server of world.blossomServers) server.down = true;
    await dialog.locator("input[type=file]").setInputFiles(file("notes.txt"));
    await dialog.getByText("No media server took the file.").waitFor();
    for (const server of world.blossomServers) server.down = false;
    await dialog.getByRole("button", { name: "Retry" }).click();
    await eventually(async () => assert.equal(await dialog.getByText("Uploaded to Blossom").count(), 2));
    await page.keyboard.press("Escape"); // as happens
    await page.mouse.click(5, 5);

    extension.refusesEvent = ({ kind }) => kind === RELEASE;
    await dialog.getByRole("button", { name: "Publish release" }).click();
    const failure = dialog.getByRole("alert");
    await failure.waitFor();
    assert.equal(await dialog.getByRole("textbox", { name: "Release notes" }).inputValue(), "Fewer thorns");
    assert.deepEqual(sentKinds(world, ada.pubkey), []);
    extension.refusesEvent = () => false;
    await failure.getByRole("button", { name: "Retry now" }).click();
    await notice(page, "Hedgerow 3.1 is now available.").waitFor();
    await eventually(() => assert.deepEqual(sentKinds(world, ada.pubkey), [ASSET, ASSET, RELEASE]));

    const reader = await visitor();
    await reader.goto(`${hedgerow}/releases`);
    await reader.getByText("Fewer thorns").waitFor();
    assert.equal(await reader.getByText("Fewer thorns").count(), 1);
  },

  "what a release lacks is said where it can be filled in, until it is": async ({ visitor }) => {
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    const dialog = await writeRelease(page, "3.3");
    await dialog.locator("input[type=file]").setInputFiles(file("app.apk"));
    await eventually(async () => assert.equal(await dialog.getByText("Uploaded to Blossom").count(), 2));
    await dialog.getByRole("button", { name: "Publish release" }).click();
    const refusal = dialog.getByText("app.apk needs an Android version code and APK certificate hash.");
    await refusal.waitFor();
    assert.equal(await dialog.getByRole("button", { name: "Retry now" }).count(), 0);
    await expectAccessible(page);
    const [code, hash] = ["Android version code", "APK certificate hashes"].map((name) =>
      dialog.getByRole("textbox", { name }).or(dialog.getByRole("combobox", { name })),
    );
    for (const field of [code, hash]) assert.equal(await field?.getAttribute("aria-invalid"), "true");
    await code?.fill("7");
    await hash?.fill("b".repeat(64));
    await hash?.press("Enter");
    await refusal.waitFor({ state: "hidden" });
    await dialog.getByRole("button", { name: "Publish release" }).click();
    await notice(page, "Hedgerow 3.3 is now available.").waitFor();
  },

  "a release that is being written survives a stalled upload and a reload, until it is published": async ({
    world,
    visitor,
  }) => {
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    const dialog = await writeRelease(page, "3.2");
    const stall = (stalls: boolean) => {
      for (const server of world.blossomServers) server.conduct.stalls = stalls;
    };
    stall(true);
    await dialog.locator("input[type=file]").setInputFiles([file("manual.txt"), file("notes.txt")]);
    await dialog.getByText("Upload appears stalled").waitFor();
    await dialog.getByRole("button", { name: "Cancel upload" }).click();
    await dialog.getByText("Upload cancelled").waitFor();
    await dialog.getByText("Uploading to Blossom").waitFor(); // the next one
    const notes = dialog.getByRole("listitem").filter({ hasText: "notes.txt" });
    await notes.getByRole("button", { name: "Details of notes.txt" }).click();
    await notes.getByLabel("Variant").fill("offline");

    stall(false);
    await page.reload();
    await page.getByRole("button", { name: "New release" }).click();
    await dialog.getByText("Here is the release you began earlier").waitFor();
    await expectAccessible(page);
    assert.equal(await dialog.getByRole("textbox", { name: "Custom version" }).inputValue(), "3.2");
    assert.equal(await dialog.getByText("Uploaded to Blossom").count(), 1);
    await dialog.locator("input[type=file]").setInputFiles([file("manual.txt"), file("notes.txt")]);
    await eventually(async () => assert.equal(await dialog.getByText("Uploaded to Blossom").count(), 3));
    for (const server of world.blossomServers) server.blobs.clear();
    await dialog.getByRole("button", { name: "Publish release" }).click();
    await dialog.getByText("Add the files again that no media server has.").waitFor();
    await dialog.locator("input[type=file]").setInputFiles(file("hedgerow.zip"));
    for (const name of ["manual.txt", "notes.txt"]) {
      const row = dialog.getByRole("listitem").filter({ hasText: name });
      await row.getByRole("button", { name: "Retry", exact: true }).click();
    }
    await eventually(async () => assert.equal(await dialog.getByText("Uploaded to Blossom").count(), 3));
    await notes.getByRole("button", { name: "Details of notes.txt" }).click();
    assert.equal(await notes.getByLabel("Variant").inputValue(), "offline");
    await dialog.getByRole("button", { name: "Publish release" }).click();
    await notice(page, "Hedgerow 3.2 is now available.").waitFor();

    await page.getByText("Fewer thorns").waitFor();
    await page.getByRole("button", { name: "New release" }).click();
    assert.equal(await dialog.getByRole("textbox", { name: "Release notes" }).inputValue(), "");
  },

  "the first release of a repository is written on while its new application appears behind it": async ({
    visitor,
  }) => {
    const chioma = person("chioma");
    const page = await visitor({ extension: new ExtensionSigner(chioma) });
    await signIn(page);
    await page.goto(`/${chioma.npub}/kettle/releases`);
    await page.getByRole("button", { name: "Add release" }).click();
    const dialog = page.getByRole("dialog", { name: "Publish a software release" });
    await dialog.getByRole("button", { name: "Add application" }).click();
    const editor = page.getByRole("dialog", { name: "Add a software application" });
    await editor.getByRole("textbox", { name: "Name" }).fill("Kettle");
    await editor.getByRole("textbox", { name: "Application ID" }).fill("example.kettle");
    await editor.getByRole("button", { name: "Publish application" }).click();
    await page.getByRole("alertdialog").getByRole("button", { name: "Publish application" }).click();
    await dialog.getByRole("textbox", { name: "Release notes" }).fill("It whistles");
    await page
      .getByRole("link", { name: "Applications 1", includeHidden: true })
      .waitFor({ state: "attached" });
    await choose(dialog, "Channel", "beta");
    assert.equal(await dialog.getByRole("textbox", { name: "Release notes" }).inputValue(), "It whistles");
  },

  "an application appears in a second repository, and stays in the first as it was": async ({
    world,
    visitor,
  }) => {
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    const relay = world.relay(world.services.DEFAULT_EXTRA_RELAYS[0] ?? "");
    const tags = [
      ["d", "lantern"],
      ["name", "Lantern"],
      ["a", `30617:${ada.pubkey}:hedgerow`],
      ["repository", "https://git.example/lantern"],
      ["price", "nothing"],
    ];
    relay.publish(ada.sign({ kind: APPLICATION, tags }));
    const brambleport = `/${person("chioma").npub}/brambleport`;
    await page.goto(`${brambleport}/releases/apps`);
    await page.getByRole("button", { name: "All your applications" }).first().click();
    const dialog = page.getByRole("dialog", { name: "All your applications" });
    await dialog.getByRole("radio", { name: "Lantern" }).click();
    await expectAccessible(page);
    await dialog.getByRole("button", { name: "Link to repository" }).click();
    await page.getByText("Replace link to “git.example/lantern”").waitFor();
    await page.getByRole("button", { name: "Replace link" }).click();
    await notice(page, "Lantern now appears in this repository's releases.").waitFor();
    await page.getByRole("link", { name: "Lantern", exact: true }).waitFor();

    const latest = await eventually(() => {
      const found = published(world, APPLICATION, ada.pubkey).find((event) =>
        event.tags.some(([name, value]) => name === "a" && value?.endsWith(":brambleport")),
      );
      assert(found);
      return found;
    });
    assert.deepEqual(latest.tags.slice(0, 4), [...tags.slice(0, 3), ["price", "nothing"]]);
    const sources = latest.tags.filter(([name]) => name === "repository");
    assert.equal(sources.length, 1);
    assert.match(sources[0]?.[1] ?? "", /^naddr1/);
    await page.goto(`${hedgerow}/releases/apps`);
    await page.getByRole("link", { name: "Lantern", exact: true }).waitFor();
  },

  "an application is described anew, and its page stays with it": async ({ world, visitor }) => {
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    await page.goto(`${hedgerow}/releases/apps`);
    await page.getByRole("link", { name: "Hedgerow", exact: true }).click();
    await page.getByRole("heading", { name: "Hedgerow", level: 1 }).waitFor();
    const address = page.url();
    await page.getByRole("button", { name: "Edit application" }).click();
    const editor = page.getByRole("dialog", { name: "Edit software application" });
    await editor.getByRole("textbox", { name: "Summary" }).fill("Now with gates");
    await editor.getByRole("button", { name: "Save changes" }).click();
    await notice(page, "Hedgerow has been updated.").waitFor();
    await page.getByText("Now with gates").waitFor();
    await page.waitForURL((url) => url.href !== address);
    await eventually(() =>
      assert(
        published(world, APPLICATION, ada.pubkey).some(({ tags }) => tags.join().includes("Now with gates")),
      ),
    );
    await page.reload();
    await page.getByText("Now with gates").waitFor();
  },
};
