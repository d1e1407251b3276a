import { DEFAULT_GIT_INDEX_RELAYS } from "../src/device/built-in-services";
import { type Person, person } from "../world/people";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Journeys } from "./journey";
import { signIn } from "./sign-in";

const ada = person("ada");
const ben = person("ben");
const elif = person("elif");
const path = `/${ada.npub}/hedgerow`;

export const journeys: Journeys = {
  "the press of New Issue is answered on a slow line, and the focus goes to the title and back": async ({
    visitor,
  }) => {
    const page = await visitor({ extension: new ExtensionSigner(person("ben")) });
    await signIn(page);
    let comes = () => {};
    const form = new Promise<void>((resolve) => {
      comes = resolve;
    });
    await page.route("**/assets/new-issue-form-*.js", async (route) => {
      await form;
      await route.continue();
    });
    await page.goto(`${path}/issues`);
    const button = page.getByRole("button", { name: "New Issue" });
    await button.click();
    await page.getByRole("heading", { name: "New Issue" }).waitFor();
    await page.keyboard.type("I can't wait");
    comes();
    await page.locator("input:focus").and(page.getByLabel("Title")).waitFor();
    await page.keyboard.press("Escape");
    await page.locator("button:focus").and(button).waitFor();
  },

  "a begun issue goes along to another lead's copy of the repository, and can be copied once that is deleted":
    async ({ world, visitor }) => {
      const [index = ""] = DEFAULT_GIT_INDEX_RELAYS;
      const now = Math.floor(Date.now() / 1000);
      const announce = (lead: Person, created_at: number) => {
        const roles = [ada, ben].map(({ pubkey }) => [
          pubkey === lead.pubkey ? "M" : "m",
          pubkey,
          `${now - 900}`,
        ]);
        const tags = [
          ["d", "lighthouse"],
          ["relays", index],
          ...roles,
          ["maintainers", ada.pubkey, ben.pubkey],
        ];
        for (const owner of [ada, ben])
          world.relay(index).publish(owner.sign({ kind: 30617, created_at, tags }));
      };
      announce(ada, now - 900);
      const page = await visitor();
      await page.goto(`/${ada.npub}/lighthouse/issues`);
      await page.getByRole("button", { name: "New Issue" }).click();
      await page.getByLabel("Title").fill("The lamp is out");
      announce(ben, now);
      await page.waitForURL(`**/${ben.npub}/lighthouse/issues`);
      await eventually(async () =>
        assert.equal(await page.getByLabel("Title").inputValue(), "The lamp is out"),
      );

      // Who wasn't there when the lead changed need not come by the old address.
      await page.goto("/");
      announce(ada, now + 1);
      await page.goto(`/${ada.npub}/lighthouse/issues`);
      await page.getByRole("button", { name: "New Issue" }).click();
      await eventually(async () =>
        assert.equal(await page.getByLabel("Title").inputValue(), "The lamp is out"),
      );

      const tags = [["a", `30617:${ada.pubkey}:lighthouse`]];
      world.relay(index).publish(ada.sign({ kind: 5, tags }));
      const text = page.getByRole("region", { name: "What you had begun to write" }).getByRole("textbox");
      await eventually(async () => assert.equal(await text.inputValue(), "The lamp is out"));
      await page.reload();
      await eventually(async () => assert.equal(await text.inputValue(), "The lamp is out"));
    },

  "who isn't signed in can report a bug, and sign in for it or stay unknown": async ({ world, visitor }) => {
    const page = await visitor({ phone: true, extension: new ExtensionSigner(elif) });
    await page.goto(`${path}/issues`);
    const form = page.getByRole("dialog", { name: "New Issue" });
    const write = async (title: string) => {
      await page.getByRole("button", { name: "New Issue" }).click();
      await form.getByLabel("Title").fill(title);
    };
    const submit = () => form.getByRole("button", { name: "Submit issue" }).click();
    const authorOf = (title: string) =>
      eventually(async () => {
        await page.getByRole("region", { name: "Issues" }).getByRole("link", { name: title }).waitFor();
        await form.waitFor({ state: "detached" });
        const issues = world.relays.flatMap((relay) => relay.stored.query([{ kinds: [1621] }]));
        const issue = issues.find(({ tags }) => tags.some((tag) => tag[1] === title));
        assert(issue, "no relay has it");
        return issue.pubkey;
      });
    await write("The gate squeaks");
    await form.getByRole("checkbox", { name: "Anonymous" }).check();
    await submit();
    assert.notEqual(await authorOf("The gate squeaks"), elif.pubkey);

    await write("The hinge is loose");
    await submit();
    await page.getByRole("button", { name: "Sign in with Nostr" }).click();
    await page.getByRole("button", { name: "Log in with Extension" }).click();
    assert.equal(await authorOf("The hinge is loose"), elif.pubkey);
  },

  "a list isn't called empty while relays are slow to tell of its issues, and says that more may come":
    async ({ world, visitor }) => {
      for (const { conduct } of world.relays) {
        conduct.refuseRequest = (filters) => {
          // Issues are found at once, their statuses take long.
          conduct.endOfStoredAfter = filters.some((filter) => filter["#e"]) ? 2_000 : 0;
          return undefined;
        };
      }
      const page = await visitor();
      await page.addInitScript(() => {
        new MutationObserver(() => {
          const text = document.body?.textContent ?? "";
          if (/No issues|Open\s*0/.test(text)) document.documentElement.dataset.saidNone = text;
        }).observe(document, { childList: true, subtree: true, characterData: true });
      });
      await page.goto(`${path}/issues`);
      await page.getByRole("region", { name: "Issues" }).getByRole("listitem").nth(10).waitFor();
      await page.getByText("Loading…").waitFor({ state: "detached" });
      assert.equal(await page.evaluate(() => document.documentElement.dataset.saidNone), undefined);
    },

  "a list whose issues are all closed says that none is open, not that there are none": async ({
    world,
    visitor,
  }) => {
    const closings = world.relays.flatMap(({ stored }) => stored.query([{ kinds: [1632] }]));
    const closed = new Set(closings.flatMap(({ tags }) => tags.map((tag) => tag[1])));
    for (const { conduct } of world.relays)
      conduct.alterAnswer = (events) => events.filter(({ kind, id }) => kind !== 1621 || closed.has(id));
    const page = await visitor();
    await page.goto(`${path}/issues`);
    await page.getByText("No open issues", { exact: true }).waitFor();
    await page.getByRole("checkbox", { name: /^Closed/ }).click();
    await page.getByRole("region", { name: "Issues" }).getByRole("listitem").first().waitFor();
  },

  "issues are found by status, label, words, number and author": async ({ visitor }) => {
    const page = await visitor();
    await page.goto(`${path}/issues`);
    const rows = page.getByRole("region", { name: "Issues" }).getByRole("listitem");
    await rows.nth(10).waitFor();
    await expectAccessible(page);
    const search = page.getByRole("searchbox", { name: /^Search issues/ });

    await search.fill("prnt the logbok"); // mistyped
    await eventually(async () => assert.equal(await rows.count(), 1));
    const number = /#([0-9a-f]{8})/.exec(await rows.first().innerText())?.[1] ?? "";
    await page.getByRole("checkbox", { name: /^Open/ }).click();
    await page.getByRole("checkbox", { name: /^Closed/ }).click();
    await search.fill(number);
    await page.getByText("Showing 1 issue outside your current filters.").waitFor();
    await page.getByRole("button", { name: "Reset" }).click();
    await search.fill(person("ben").npub);
    await eventually(async () => assert.match(await rows.first().innerText(), /Ben Achterberg/));
    await page.getByRole("button", { name: "Reset" }).click();
    await page.getByRole("combobox", { name: "Label" }).click();
    await page.getByRole("option", { name: "question" }).click();
    await eventually(async () => assert.equal(await rows.count(), 1));
  },

  "on a phone, Back leads to where somebody was in a list of hundreds": async ({ visitor }) => {
    const page = await visitor({ phone: true });
    await page.goto(`/${person("grace").npub}/archipelago/issues`);
    await page.getByRole("checkbox", { name: /^Resolved/ }).click();
    const rows = page.getByRole("region", { name: "Issues" }).getByRole("listitem");
    await page.getByRole("checkbox", { name: /^Resolved/, checked: true }).waitFor();
    for (let i = 0; i < 15; i++) {
      await page.evaluate(() => {
        window.scrollTo(0, document.body.scrollHeight); // the next ones are drawn there
        return new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn, 50)));
      });
    }
    const title = await rows.last().getByRole("link").first().innerText();
    const link = page.getByRole("link", { name: title, exact: true });
    await link.scrollIntoViewIfNeeded();
    const place = await page.evaluate(() => window.scrollY);
    assert(place > 8_000, `${place}`);
    await link.click();
    await page.getByRole("heading", { level: 1 }).waitFor();
    await page.goBack();
    await eventually(async () => assert.equal(await page.evaluate(() => window.scrollY), place));
  },

  "a chosen order becomes the default of both lists, on every device": async ({ visitor }) => {
    const page = await visitor({ extension: new ExtensionSigner(elif) });
    await signIn(page);
    await page.goto(`${path}/issues`);
    await page.getByRole("button", { name: /^Sort issues/ }).click();
    await page.getByRole("menuitemradio", { name: "Oldest first" }).click();
    await page.getByRole("button", { name: /^Sort issues/ }).click();
    await page.getByRole("menuitem", { name: "Set default" }).click();
    await page.getByText("Saving default sort…").waitFor({ state: "detached" });

    const other = await visitor({ extension: new ExtensionSigner(elif) });
    await signIn(other);
    await other.goto(`${path}/prs`);
    await other.getByRole("button", { name: "Sort pull requests: Oldest first" }).waitFor();
  },

  "somebody files an issue, which outlives a reload half written, and others see it at once": async ({
    world,
    visitor,
  }) => {
    const reader = await visitor();
    await reader.goto(`${path}/issues`);
    const page = await visitor({ extension: new ExtensionSigner(elif) });
    await signIn(page);
    await page.goto(`${path}/issues`);
    const otherWindow = await page.context().newPage();
    await otherWindow.goto(`${path}/issues`);
    await otherWindow.getByRole("button", { name: "New Issue" }).waitFor();
    await page.getByRole("button", { name: "New Issue" }).click();
    await page.getByLabel("Title").fill("The menu forgets its place");
    await page
      .getByRole("textbox", { name: "Description" })
      .fill(`It happens with #menu entries\n${ben.npub}`);
    await page.reload();
    await page.getByRole("heading", { name: "New Issue" }).waitFor();
    await page.getByRole("button", { name: /^Cannot remove label menu/ }).waitFor();
    await expectAccessible(page);
    await page.getByLabel("Labels").fill("bug");
    await page.getByLabel("Labels").press("Control+Enter"); // takes the label along
    const row = page.getByRole("region", { name: "Issues" }).getByRole("listitem").first();
    await eventually(async () =>
      assert.match(await row.innerText(), /^The menu forgets its place\s+bug\s+menu/),
    );
    for (const other of [reader, otherWindow]) // a dialog in front of it would hide the link
      await other.getByRole("link", { name: "The menu forgets its place" }).waitFor();
    const [issue] = world.graspServers.flatMap(({ relay }) =>
      relay.stored.query([{ kinds: [1621], authors: [elif.pubkey], "#p": [ben.pubkey] }]),
    );
    assert.equal(issue?.content, `It happens with #menu entries\nnostr:${ben.npub}`);
  },
};
