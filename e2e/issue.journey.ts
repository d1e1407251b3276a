import { neventEncode } from "nostr-tools/nip19";
import type { NostrEvent } from "nostr-tools/pure";
import type { Locator, Page, WebSocket } from "playwright-core";
import { DEFAULT_GIT_INDEX_RELAYS } from "../src/device/built-in-services";
import { person } from "../world/people";
import type { World } from "../world/world";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { copied, eventually, type Fixture, type Journeys, notice } from "./journey";
import { signIn } from "./sign-in";

const [ada, ben, farid, jonas] = ["ada", "ben", "farid", "jonas"].map(person) as [
  ReturnType<typeof person>,
  ReturnType<typeof person>,
  ReturnType<typeof person>,
  ReturnType<typeof person>,
];
const hedgerow = `/${ada.npub}/hedgerow`;

/** Everything that any relay holds of one kind. */
function published(world: World, kind: number): NostrEvent[] {
  const events = world.relays.flatMap((relay) => relay.stored.query([{ kinds: [kind] }]));
  return [...new Map(events.map((event) => [event.id, event])).values()];
}

function issueCalled(world: World, title: string): NostrEvent {
  const issue = published(world, 1621).find(({ tags }) => tags.some((tag) => tag[1] === title));
  assert(issue, title);
  return issue;
}

/** Noor has that much to say about an issue. So many of the remarks answer the first one. */
function remarkOn(
  world: World,
  issue: NostrEvent,
  count: number,
  { answers = 0, addition }: { answers?: number; addition?: (remark: number) => string } = {},
): void {
  const tag = (name: string, { id, kind, pubkey }: NostrEvent) => [
    [name, id, "", pubkey],
    [name === "E" ? "K" : "k", String(kind)],
    [name === "E" ? "P" : "p", pubkey],
  ];
  let first = issue;
  for (let i = 0; i < count; i++) {
    const content = `Remark ${i}. ${"It was so in Lisbon as well, and nobody there had an explanation for it. ".repeat(i % 5)}${addition?.(i) ?? ""}`;
    const remark = person("noor").sign({
      kind: 1111,
      created_at: Math.floor(Date.now() / 1000) - 6000 + i,
      content,
      tags: [...tag("E", issue), ...tag("e", i <= answers ? first : issue)],
    });
    if (i === 0) first = remark;
    for (const relay of world.relays) if (relay !== world.privateGraspServer.relay) relay.publish(remark);
  }
}

async function signedIn({ visitor }: Fixture, name: string): Promise<Page> {
  const page = await visitor({ extension: new ExtensionSigner(person(name)) });
  await signIn(page);
  return page;
}

const button = (place: Page | Locator, name: string) => place.getByRole("button", { name, exact: true });
const composer = (page: Page) => page.getByRole("textbox", { name: "Comment" });
/** The comment that says this, with its header and buttons. */
const comment = (page: Page, text: string) => page.getByRole("article").filter({ hasText: text }).last();

/** It doesn't hold the place by itself when something above changes its height. */
const AS_IN_SAFARI = "* { overflow-anchor: none !important }";

/** By how many pixels a comment moves at the most beside what somebody scrolls who reads up through thousands of them. */
function longestJump(page: Page): Promise<number> {
  return page.evaluate(async () => {
    let longest = 0;
    while (window.scrollY > 5_000) {
      const shown = document.elementFromPoint(400, 400)?.closest("article");
      const before = shown?.getBoundingClientRect().top ?? 0;
      window.scrollBy(0, -200);
      await new Promise((resolve) => setTimeout(resolve, 100));
      const moved = (shown?.getBoundingClientRect().top ?? 200) - before;
      longest = Math.max(longest, Math.abs(moved - 200));
    }
    return longest;
  });
}

async function pasteImage(field: Locator): Promise<void> {
  await field.evaluate((element) => {
    const pixel =
      "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
    const bytes = Uint8Array.from(atob(pixel), (character) => character.charCodeAt(0));
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([bytes], "gate.png", { type: "image/png" }));
    element.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  });
}

export const journeys: Journeys = {
  "two people talk on one issue: mention, picture and reference arrive, are answered, and can be taken back":
    async (fixture) => {
      const { world } = fixture;
      const issue = issueCalled(world, "Building the search index takes most of the time");
      const other = issueCalled(world, "Dates are off by one day west of Greenwich");
      const [page, bens] = await Promise.all([signedIn(fixture, "ada"), signedIn(fixture, "ben")]);
      await Promise.all([page, bens].map((each) => each.goto(`${hedgerow}/issues/${issue.id}`)));

      const field = composer(page);
      await field.click();
      await page.keyboard.type("Look, @fari");
      await page.getByRole("option", { name: /Farid/ }).click();
      await page.keyboard.type(`as in #${other.id.slice(0, 10)} `);
      await pasteImage(field);
      await eventually(async () => assert.match(await field.inputValue(), /https:\/\/.*\.png/));
      await button(page, "Comment").press("Enter");
      await comment(page, "Look,").getByText("published", { exact: true }).waitFor();
      await field.and(page.locator(":focus")).waitFor(); // for the next one

      const [sent] = published(world, 1111).filter(({ content }) => content.startsWith("Look,"));
      assert(sent);
      const tagsNamed = (name: string) => sent.tags.filter((tag) => tag[0] === name);
      assert.deepEqual(
        [tagsNamed("E"), tagsNamed("e")].map((tags) => tags.map((tag) => tag[1])),
        [[issue.id], [issue.id]],
      );
      assert(tagsNamed("p").some((tag) => tag[1] === farid.pubkey));
      assert.deepEqual(
        tagsNamed("q").map((tag) => tag[1]),
        [other.id],
      );
      assert.match(tagsNamed("imeta")[0]?.[1] ?? "", /^url https:/);
      assert(sent.content.includes(`nostr:${farid.npub}`));

      await eventually(() => bens.getByText("Look,").scrollIntoViewIfNeeded()); // it is drawn meanwhile // comments are drawn where people look
      const received = comment(bens, "Look,");
      await received.getByRole("img").first().waitFor();
      await received.getByRole("link", { name: "Dates are off by one day west of Greenwich" }).waitFor();
      await button(received, "Add reaction").click();
      await button(received, "React with 🚀").click();
      await comment(page, "Look,").getByRole("button", { name: "🚀 1" }).waitFor();
      await button(received, "Reply to comment").click();
      await bens.keyboard.type("So it is");
      await bens.keyboard.press("Control+Enter");
      await comment(page, "So it is").getByText("Ben Achterberg").waitFor();
      await received.locator("button:focus").and(button(received, "Reply to comment")).first().waitFor();
      await expectAccessible(page);

      await bens.goto(`${hedgerow}/issues/${other.id}`);
      const mention = bens.getByRole("region", { name: "Discussion that mentions this item" });
      await mention.scrollIntoViewIfNeeded();
      await button(bens, "Edit issue title").click();
      await button(bens, "Add cover note").click();
      await mention.getByRole("link", { name: "Building the search index" }).first().click();
      await bens.getByText("Where this stands:").waitFor();
      for (const name of ["Title", "Cover note"]) // what is being edited stays behind with its issue
        assert.equal(await bens.getByRole("textbox", { name }).count(), 0);

      await eventually(() => bens.getByText("Look,").scrollIntoViewIfNeeded()); // it is drawn meanwhile
      await button(received, "Reply to comment").click();
      await bens.keyboard.type("I did look");
      await button(comment(page, "Look,"), "Delete comment").click();
      await page.getByRole("alertdialog").getByRole("textbox").fill("Wrong issue");
      await button(page, "Send deletion request").click();
      for (const each of [page, bens]) await each.getByText("Look,").waitFor({ state: "hidden" });
      await eventually(async () => assert.equal(await composer(bens).last().inputValue(), "I did look"));
    },

  "what a maintainer changes on an issue shows at once to whoever looks at it; what strangers change doesn't count":
    async (fixture) => {
      const { world, visitor } = fixture;
      const issue = issueCalled(world, "Show a whole small site in the guide");
      const [page, reader] = await Promise.all([signedIn(fixture, "ada"), visitor()]);
      await Promise.all([page, reader].map((each) => each.goto(`${hedgerow}/issues/${issue.id}`)));
      const heading = reader.getByRole("heading", { level: 1 });
      await heading.getByText("Show a whole small site in the guide").waitFor();
      assert.equal(await button(reader, "Edit issue title").count(), 0);

      await button(page, "Edit issue title").click();
      await page.keyboard.press("Enter"); // nothing is changed, and the field closes
      await button(page, "Edit issue title").click();
      const change = (kind: number, by: typeof jonas, ...tags: string[][]) =>
        world.graspServers[0]?.relay.publish(by.sign({ kind, tags: [["e", issue.id, "", "root"], ...tags] }));
      change(1985, ben, ["L", "#subject"], ["l", "Show a small site", "#subject"]);
      await page.getByText("Changed meanwhile to “Show a small site”").waitFor();
      await page.getByRole("textbox", { name: "Title" }).fill("A small site, whole");
      await page.keyboard.press("Enter");
      await heading.getByText("A small site, whole").waitFor();

      const [remark] = published(world, 1111).filter(({ content }) =>
        content.startsWith("Where pictures go!"),
      );
      assert(remark);
      const about = [
        ["E", issue.id, "", issue.pubkey],
        ["e", remark.id, "", remark.pubkey],
        ["l", "resolved"],
      ];
      world.graspServers[0]?.relay.publish(jonas.sign({ kind: 1111, tags: about }));
      await reader.getByText("proposed resolving (not a maintainer)").waitFor();
      await reader.getByText("Where pictures go!").waitFor();

      change(1632, jonas);
      await reader.getByText("proposed status").waitFor();
      await reader.getByText("User is not a maintainer — status change not applied").waitFor();
      const status = reader.getByRole("complementary", { name: "About this item" }).getByText("Open");
      await status.waitFor();

      await composer(page).fill("Done, see the guide.");
      await button(page, "More comment actions").click();
      await page.getByRole("menuitem", { name: "Comment and resolve" }).click();
      await notice(page, "Comment posted and resolved").waitFor();
      await status.waitFor({ state: "hidden" });
      await reader.getByText("Done, see the guide.").waitFor();
      await expectAccessible(reader);
    },

  "an issue opened under another repository's address is judged by its own people, and leads to them": async (
    fixture,
  ) => {
    const issue = issueCalled(fixture.world, "Search finds words that only stand in links' addresses");
    const bens = published(fixture.world, 30617).find(
      ({ pubkey, tags }) => pubkey === ben.pubkey && tags.some((tag) => tag.join() === "d,hedgerow"),
    );
    assert(bens);
    const renamed = ben.sign({
      ...bens,
      created_at: Math.floor(Date.now() / 1000),
      tags: [["name", "Hedgerow 2"], ...bens.tags.filter(([name]) => name !== "name")],
    });
    for (const relay of fixture.world.relays)
      if (relay.stored.query([{ ids: [bens.id] }]).length > 0) relay.publish(renamed);
    const page = await signedIn(fixture, "grace"); // who maintains tidewater, but not hedgerow
    await page.goto(`/${person("grace").npub}/tidewater/issues/${issue.id}`);
    const status = page.getByRole("complementary", { name: "About this item" });
    await status.getByText("Resolved").waitFor();
    assert.equal(await page.getByText("status change not applied").count(), 0);
    assert.equal(await button(page, "Edit issue title").count(), 0);
    await expectAccessible(page);
    const banner = page.getByRole("alert").filter({ hasText: "This issue belongs to" });
    await banner.getByRole("link", { name: "Hedgerow 2" }).click();
    await page.waitForURL(`**${hedgerow}/issues/**`);
    await page.getByText("This issue belongs to").waitFor({ state: "hidden" });
    await status.getByText("Resolved").waitFor();
  },

  "an issue that only an index relay holds opens once the reader asks further relays": async ({
    world,
    visitor,
  }) => {
    const [index = ""] = DEFAULT_GIT_INDEX_RELAYS;
    const issue = jonas.sign({ kind: 1621, content: "Moss", tags: [["a", `30617:${ada.pubkey}:hedgerow`]] });
    const page = await visitor();
    await page.goto("/settings");
    await page.getByRole("radio", { name: /^Curated/ }).click();
    for (const { relay } of world.graspServers) relay.conduct.endOfStoredAfter = 1_000;
    await Promise.all([
      page.getByText("Fetching issue…").waitFor(),
      page.goto(`${hedgerow}/issues/${issue.id}`),
    ]);
    await page.getByRole("heading", { name: "Issue not found on repository relays" }).waitFor();
    await expectAccessible(page);
    world.relay(index).publish(issue);
    await button(page, "Try more relays").click();
    await page.getByRole("heading", { name: "Moss", level: 1 }).waitFor();

    const [pullRequest] = published(world, 1618);
    await page.goto(`${hedgerow}/issues/${pullRequest?.id}`);
    await page.getByText("This address names no issue.").waitFor();
  },

  "the short number of a list opens its issue, or says which ones begin so": async ({ world, visitor }) => {
    const issue = issueCalled(world, "Dates are off by one day west of Greenwich");
    const [pullRequest] = published(world, 1618);
    assert(pullRequest);
    const page = await visitor();
    await page.goto(`${hedgerow}/issues/${issue.id.slice(0, 8)}`);
    await page.getByRole("heading", { name: "Dates are off by one day", level: 1 }).waitFor();
    await page.waitForURL("**/issues/nevent1*");
    await page.goto(`${hedgerow}/prs/${pullRequest.id.slice(0, 8)}/files`);
    await page.waitForURL("**/prs/nevent1*/files");

    const alike = (id: string) => id.slice(0, 3) === issue.id.slice(0, 3);
    let count = 0;
    let twin: NostrEvent;
    do {
      count += 1;
      twin = jonas.sign({
        kind: 1621,
        content: "",
        tags: [
          ["a", `30617:${ada.pubkey}:hedgerow`],
          ["subject", `Twin ${count}`],
        ],
      });
    } while (!alike(twin.id));
    for (const { relay } of world.graspServers) relay.publish(twin);
    await page.goto(`${hedgerow}/issues/${issue.id.slice(0, 3)}`);
    await page.getByRole("heading", { name: `Several issues begin with ${issue.id.slice(0, 3)}` }).waitFor();
    await expectAccessible(page);
    await page
      .getByRole("main")
      .getByRole("link", { name: `Twin ${count}` })
      .click();
    await page.getByRole("heading", { name: `Twin ${count}`, level: 1 }).waitFor();
  },

  "an issue isn't called missing while its relays are away, and opens once they are back": async ({
    world,
    visitor,
  }) => {
    const issue = issueCalled(world, "Dates are off by one day west of Greenwich");
    const others = world.relays.filter(
      (relay) => !world.graspServers.some((server) => server.relay === relay),
    );
    for (const relay of others)
      relay.conduct.alterAnswer = (found) => found.filter(({ id }) => id !== issue.id);
    for (const { relay } of world.graspServers) relay.down = true;
    const page = await visitor();
    await page.goto(`${hedgerow}/issues/${issue.id}`);
    await page
      .getByRole("heading", { name: /^(No relay answered|Issue not found on the relays that answered)/ })
      .waitFor();
    await page.getByText("They are still being asked.").waitFor();
    await expectAccessible(page);
    for (const { relay } of world.graspServers) relay.down = false;
    await page
      .getByRole("heading", { name: "Dates are off by one day west of Greenwich", level: 1 })
      .waitFor();
  },

  "nobody is told that an item is open and has no comments before its relays have answered": async ({
    world,
    visitor,
  }) => {
    const issue = issueCalled(world, "Search finds words that only stand in links' addresses");
    const [pullRequest] = published(world, 1631).flatMap(({ tags }) =>
      published(world, 1618).filter(({ id }) => tags.some(([, value]) => value === id)),
    );
    assert(pullRequest);
    const own = world.graspServers.map(({ relay }) => relay);
    for (const relay of world.relays) {
      relay.conduct.alterAnswer = (found) =>
        own.includes(relay) ? [] : found.filter(({ tags }) => !tags.some(([name = ""]) => /^e$/i.test(name)));
      if (own.includes(relay)) relay.conduct.endOfStoredAfter = "never";
    }
    const page = await visitor();
    const status = page.getByRole("complementary", { name: "About this item" });
    const claims = page.getByText(/^Open$|^0 comments$|^No (comments|activity) yet/);
    for (const path of [`prs/${pullRequest.id}`, `issues/${issue.id}`]) {
      await page.goto(`${hedgerow}/${path}`);
      await page.getByText("Reading the discussion…").waitFor();
      assert.equal(await claims.count(), 0);
      await page.getByText("None of the repository's relays answered").first().waitFor();
      await status.getByText("Status unknown").waitFor();
      assert.equal(await claims.count(), 0);
      await expectAccessible(page);
    }
    for (const { conduct } of world.relays) {
      conduct.alterAnswer = undefined;
      conduct.endOfStoredAfter = 0;
    }
    await button(page, "Retry now").click();
    await status.getByText("Resolved").waitFor();
    await page.getByRole("article").nth(1).waitFor();

    const [silent] = own;
    assert(silent);
    silent.conduct.endOfStoredAfter = "never"; // as one that is down for good
    const unanswered = published(world, 1621).find(
      ({ id }) =>
        !world.relays.some((relay) => relay.stored.query([{ "#e": [id] }, { "#E": [id] }]).length > 0),
    );
    await page.goto(`${hedgerow}/issues/${unanswered?.id}`);
    await page.getByText("No comments yet").waitFor();
    await status.getByText("Open").waitFor();
  },

  "a comment on a private issue that its relay doesn't take is not lost, and nobody else hears of it": async (
    fixture,
  ) => {
    const { relay } = fixture.world.privateGraspServer;
    const [issue] = relay.stored.query([{ kinds: [1621] }]);
    assert(issue);
    const page = await signedIn(fixture, "ben");
    await page.addInitScript(() => {
      const noteLoss = (records: MutationRecord[]) => {
        for (const { removedNodes } of records)
          for (const node of removedNodes)
            if (node instanceof Element && node.querySelector("textarea"))
              document.title = "A field was taken away";
      };
      new MutationObserver(noteLoss).observe(document, { childList: true, subtree: true });
    });
    await page.goto(`/${ada.npub}/field-notes/issues/${issue.id}`);
    await composer(page).fill("The owl is back");
    await page.getByText("Private", { exact: true }).waitFor();
    assert.notEqual(await page.title(), "A field was taken away"); // also when its git servers are reached late
    assert.equal(await button(page, "Edit issue title").count(), 0); // its relay takes no new titles
    await button(page, "Zap").focus();
    await page.getByText("Zaps are read-only for private repositories").first().waitFor();
    relay.conduct.answerEvent = () => ({ accepted: false, message: "error: disk full" });
    await button(page, "Comment").click();
    await notice(page, "Failed to post comment").waitFor();
    assert.equal(await composer(page).inputValue(), "The owl is back");
    assert.equal(await page.getByRole("article").filter({ hasText: "The owl is back" }).count(), 0);

    relay.conduct.answerEvent = undefined;
    await button(page, "Retry now").click();
    await comment(page, "The owl is back").waitFor();
    await eventually(async () => assert.equal(await composer(page).inputValue(), ""));
    const others = fixture.world.relays.filter((other) => other !== relay);
    assert.deepEqual(
      others.filter((other) => other.heard("owl") || other.heard(issue.id)).map(({ name }) => name),
      [],
    );
  },

  "a link to one of many comments opens at it on a phone, and Back leads to where it was found": async ({
    world,
    visitor,
  }) => {
    const noor = person("noor");
    remarkOn(world, issueCalled(world, "Dates are off by one day west of Greenwich"), 60);
    const page = await visitor({ phone: true });
    await page.goto(`/${noor.npub}`);
    const link = page.getByRole("link", { name: /Remark 50\b/ });
    // Once these are read, nothing above the link grows or shrinks any more.
    for (const text of [
      "No repositories found.",
      "Dates are off by one day west of Greenwich",
      "Hiro Tanabe",
    ])
      await page.getByText(text).first().waitFor();
    const place = await eventually(async () => {
      await link.scrollIntoViewIfNeeded();
      const place = await page.evaluate(() => window.scrollY);
      assert(place > 400, `${place}`); // once all that was done before it is listed
      return place;
    });
    await link.click();
    const topOf = (text: string) =>
      comment(page, text).evaluate((element) => element.getBoundingClientRect().top);
    await eventually(async () => {
      const top = await topOf("Remark 50.");
      assert(top > 0 && top < 400, `${top}`);
    });
    await page.goBack();
    await eventually(async () => assert.equal(await page.evaluate(() => window.scrollY), place));

    // What opens next in this window begins at its top.
    await page.goto(hedgerow);
    const isLong = (place: number) => document.documentElement.scrollHeight > place + window.innerHeight;
    await page.waitForFunction(isLong, place);
    await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn))));
    assert.equal(await page.evaluate(() => window.scrollY), 0);
  },

  "in a long discussion, what people did far above is as they left it, and the rest can still be found":
    async (fixture) => {
      const issue = issueCalled(fixture.world, "Dates are off by one day west of Greenwich");
      remarkOn(fixture.world, issue, 200);
      const page = await signedIn(fixture, "ben");
      await page.goto(`${hedgerow}/issues/${issue.id}`);
      const [first, second] = [comment(page, "Remark 0."), comment(page, "Remark 1.")];
      await button(second, "Reply to comment").click();
      const last = comment(page, "Remark 199.");
      const topOf = (element: Locator) => element.evaluate((shown) => shown.getBoundingClientRect().top);
      await eventually(async () => {
        await page.evaluate(() => window.scrollTo(0, document.body.scrollHeight));
        assert(await last.isVisible());
      });
      const place = await eventually(async () => {
        const before = await topOf(last);
        await page.waitForTimeout(300);
        assert.equal(await topOf(last), before); // all is drawn
        return before;
      });

      await eventually(async () => assert.equal(await first.count(), 0));
      assert.equal(await page.getByText("Remark 0.").count(), 1);
      assert.equal(await second.count(), 1);
      assert.equal(await topOf(last), place);

      await page.evaluate(() => window.scrollTo(0, 0));
      await first.waitFor();
      await second.getByRole("textbox").waitFor();
    },

  "in a long discussion with pictures, people find back to their place, nothing jumps above it, and code is copied line by line":
    async ({ world, visitor }) => {
      const issue = issueCalled(world, "Dates are off by one day west of Greenwich");
      const count = 60;
      const addition = (remark: number) => {
        const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="300" height="${250 + remark}"/>`;
        const address = world.blossomServers[0]?.store(Buffer.from(picture), "image/svg+xml");
        return `\n\n![Lisbon](${address})\n\n\`\`\`\nlet day;\nlet zone;\n\`\`\``;
      };
      remarkOn(world, issue, count, { answers: 40, addition });
      const page = await visitor();
      await page.goto(`${hedgerow}/issues/${issue.id}`);
      await page.addStyleTag({ content: AS_IN_SAFARI });
      for (let remark = 0; remark < count; remark++) {
        const picture = comment(page, `Remark ${remark}.`).getByRole("img", { name: "Lisbon" });
        await picture.scrollIntoViewIfNeeded();
        await eventually(async () => assert(await picture.evaluate((img: HTMLImageElement) => img.complete)));
      }
      await eventually(async () => assert.equal(await comment(page, "Remark 1.").count(), 0)); // it is bare text again

      await page.keyboard.press("ControlOrMeta+a");
      await page.keyboard.press("ControlOrMeta+c");
      const text = await copied(page, /Remark 1\./);
      assert.equal(text.match(/^let day;\nlet zone;$/gm)?.length, count);

      const last = comment(page, `Remark ${count - 1}.`);
      const topOf = (element: Locator) => element.evaluate((shown) => shown.getBoundingClientRect().top);
      const top = await topOf(last);
      await last.getByRole("link", { name: "npub" }).first().click();
      await last.waitFor({ state: "detached" });
      await page.goBack();
      await eventually(async () => assert.equal(await topOf(last), top));

      await page.route("https://blossom*/**", async (route) => {
        await new Promise((resolve) => setTimeout(resolve, 300)); // pictures of a few comments are there too quickly
        await route.continue();
      });
      const jump = await longestJump(page);
      assert(jump <= 1, `${jump}`);
    },

  "who opens a long discussion at its end keeps their place on the way up to what was never drawn": async ({
    world,
    visitor,
  }) => {
    const issue = issueCalled(world, "Dates are off by one day west of Greenwich");
    remarkOn(world, issue, 100);
    const page = await visitor();
    await page.goto(`${hedgerow}/issues/${issue.id}`);
    await page.addStyleTag({ content: AS_IN_SAFARI });
    await page.getByText("Remark 99.").scrollIntoViewIfNeeded();
    await comment(page, "Remark 99.").waitFor();
    const jump = await longestJump(page);
    assert(jump < 22, `${jump}`); // a line
  },

  "a stranger's endless name, title, labels and text take a few lines, until somebody asks for more": async ({
    world,
    visitor,
  }) => {
    const stranger = person("nobody in particular");
    const endless = "endless".repeat(1_000);
    const profile = stranger.sign({
      kind: 0,
      content: JSON.stringify({ display_name: `\u202eseman${endless}` }),
    });
    const issue = stranger.sign({
      kind: 1621,
      content: `${"A line.\n\n".repeat(5_000)}The end.`,
      tags: [
        ["a", `30617:${ada.pubkey}:hedgerow`],
        ["subject", `\u202etxt.exe ${endless}`],
        ...Array.from({ length: 1_000 }, (_, number) => ["t", `label ${number}`]),
      ],
    });
    for (const relay of world.relays) for (const event of [profile, issue]) relay.publish(event);
    const page = await visitor({ phone: true });
    const height = () => page.evaluate(() => document.documentElement.scrollHeight);
    await page.goto(`${hedgerow}/issues/${issue.id}`);
    await page.getByText("A line.").first().waitFor();
    await page.getByRole("heading", { name: /^txt\.exe endless/ }).waitFor(); // no hidden sign turns it around
    await page
      .getByText(/^semanendless/)
      .first()
      .waitFor();
    assert((await height()) < 20_000);
    assert.equal(await page.evaluate(() => document.documentElement.scrollWidth), 390);
    await page.getByRole("article").getByRole("button", { name: "Show the whole text" }).click();
    await page.getByText("The end.").waitFor();
  },

  "hundreds of events that a stranger mentions hold up nobody else's, and nothing of it goes on behind the page":
    async ({ world, visitor }) => {
      const issue = issueCalled(world, "Building the search index takes most of the time");
      const say = (by: typeof jonas, created_at: number, content: string) =>
        world.graspServers[0]?.relay.publish(
          by.sign({
            kind: 1111,
            created_at,
            content,
            tags: [
              ["E", issue.id],
              ["e", issue.id],
              ["K", "1621"],
            ],
          }),
        );
      const onlyOn = (address: `wss://${string}`, content: string) => {
        const note = ben.sign({ kind: 1, content: `Found ${content}` });
        world.relay(address).publish(note);
        return `${content}: nostr:${neventEncode({ id: note.id, relays: [address] })}`;
      };
      const ids = Array.from({ length: 300 }, (_, i) => (i + 1).toString(16).padStart(64, "0"));
      const mentions = ids.map((id, i) => {
        const address = `wss://silent-${i}.example` as const;
        world.relay(address).conduct.endOfStoredAfter = "never";
        return `nostr:${neventEncode({ id, relays: [address] })}`;
      });
      const now = Math.floor(Date.now() / 1000);
      say(ben, now - 90, onlyOn("wss://first.example", "before the flood"));
      for (const i of [0, 1, 2]) say(jonas, now - 80 + i, mentions.slice(i * 100, i * 100 + 100).join("\n"));
      say(ben, now - 50, onlyOn("wss://last.example", "after the flood"));

      const page = await visitor();
      const visits: WebSocket[] = [];
      page.on("websocket", (socket) => socket.url().includes("silent") && visits.push(socket));
      await page.goto(`${hedgerow}/issues/${issue.id}`);
      for (const text of ["before the flood", "after the flood"]) {
        await eventually(async () => {
          await page.getByText(`${text}:`).scrollIntoViewIfNeeded(); // what is drawn above may push it away again
          assert(await page.getByText(`Found ${text}`).isVisible());
        }, 20_000);
        await page.getByText("Still looking for").first().scrollIntoViewIfNeeded();
      }
      assert(visits.length > 0);
      await page.getByRole("link", { name: "Issues" }).first().click();
      await eventually(() => assert(visits.every((socket) => socket.isClosed())));
    },
};
