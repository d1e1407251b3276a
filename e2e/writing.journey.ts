import { readFile } from "node:fs/promises";
import { neventEncode } from "nostr-tools/nip19";
import type { Page } from "playwright-core";
import { MENTION_SEARCH_RELAY } from "../src/device/built-in-services";
import { person } from "../world/people";
import { RemoteSigner } from "../world/remote-signer";
import type { World } from "../world/world";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Journeys, notice } from "./journey";
import { storedText } from "./secrecy";
import { signIn, signInRemotely } from "./sign-in";

const hedgerow = `/${person("ada").npub}/hedgerow`;

function issueIn(world: World) {
  const issue = world.relays
    .flatMap((relay) => relay.stored.query([{ kinds: [1621] }]))
    .find(({ tags }) => tags.some(([, value]) => value?.startsWith("Pages with a colon")));
  assert(issue);
  const answers = () => {
    const events = world.relays.flatMap((relay) => relay.stored.query([{ kinds: [1111], "#e": [issue.id] }]));
    return [...new Map(events.map((event) => [event.id, event])).values()];
  };
  return { issue, path: `${hedgerow}/issues/${issue.id}`, answers };
}

/** The field at the end of the discussion. */
const fieldOf = (page: Page) => page.getByRole("textbox", { name: "Comment", exact: true }).last();
const says = (page: Page, text: string) =>
  eventually(async () => assert.equal(await fieldOf(page).inputValue(), text));
const send = (page: Page) => page.getByRole("button", { name: "Comment", exact: true }).last().click();

/** A picture. */
const dot = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
  "base64",
);

async function chooseFromMenu(page: Page, active: RegExp, item: string): Promise<void> {
  await page.getByRole("button", { name: active }).first().click();
  await page.getByRole("menuitem", { name: item }).click();
}
const logOut = (page: Page) => chooseFromMenu(page, /Ada Quill/, "Log out");

export const journeys: Journeys = {
  "half a sentence is there again after a reload, in another window, and after signing out and in": async ({
    world,
    visitor,
  }) => {
    const { path } = issueIn(world);
    const page = await visitor({ extension: new ExtensionSigner(person("ada")) });
    await signIn(page);
    await page.goto(path);
    await fieldOf(page).pressSequentially("The colon is not the onl");
    await page.reload();
    await says(page, "The colon is not the onl");

    const window = await page.context().newPage();
    await window.goto(path);
    await says(window, "The colon is not the onl");
    await fieldOf(window).press("Control+End");
    await fieldOf(window).pressSequentially("y one");
    await says(page, "The colon is not the only one");
    await window.close();

    await logOut(page);
    await says(page, "");
    await fieldOf(page).pressSequentially("A stranger's");
    await signIn(page);
    await page.goto(path);
    await says(page, "The colon is not the only one");
  },

  "who writes before signing in keeps the text until it is sent under their name": async ({
    world,
    visitor,
  }) => {
    const { path, answers } = issueIn(world);
    const signer = new ExtensionSigner(person("ada"));
    const page = await visitor({ extension: signer });
    await page.goto(path);
    await fieldOf(page).fill("Also with tabs");
    await send(page);
    signer.refuses = true;
    await page.getByRole("button", { name: "Sign in with Nostr" }).click();
    await page.getByRole("button", { name: "Log in with Extension" }).click();
    await notice(page, "Failed to post comment").waitFor();
    await says(page, "Also with tabs");

    signer.refuses = false;
    await page.getByRole("button", { name: "Retry now" }).click();
    await eventually(() => {
      const sent = answers().filter(({ content }) => content === "Also with tabs");
      assert.deepEqual(
        sent.map(({ pubkey }) => pubkey),
        [person("ada").pubkey],
      );
    });
    await says(page, "");
    await logOut(page);
    await says(page, "");
  },

  "after an issue's number the first press sends the text, and it names the issue": async ({
    world,
    visitor,
  }) => {
    const { path, answers, issue } = issueIn(world);
    const page = await visitor({ extension: new ExtensionSigner(person("ada")), phone: true });
    await signIn(page);
    await page.goto(path);
    await page.getByRole("heading", { name: /Pages with a colon/ }).waitFor();
    await fieldOf(page).pressSequentially(`The same as #${issue.id.slice(0, 8)}`);
    await page.getByRole("button", { name: "Comment", exact: true }).last().tap();
    await eventually(() =>
      assert(answers().some(({ content }) => /^The same as nostr:nevent1/.test(content))),
    );
    await says(page, "");
  },

  "what somebody has begun goes along when they sign in, and when what it is about is deleted": async ({
    world,
    visitor,
  }) => {
    const [ada, noor] = [person("ada"), person("noor")];
    const issue = noor.sign({
      kind: 1621,
      content: "It rains in",
      tags: [
        ["a", `30617:${ada.pubkey}:hedgerow`],
        ["p", ada.pubkey],
        ["subject", "The roof leaks"],
      ],
    });
    const about = (name: string) => [
      [name, issue.id, "", noor.pubkey],
      [name === "E" ? "K" : "k", "1621"],
      [name === "E" ? "P" : "p", noor.pubkey],
    ];
    const comment = noor.sign({
      kind: 1111,
      content: "Bring a bucket",
      tags: [...about("E"), ...about("e")],
    });
    const publish = (...events: (typeof issue)[]) => {
      for (const { relay } of world.graspServers) for (const event of events) relay.publish(event);
    };
    publish(issue, comment);

    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await page.goto(`${hedgerow}/issues/${issue.id}`);
    await fieldOf(page).fill("Since Monday");
    await page.getByRole("button", { name: "Log in", exact: true }).click();
    await page.getByRole("button", { name: "Log in with Extension" }).click();
    await page.getByRole("dialog").waitFor({ state: "hidden" });
    await says(page, "Since Monday");

    await page.getByRole("button", { name: "Reply to comment" }).click();
    await page.getByRole("article").getByRole("textbox", { name: "Comment" }).fill("And a mop");
    await page.goto("/about");
    publish(noor.sign({ kind: 5, tags: [["e", comment.id]] }));
    await page.goBack();
    await says(page, "Since Monday\n\nAnd a mop");

    const deletion = noor.sign({ kind: 5, tags: [["e", issue.id]] });
    publish(deletion);
    await page.getByText("Deleted", { exact: true }).first().waitFor();
    await eventually(async () => assert((await storedText(page)).includes(deletion.id)));
    await page.reload();
    await page.getByRole("heading", { name: "Issue was deleted" }).waitFor();
    const begun = page.getByRole("region", { name: "What you had begun to write" });
    assert.equal(await begun.getByRole("textbox").inputValue(), "Since Monday\n\nAnd a mop");
  },

  "who comes back to an account with a signer app signs at once, wherever the other one had signed in":
    async ({ world, visitor }) => {
      const { path, answers } = issueIn(world);
      const [ada, ben] = [person("ada"), person("ben")];
      const shared = world.relay("wss://nos.lol");
      Object.assign(shared.conduct, { admits: "any key", guardedKinds: new Set([4]) });
      const relayList = ada.sign({ kind: 10002, tags: [["r", "wss://nos.lol"]] });
      for (const relay of world.relays) relay.publish(relayList);
      const page = await visitor({ extension: new ExtensionSigner(ada) });
      await signInRemotely(page, new RemoteSigner(ben, world, ["wss://nos.lol"]));
      await chooseFromMenu(page, /Ben Achterberg/, "Add another account");
      await page.getByRole("button", { name: "Log in with Extension" }).click();
      await page.getByRole("dialog").waitFor({ state: "hidden" });
      await page.goto(path);
      const hasSignedIn = ({ text }: { text: string }) =>
        text.startsWith('["AUTH"') && text.includes(ada.pubkey);
      await eventually(() => assert(shared.frames.some(hasSignedIn)));

      await chooseFromMenu(page, /Ada Quill/, "Ben Achterberg");
      await fieldOf(page).fill("Signed on the phone");
      await send(page);
      const isSent = () => assert(answers().some(({ content }) => content === "Signed on the phone"));
      await eventually(isSent, 15_000);
    },

  "who chooses another account while their signer waits sends all of it under the first name": async ({
    world,
    visitor,
  }) => {
    const { path, issue, answers } = issueIn(world);
    const [ada, ben] = [person("ada"), person("ben")];
    const signer = new ExtensionSigner(ada);
    const page = await visitor({ extension: signer });
    await signIn(page);
    await chooseFromMenu(page, /Ada Quill/, "Add another account");
    await page.getByRole("button", { name: "Secret Key" }).click();
    await page.getByLabel("Your secret key").fill(ben.nsec);
    await page.keyboard.press("Enter");
    await page.getByRole("dialog").waitFor({ state: "hidden" });
    await chooseFromMenu(page, /Ben Achterberg/, "Ada Quill");
    await page.goto(path);

    await fieldOf(page).fill("Mended in main");
    signer.isAway = true;
    await page.getByRole("button", { name: "More comment actions" }).click();
    await page.getByRole("menuitem", { name: "Comment and resolve" }).click();
    await chooseFromMenu(page, /Ada Quill/, "Ben Achterberg");
    await fieldOf(page).pressSequentially("Is it?");
    const signersOf = (kind: number) =>
      world.relays
        .flatMap((relay) => relay.stored.query([{ kinds: [kind], "#e": [issue.id] }]))
        .map(({ pubkey }) => pubkey);
    await page.getByRole("link", { name: "Back to issues" }).click();
    await page.goBack();
    await chooseFromMenu(page, /Ben Achterberg/, "Ada Quill");
    await page.getByRole("button", { name: "Signing..." }).waitFor(); // it can't be sent twice
    await chooseFromMenu(page, /Ada Quill/, "Ben Achterberg");
    signer.isAway = false;
    await eventually(() => assert.deepEqual([...new Set(signersOf(1631))], [ada.pubkey]));
    assert.equal(answers().find(({ content }) => content === "Mended in main")?.pubkey, ada.pubkey);
    await says(page, "Is it?");

    await page.goto(`${hedgerow}/issues`);
    await chooseFromMenu(page, /Ben Achterberg/, "Ada Quill");
    const title = page.getByRole("dialog", { name: "New Issue" }).getByLabel("Title");
    await page.getByRole("button", { name: "New Issue" }).click();
    await title.fill("The gate squeaks");
    signer.isAway = true;
    await page.keyboard.press("Enter");
    await page.getByRole("button", { name: "Signing..." }).waitFor();
    await page.keyboard.press("Escape");
    await chooseFromMenu(page, /Ada Quill/, "Ben Achterberg");
    await page.getByRole("button", { name: "New Issue" }).click();
    signer.isAway = false;
    await notice(page, "Issue created").waitFor();
    await title.pressSequentially("The hinge is loose");
    assert.equal(await title.inputValue(), "The hinge is loose");
  },

  "who composes a word can't choose anybody by ending it, and a key in the wrong place isn't searched for":
    async ({ world, visitor }) => {
      const page = await visitor();
      await page.goto(issueIn(world).path);
      const field = fieldOf(page);
      await field.pressSequentially("@");
      const keyboard = await page.context().newCDPSession(page);
      await keyboard.send("Input.imeSetComposition", { text: "ada", selectionStart: 3, selectionEnd: 3 });
      await page.getByRole("option", { name: /Ada Quill/ }).waitFor();
      await page.keyboard.press("Enter");
      assert.match(await field.inputValue(), /^@ada/);

      const directory = world.relay(MENTION_SEARCH_RELAY);
      await field.fill(`@${person("ada").nsec.slice(0, 45)}`);
      await page.waitForTimeout(500); // relays are asked once nobody has typed for a moment
      await field.fill("@farid");
      await eventually(() => assert(directory.heard("farid"), "nobody is searched for"));
      assert(!directory.heard("nsec1"));
    },

  "each anonymous comment comes from somebody else": async ({ world, visitor }) => {
    const { path, answers } = issueIn(world);
    const page = await visitor();
    await page.goto(path);
    const texts = ["Me too", "And me"];
    for (const text of texts) {
      await fieldOf(page).fill(text);
      await page.getByRole("checkbox", { name: "Anonymous" }).last().check();
      await send(page);
      await says(page, "");
    }
    await eventually(() => {
      const sent = answers().filter(({ content }) => texts.includes(content));
      assert.equal(new Set(sent.map(({ pubkey }) => pubkey)).size, 2);
    });
  },

  "what is written anonymously leads to nobody: not by relays that it names, its connection, or the outbox":
    async ({ world, visitor }) => {
      const noor = person("noor");
      const [home, popular] = ["wss://home-of-noor.example", "wss://relay.damus.io"];
      for (const url of [home, popular])
        Object.assign(world.relay(url).conduct, { admits: "any key", guardedKinds: new Set([4]) });
      const relays = [home, popular].map((url) => ["r", url]);
      for (const relay of world.relays) relay.publish(noor.sign({ kind: 10002, tags: relays }));
      const repository = ["a", `30617:${person("ada").pubkey}:hedgerow`];
      const tags = [repository, ["subject", "The latch sticks"], ["p", noor.pubkey]];
      const passerBy = person("passer-by"); // who has no relay list
      world.relay(home).publish(passerBy.sign({ kind: 1621, content: "In the rain", tags }));

      const page = await visitor({ extension: new ExtensionSigner(noor) });
      await page.addInitScript(
        (urls) => localStorage.setItem("extraRelays", JSON.stringify(urls)),
        [home, popular],
      );
      await signIn(page);
      await page.getByRole("banner").getByRole("link", { name: "Notifications" }).click();
      await page
        .getByRole("link", { name: /The latch sticks/ })
        .first()
        .click();
      await fieldOf(page).waitFor();
      await page.getByRole("button", { name: "Account menu" }).click();
      await page.getByRole("menuitem", { name: "Log out" }).click();
      await fieldOf(page).fill("It sticks here too");
      await page.getByRole("checkbox", { name: "Anonymous" }).last().check();
      await send(page);
      await says(page, "");

      const sent = () =>
        world.relays.flatMap(({ name, frames }) => {
          const said = frames.filter(({ from }) => from === "client");
          return said
            .filter(({ text }) => text.startsWith('["EVENT"') && text.includes("It sticks here too"))
            .map(({ text, connection }) => ({
              name,
              text,
              else: said.filter((frame) => frame.connection === connection && frame.text !== text),
            }));
        });
      await eventually(() => assert(sent().some(({ name }) => popular.endsWith(name))));
      for (const { name, text, else: others } of sent()) {
        assert.deepEqual(others, []);
        assert(!home.endsWith(name), "only who reads there would write there");
        assert(!text.includes("home-of-noor"), text);
      }
      const { pubkey } = JSON.parse(sent()[0]?.text ?? "")[1];
      const asked = world.relays.flatMap(({ frames }) => frames.filter(({ from }) => from === "client"));
      assert.deepEqual(
        asked.filter(({ text }) => text.startsWith('["REQ"') && text.includes(pubkey)),
        [],
      );
      await signIn(page);
      await page.goto("/outbox");
      await page.getByText("No published events yet").waitFor();
    },

  "references are written while people type, and can be undone; a picture finds a server in the end": async ({
    world,
    visitor,
  }) => {
    const { path, answers, issue } = issueIn(world);
    const page = await visitor({ extension: new ExtensionSigner(person("ada")) });
    await signIn(page);
    await page.goto(path);
    const field = fieldOf(page);
    await field.pressSequentially("Ask  first");
    for (const _ of " first") await field.press("ArrowLeft");
    await field.pressSequentially("npub1qq");
    await says(page, "Ask nostr:npub1qq first");
    for (let i = 0; i < 2; i++) await field.press("Control+z");
    await says(page, "Ask npub1q first");

    // Another window shows the same draft, and leaves it to the one in front.
    const behind = await page.context().newPage();
    await behind.addInitScript(() => {
      document.hasFocus = () => false; // which tests would have all windows say
    });
    await behind.goto(path);
    await says(behind, "Ask npub1q first");

    await field.fill("");
    const reference = `nostr:${neventEncode({ id: issue.id, author: issue.pubkey, kind: issue.kind })}`;
    await field.pressSequentially(`As in #${issue.id.slice(0, 9)}`);
    await page.waitForTimeout(700); // somebody copies the digits from another screen
    await field.pressSequentially(`${issue.id.slice(9, 11)}:`);
    await says(page, `As in ${reference}:`);

    for (const server of world.blossomServers.values()) server.conduct.refuses = "Full";
    const choosing = page.waitForEvent("filechooser");
    await page
      .getByRole("button", { name: /^Attach image/ })
      .last()
      .click();
    await (await choosing).setFiles({ name: "dot.png", mimeType: "image/png", buffer: dot });
    await page.getByRole("alert").filter({ hasText: "Full" }).waitFor();
    for (const server of world.blossomServers.values()) server.conduct.refuses = undefined;
    await page.locator("form").getByRole("button", { name: "Retry now" }).click();
    await eventually(async () => assert.match(await field.inputValue(), /:\nhttps:.*\.png$/));
    const text = await field.inputValue();
    await field.press("Control+Enter");
    await eventually(() => {
      const tags = answers().find(({ content }) => content === text)?.tags ?? [];
      assert.equal(tags.find(([name]) => name === "imeta")?.[1], `url ${text.split("\n")[1]}`);
      assert(tags.some(([name, id]) => name === "q" && id === issue.id));
    });
  },

  "what is copied from an office program is pasted as a text, and a copied picture is attached": async ({
    world,
    visitor,
  }) => {
    const page = await visitor({ extension: new ExtensionSigner(person("ada")) });
    await signIn(page);
    await page.goto(issueIn(world).path);
    /** Tells whether the browser pastes the text. */
    const paste = (text: string, html: string) =>
      fieldOf(page).evaluate(
        (field, [bytes, text, html]) => {
          const clipboardData = new DataTransfer();
          clipboardData.setData("text/plain", text);
          clipboardData.setData("text/html", html);
          clipboardData.items.add(new File([new Uint8Array(bytes)], "image.png", { type: "image/png" }));
          return field.dispatchEvent(
            new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
          );
        },
        [[...dot], text, html] as const,
      );
    assert(await paste("Leaves\t12", "<table><td>Leaves<td>12</table>"));
    assert(
      await paste("https://a.example", "<table><td><a href=https://a.example>https://a.example</a></table>"),
    );
    assert.equal(await page.getByText("Uploading attachment…").count(), 0);
    assert(!(await paste("https://a.example/dot", '<img src="https://a.example/dot" alt="A dot">')));
    await eventually(async () => assert.match(await fieldOf(page).inputValue(), /^https:.*\.png$/));
  },

  "nobody learns from a photo where it was taken, and people are asked only before a file may tell": async ({
    world,
    visitor,
  }) => {
    const page = await visitor({ extension: new ExtensionSigner(person("ada")) });
    await signIn(page);
    await page.goto(issueIn(world).path);
    const field = fieldOf(page);
    const picker = page.locator("input[type=file]").last();
    for (const [i, name] of ["gate.jpg", "gate.png", "gate.webp"].entries()) {
      await picker.setInputFiles(`src/nostr/blossom/photos-with-notes/${name}`);
      await eventually(async () => assert.equal((await field.inputValue()).match(/https:/g)?.length, i + 1));
    }
    const video = (text: string) => ({ name: "gate.mp4", mimeType: "video/mp4", buffer: Buffer.from(text) });
    await picker.setInputFiles(video("a screen"));
    await eventually(async () => assert.match(await field.inputValue(), /\.mp4/));
    const unreadable = (bytes: Buffer) => ({ name: "gate.jpg", mimeType: "image/jpeg", buffer: bytes });
    for (const file of [
      video(`${" ".repeat(1_000_000 - 4)}+52.3731+004.8922/ Amsterdam`),
      unreadable(Buffer.from("\0\0\0\x18ftypheic, as phones rename it. Amsterdam")),
      unreadable((await readFile("src/nostr/blossom/photos-with-notes/gate.jpg")).subarray(0, 1200)),
    ]) {
      await picker.setInputFiles(file);
      await page.getByRole("alert").filter({ hasText: "may show where it was taken" }).waitFor();
      await expectAccessible(page);
      await page.getByRole("button", { name: "Don't attach" }).click();
    }

    const stored = [...world.blossomServers.values()].flatMap(({ blobs }) => [...blobs.values()]);
    assert(!stored.some(({ bytes }) => bytes.includes("Amsterdam")));
    await page.getByRole("button", { name: "Preview" }).last().click();
    const turned = page.getByRole("region", { name: "Preview" }).locator("img[src$='.jpg']");
    await eventually(async () =>
      assert.deepEqual(
        await turned.evaluate((photo: HTMLImageElement) => [photo.naturalWidth, photo.naturalHeight]),
        [16, 24],
      ),
    );
  },

  "pictures that are dropped on the field are attached": async ({ world, visitor }) => {
    const page = await visitor({ extension: new ExtensionSigner(person("ada")) });
    await signIn(page);
    await page.goto(issueIn(world).path);
    await fieldOf(page).fill("Look:");
    const dropped = await page.evaluateHandle(
      (bytes) => {
        const data = new DataTransfer();
        for (const end of [[], [0]])
          data.items.add(new File([new Uint8Array([...bytes, ...end])], "dot.png", { type: "image/png" }));
        return data;
      },
      [...dot],
    );
    const isLeftToBrowser = (type: string) =>
      fieldOf(page).evaluate(
        (field, [name, dataTransfer]) =>
          field.dispatchEvent(new DragEvent(name, { dataTransfer, bubbles: true, cancelable: true })),
        [type, dropped] as const,
      );
    assert(!(await isLeftToBrowser("dragover")));
    assert(!(await isLeftToBrowser("drop")));
    await eventually(async () =>
      assert.match(await fieldOf(page).inputValue(), /^Look:(\nhttps:.*\.png){2}$/),
    );
  },

  "what is discarded can be brought back for a while, and a page that closes meanwhile still has it": async ({
    world,
    visitor,
  }) => {
    const { path } = issueIn(world);
    const page = await visitor({ extension: new ExtensionSigner(person("ada")) });
    await signIn(page);
    await page.goto(path);
    const discard = async (window = page, button = "Discard") => {
      await window.getByRole("button", { name: button }).click();
      await notice(window, "Text discarded").waitFor();
      await window.evaluate(() => dispatchEvent(new Event("blur"))); // it stays for whoever looks elsewhere meanwhile
    };
    const undo = (window = page) => window.getByRole("button", { name: "Undo" }).click();
    await fieldOf(page).fill("An hour's work");
    await discard();
    await says(page, "");
    await undo();
    await says(page, "An hour's work");

    // Whoever wants it back in one window has it, though another one is about to forget it.
    const window = await page.context().newPage();
    await window.goto(path);
    await discard();
    await discard(window);
    await undo(window);
    await says(page, "An hour's work");
    await window.close();

    await discard();
    await says(page, "");
    await page.reload();
    await says(page, "An hour's work");
    await discard();
    await page.keyboard.press("F8"); // leads to the notice
    await page.keyboard.press("Escape");
    await notice(page, "Text discarded").waitFor({ state: "hidden" });
    assert(await fieldOf(page).evaluate((field) => field === document.activeElement));
    await page.reload();
    await says(page, "");

    await page.getByRole("button", { name: /cover note/ }).click();
    const note = page.getByRole("textbox", { name: "Cover note" });
    await note.fill("Read this first");
    await discard(page, "Cancel");
    await undo();
    assert.equal(await note.inputValue(), "Read this first");

    await page.goto(`${hedgerow}/issues`);
    await page.getByRole("button", { name: "New Issue" }).click();
    const title = page.getByRole("textbox", { name: /Title/ });
    await title.fill("It rains in");
    await discard();
    await title.waitFor({ state: "hidden" });
    await undo();
    assert.equal(await title.inputValue(), "It rains in");
  },

  "whoever discards a text with the mouse goes on in the field, also where pressed buttons aren't focused":
    async ({ world, visitor }) => {
      const page = await visitor();
      await page.addInitScript(() => {
        // As in Safari.
        addEventListener("mousedown", (event) => {
          const button = event.target instanceof Element && event.target.closest("button");
          if (!button || event.defaultPrevented) return;
          event.preventDefault();
          const around = button.parentElement?.closest("[tabindex]");
          if (around instanceof HTMLElement) around.focus();
          else if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
        });
      });
      await page.goto(issueIn(world).path);
      await fieldOf(page).pressSequentially("The first try");
      await page.getByRole("button", { name: "Discard" }).click();
      await says(page, "");
      await page.keyboard.type("The second one");
      await says(page, "The second one");
    },

  "what waits for a signer is busy in all windows, and is sent once": async ({ world, visitor }) => {
    const { path, answers } = issueIn(world);
    const signer = new ExtensionSigner(person("ada"));
    const page = await visitor({ extension: signer });
    await signIn(page);
    await page.goto(path);
    const window = await page.context().newPage();
    await window.goto(path);
    await fieldOf(page).fill("Once is enough");
    await says(window, "Once is enough");
    signer.isAway = true;
    await send(page);
    const openedLater = await page.context().newPage();
    await openedLater.goto(path);
    for (const each of [page, window, openedLater]) {
      const button = each.getByRole("button", { name: "Signing..." });
      await button.waitFor();
      assert(await button.isDisabled());
      await fieldOf(each).press("Control+Enter");
    }
    signer.isAway = false;
    for (const each of [page, window, openedLater]) await says(each, "");
    assert.equal(answers().filter(({ content }) => content === "Once is enough").length, 1);

    // A window that is closed while it waits leaves the text to the others.
    await fieldOf(page).fill("And once more");
    signer.isAway = true;
    await send(page);
    await window.getByRole("button", { name: "Signing..." }).waitFor();
    await page.close();
    await window.getByRole("button", { name: "Comment", exact: true }).last().waitFor();
    await says(window, "And once more");
    signer.isAway = false;
  },

  "whoever writes what no relay takes hears of it, and can send it again": async ({ world, visitor }) => {
    const { path, answers } = issueIn(world);
    const page = await visitor({ extension: new ExtensionSigner(person("ada")) });
    await signIn(page);
    await page.goto(path);
    for (const relay of world.relays)
      relay.conduct.answerEvent = () => ({ accepted: false, message: "blocked: not today" });
    await fieldOf(page).fill("Tabs, too");
    await send(page);
    await notice(page, "No relay took what you published").waitFor();
    await notice(
      page,
      "It stays in your outbox, where you can send it again. Why: blocked: not today",
    ).waitFor();
    for (const relay of world.relays) relay.conduct.answerEvent = undefined;
    await page.getByRole("button", { name: /^Relay delivery status: failed/ }).click();
    await page.getByRole("button", { name: "Retry relay" }).first().click();
    await eventually(() => assert(answers().some(({ content }) => content === "Tabs, too")));
  },
};
