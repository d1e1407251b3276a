import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import type { Page } from "playwright-core";
import { person } from "../world/people";
import type { Filter } from "../world/stored-events";
import type { World } from "../world/world";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { eventually, type Journeys, notice } from "./journey";

const ada = person("ada");
const hedgerow = `/${ada.npub}/hedgerow`;

async function shownHash(page: Page, file: string): Promise<string> {
  const row = page.getByRole("article").getByRole("listitem").filter({ hasText: file });
  return /SHA-256 (\w{64})/.exec((await row.textContent()) ?? "")?.[1] ?? "";
}

async function hashOfDownload(
  page: Page,
  file: string,
  starter = page.getByRole("link", { name: `Download ${file}` }),
): Promise<string> {
  const [download] = await Promise.all([page.waitForEvent("download"), starter.click()]);
  assert.equal(download.suggestedFilename(), file);
  return createHash("sha256")
    .update(await readFile(await download.path()))
    .digest("hex");
}

/** An application of hedgerow with as many releases, the newest first. */
function publishReleases(world: World, appId: string, count: number) {
  const relay = world.graspServers[0]?.relay;
  assert(relay);
  const coordinate = `32267:${ada.pubkey}:${appId}`;
  const tags = [
    ["d", appId],
    ["name", `The ${appId}`],
    ["a", `30617:${ada.pubkey}:hedgerow`],
  ];
  relay.publish(ada.sign({ kind: 32267, tags }));
  const releases = Array.from({ length: count }, (_, i) => {
    const version = `${count - i}.0`;
    const created_at = 1_600_000_000 - i;
    const asset = ada.sign({
      kind: 3063,
      created_at,
      tags: [
        ["i", appId],
        ["version", version],
        ["m", "text/plain"],
        ["x", "a".repeat(64)],
        ["filename", `${appId}-${version}.txt`],
      ],
    });
    const release = ada.sign({
      kind: 30063,
      created_at,
      tags: [
        ["d", `${appId}@${version}`],
        ["a", coordinate],
        ["i", appId],
        ["version", version],
        ["c", "main"],
        ["e", asset.id],
      ],
    });
    for (const event of [asset, release]) relay.publish(event);
    return { id: release.id, assetId: asset.id };
  });
  return { coordinate, releases };
}

export const journeys: Journeys = {
  "what people download is the file that was released, whatever a media server sends": async ({
    world,
    visitor,
  }) => {
    const page = await visitor();
    await page.goto(hedgerow);
    await page.getByRole("link", { name: "View release v1.1" }).click();
    await page.getByText("Latest", { exact: true }).waitFor();
    const [good, partly, forged] = ["linux-x86_64.tar.gz", "darwin-arm64.tar.gz", "windows-x86_64.zip"].map(
      (ending) => `hedgerow-1.1-${ending}`,
    );
    assert(good && partly && forged);
    const breakOff = (breaksOff: boolean) => {
      for (const server of world.blossomServers) server.conduct.breaksOff = breaksOff;
    };
    breakOff(true);
    await page.getByRole("link", { name: `Download ${good}` }).click();
    await notice(page, "The connection broke off before the whole file had arrived.").waitFor();
    breakOff(false);
    const retry = page.getByRole("button", { name: "Retry now" });
    assert.equal(await hashOfDownload(page, good, retry), await shownHash(page, good));
    await expectAccessible(page);

    const other = { bytes: Buffer.from("something else"), type: "application/gzip" };
    const hash = await shownHash(page, partly);
    world.blossomServers[0]?.blobs.set(hash, other);
    assert.equal(await hashOfDownload(page, partly), hash); // another server has it
    const [first] = world.blossomServers;
    assert(first);
    first.conduct.stalls = true;
    assert.equal(await hashOfDownload(page, partly), hash);
    first.conduct.neverEnds = true; // it is given up for the next one
    first.conduct.stalls = false;
    assert.equal(await hashOfDownload(page, partly), hash);
    first.conduct.neverEnds = false;

    for (const server of world.blossomServers) server.conduct.stalls = true;
    await page.getByRole("link", { name: `Download ${good}` }).click();
    await page.getByText("Downloading…").waitFor();
    await expectAccessible(page);
    await page.getByRole("button", { name: /^Assets/, expanded: true }).click();
    await page.getByRole("link", { name: "Issues" }).first().click();
    await page.waitForURL(/\/issues$/);
    await page.goBack(); // it goes on meanwhile, and can still be stopped
    await page.getByRole("link", { name: `Stop downloading ${good}` }).click();
    await page.getByRole("link", { name: `Download ${good}` }).waitFor();
    const conductAll = (conduct: Partial<(typeof first)["conduct"]>) => {
      for (const server of world.blossomServers) Object.assign(server.conduct, conduct);
    };
    conductAll({ stalls: false, neverEnds: true });
    await page.getByRole("link", { name: `Download ${good}` }).click();
    const wholeFile = page.getByRole("button", { name: "Download all of it" });
    await wholeFile.waitFor();
    conductAll({ neverEnds: false });
    assert.equal(await hashOfDownload(page, good, wholeFile), await shownHash(page, good));

    for (const server of world.blossomServers) server.blobs.set(await shownHash(page, forged), other);
    await page.getByRole("link", { name: `Download ${forged}` }).click();
    await notice(
      page,
      "The server sent another file than the one that was released. It was not saved.",
    ).waitFor();
  },

  "a link leads to one of many releases, and to a file of it": async ({ world, visitor }) => {
    const { releases } = publishReleases(world, "shears", 65);
    const { coordinate } = publishReleases(world, "rake", 17);
    const [last, old] = [releases[64], releases[60]];
    assert(last && old);
    const page = await visitor();
    // 82 and the three of the sample: the oldest one is far down, and relays were first asked for the newest 30.
    await page.goto(`${hedgerow}/releases#release-${last.id}`);
    const card = page.locator(`#release-${last.id}`);
    const isInView = () =>
      card.evaluate((element) => {
        const { top, bottom } = element.getBoundingClientRect();
        return top >= 0 && bottom <= window.innerHeight;
      });
    await eventually(async () => assert(await isInView()));
    const index = page.getByRole("navigation", { name: "Release list" });
    await eventually(async () =>
      assert.equal(await index.locator("[aria-current]").textContent(), "The shears v1.0"),
    );

    await page.getByRole("button", { name: "The rake" }).click();
    await page.waitForURL((url) => url.searchParams.get("application") === coordinate);
    await eventually(async () => assert.equal(await page.getByRole("article").count(), 17));
    await page.goBack();
    await page.waitForURL("about:blank");

    await page.goto(`${hedgerow}/releases#${old.assetId.slice(0, 15)}`);
    await page.getByText("shears-5.0.txt").waitFor();

    await page.goto("about:blank");
    await page.goto(`${hedgerow}/releases/${last.id}`);
    await page.getByRole("heading", { name: "The shears 1.0" }).waitFor();
  },

  "whoever reads on comes to the oldest of many releases": async ({ world, visitor }) => {
    publishReleases(world, "shears", 48);
    const page = await visitor();
    await page.goto(`${hedgerow}/releases`);
    const cards = page.getByRole("article");
    await eventually(async () => {
      await cards.last().scrollIntoViewIfNeeded();
      assert.equal(await cards.count(), 51); // with the three of the sample
    });
    await page.getByRole("heading", { name: "The shears 1.0" }).waitFor();
  },

  "a release that another repository lists as well leads to the commits of its own": async ({
    world,
    visitor,
  }) => {
    const relay = world.graspServers[0]?.relay;
    const [application] = relay?.stored.query([{ kinds: [32267], "#d": ["hedgerow"] }]) ?? [];
    assert(application);
    const tags = [...application.tags, ["a", `30617:${person("chioma").pubkey}:brambleport`]];
    relay?.publish(ada.sign({ kind: 32267, content: application.content, tags }));
    const page = await visitor();
    await page.goto(`/${person("chioma").npub}/brambleport/releases`);
    const card = page.getByRole("article").filter({ hasText: "Hedgerow 1.1" });
    const commit = card.getByRole("link", { name: /^[0-9a-f]{12}$/ });
    await commit.waitFor();
    assert.match((await commit.getAttribute("href")) ?? "", /\/hedgerow\/commit\//);
  },

  "a hidden sign that turns a text around shows in the name of a released file": async ({
    world,
    visitor,
  }) => {
    const [release] = publishReleases(world, "shears\u202egnp", 1).releases;
    const page = await visitor();
    await page.goto(`${hedgerow}/releases#${release?.assetId.slice(0, 15)}`);
    await page
      .getByRole("link", { name: /^Download shears/ })
      .locator('[data-sign="U+202E"]')
      .waitFor();
  },

  "relays that can't be read don't pass for a repository without releases": async ({ world, visitor }) => {
    const refuse = (filters: unknown) =>
      JSON.stringify(filters).includes("32267") ? "blocked: not for you" : undefined;
    for (const relay of world.relays) relay.conduct.refuseRequest = refuse;
    const page = await visitor();
    await page.goto(`${hedgerow}/releases`);
    await page.getByText("None of this repository’s relays could be read.").waitFor();
    await page.getByRole("link", { name: "Applications", exact: true }).waitFor(); // and not "Applications 0"
    for (const relay of world.relays) relay.conduct.refuseRequest = () => undefined;
    // What else the page asks for may bring them before the press, and takes the button away.
    const retry = page.getByRole("button", { name: "Retry now" });
    await retry.click({ timeout: 2_000 }).catch(() => {});
    await page.getByRole("heading", { name: "Hedgerow 1.1" }).waitFor();
  },

  "a release that no relay has can be asked for again": async ({ world, visitor }) => {
    const page = await visitor();
    await page.goto(`${hedgerow}/releases/${"0".repeat(64)}`);
    await page.getByText("Could not find this release on the searched relays.").waitFor();
    const asked = world.relays.flatMap((relay) => relay.frames).length;
    await page.getByRole("button", { name: "Retry now" }).click();
    await eventually(() => assert(world.relays.flatMap((relay) => relay.frames).length > asked));
  },

  "links to the software of somebody who left the team, or was only invited, say so": async ({
    world,
    visitor,
  }) => {
    const [grace, jonas, elif] = [person("grace"), person("jonas"), person("elif")];
    const newest = (filter: Filter) => {
      const found = world.relays.flatMap((relay) => relay.stored.query([filter]))[0];
      assert(found);
      return found;
    };
    const now = Math.floor(Date.now() / 1000);
    const { tags } = newest({ kinds: [30617], authors: [grace.pubkey], "#d": ["tidewater"] });
    const changed = tags.map((tag) => {
      if (tag[0] === "m" && tag[1] === jonas.pubkey) return [...tag, `${now}`];
      return tag[0] === "maintainers" ? tag.filter((value) => value !== jonas.pubkey) : tag;
    });
    const invitation = ["m", elif.pubkey, `${now}`];
    const team = grace.sign({ kind: 30617, created_at: now, tags: [...changed, invitation] });
    const ofJonas = newest({ kinds: [30063], authors: [jonas.pubkey] });
    const ofElif = elif.sign({ ...ofJonas, created_at: now });
    for (const relay of world.relays) for (const event of [team, ofElif]) relay.publish(event);
    const page = await visitor();
    for (const [kind, place, what] of [
      [30063, "releases", "release"],
      [32267, "releases/apps", "application"],
    ] as const) {
      const { id } = newest({ kinds: [kind], authors: [jonas.pubkey] });
      await page.goto(`/${grace.npub}/tidewater/${place}/${id}`);
      await page.getByText(`This ${what} is not offered here`).waitFor();
      await page.getByText("no longer maintains this repository.").waitFor();
      assert.equal(await page.getByRole("button", { name: "Retry now" }).count(), 0);
    }
    await expectAccessible(page);
    await page.goto(`/${grace.npub}/tidewater/releases/${ofElif.id}`);
    await page.getByText("doesn’t maintain this repository.").waitFor();
  },
};
