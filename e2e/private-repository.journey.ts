import { naddrEncode, neventEncode, noteEncode } from "nostr-tools/nip19";
import { encrypt, getConversationKey } from "nostr-tools/nip44";
import type { Page } from "playwright-core";
import { ciCoordinator } from "../world/ci-coordinator";
import { git } from "../world/git";
import { type Person, person } from "../world/people";
import type { World } from "../world/world";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Journeys, notice } from "./journey";
import { assertNobodyElseHeard, rememberedText, storedText, watchRequests } from "./secrecy";
import { signIn } from "./sign-in";

const [ada, ben, chioma] = [person("ada"), person("ben"), person("chioma")];
const fieldNotes = `/${ada.npub}/field-notes`;
const firstWords = "For Ada and Ben. Not secret, just not finished.";

/** Has the README mention a comment that only the private service knows. */
async function mentionComment({ privateGraspServer: { relay, git: host } }: World): Promise<void> {
  const [issue] = relay.stored.query([{ kinds: [1621] }]);
  assert(issue);
  const comment = ben.sign({ kind: 1111, content: "Bring boots", tags: [["E", issue.id]] });
  const folder = await host.repository(`${fieldNotes.slice(1)}.git`);
  const text = `They say nostr:${noteEncode(comment.id)}`;
  await git(folder, ["fast-import", "--quiet"], {
    input: `commit refs/heads/main\ncommitter Ada <ada@example.org> 1700000000 +0000\ndata 1\nx\nfrom refs/heads/main^0\nM 100644 inline README.md\ndata ${text.length}\n${text}\n`,
  });
  const main = await git(folder, ["rev-parse", "main"]);
  relay.publish(comment);
  relay.publish(
    ada.sign({
      kind: 30618,
      tags: [
        ["d", "field-notes"],
        ["refs/heads/main", main],
        ["HEAD", "ref: refs/heads/main"],
      ],
    }),
  );
}

/** Another device of his has changed the list. */
async function listPrivateRelays(world: World, page: Page, ...urls: string[]): Promise<void> {
  const storedList = () =>
    page.evaluate((key) => localStorage.getItem(key), `private_git_relay_list:${ben.pubkey}`);
  const before = await storedList();
  const list = JSON.stringify(urls.map((url) => ["g", url]));
  const content = encrypt(list, getConversationKey(ben.secretKey, ben.pubkey));
  const created_at = Math.floor(Date.now() / 1000) - urls.length;
  world.relay("wss://relay.damus.io").publish(ben.sign({ kind: 10318, content, created_at }));
  await eventually(async () => assert.notEqual(await storedList(), before));
}

async function logInWithKey(page: Page, nsec: string): Promise<void> {
  await page.getByRole("button", { name: "Secret Key" }).click();
  await page.getByLabel("Your secret key").fill(nsec);
  await page.keyboard.press("Enter");
  await page.getByRole("dialog").waitFor({ state: "hidden" });
}

export const journeys: Journeys = {
  "people are told what concerns them in private repositories before they open one, and nobody else hears":
    async ({ world, visitor }) => {
      for (const member of [ben, ada]) {
        const page = await visitor({ extension: new ExtensionSigner(member) });
        const requests = watchRequests(page);
        await signIn(page);
        await page.goto("/notifications");
        const news = page.getByRole("link", { name: "Do we tell the others about the orchids?" });
        await news.waitFor();
        await news.click();
        await page.getByText("After they have set seed.").waitFor();
        assertNobodyElseHeard(world, requests);
        await page.getByRole("button", { name: "Account menu" }).click();
        await page.getByRole("menuitem", { name: "Log out" }).click();
        await page.waitForURL((url) => url.pathname === "/");
        await eventually(async () => assert(!/orchids|set seed/.test(await storedText(page))));
      }
    },

  "who lists their private service's relay as their own gives nothing of it to the next one, whatever the device knows":
    async ({ world, visitor }) => {
      const service = world.privateGraspServer.relay.name;
      const [club, home] = ["nos.lol", "new-home.example"].map((name) => world.relay(name));
      assert(club && home);
      const created_at = Math.floor(Date.now() / 1000) - 60;
      const tags = [service, club.name].map((name) => ["r", `wss://${name}`]);
      for (const relay of world.relays) {
        relay.publish(ada.sign({ kind: 10002, created_at, tags }));
        relay.publish(ada.sign({ kind: 10318, created_at })); // as if the signer hadn't decrypted it yet
      }
      const open = ben.sign({ kind: 1621, content: "Who has my boots?", tags: [["p", ada.pubkey]] });
      club.publish(open);

      const page = await visitor({ extension: new ExtensionSigner(ada) });
      await signIn(page);
      await page.goto("/settings");
      const inboxes = page.getByRole("region", { name: "Inbox Relays" });
      await inboxes.getByText(service).waitFor();
      await inboxes.getByRole("textbox").fill(`wss://${home.name}`);
      await inboxes.getByRole("button", { name: "Add" }).click();
      await eventually(() => assert(home.stored.has(open.id))); // the newest comes last
      const brought = home.stored.query([{ kinds: [1111, 1618, 1621, 1631, 1632] }]);
      assert.deepEqual(
        brought.map(({ content }) => content),
        [open.content],
      );
    },

  "a member reads a private repository, and leaves nothing of it behind": async ({ world, visitor }) => {
    const { privateGraspServer } = world;
    const page = await visitor({ extension: new ExtensionSigner(ben) });
    await signIn(page);
    await page.goto(fieldNotes);
    await page.getByText(firstWords).waitFor();
    const issues = page.getByRole("link", { name: /^Issues/ });
    await issues.filter({ hasText: "1" }).waitFor();
    await expectAccessible(page);
    const issue = ada.sign({
      kind: 1621,
      content: "They are in seed",
      tags: [["a", `30617:${ada.pubkey}:field-notes`]],
    });
    privateGraspServer.relay.publish(issue);
    await issues.filter({ hasText: "2" }).waitFor();
    world.relay("wss://other.example");
    await listPrivateRelays(world, page, "wss://members-only.example", "wss://other.example");
    await listPrivateRelays(world, page, "wss://members-only.example");
    await page.getByRole("link", { name: "places.md", exact: true }).first().click();
    await page.getByText("An owl that doesn't mind us").waitFor();
    const historyLinks = page.getByRole("navigation", { name: "History" });
    await historyLinks.getByRole("link", { name: "Branches" }).click();
    await page.getByText("Plan the next walk").waitFor();
    await page.goBack();
    await historyLinks.getByRole("link", { name: "Commits" }).click();
    await page.getByRole("link", { name: "Plan the next walk" }).click();
    await page.getByRole("heading", { name: "Plan the next walk" }).waitFor();
    await page.getByText(/Showing \d+ changed files?/).waitFor();
    await page.getByRole("link", { name: "About", exact: true }).first().click();
    await page.getByRole("button", { name: "Share links" }).click();
    await page.getByRole("dialog").getByText("event id").waitFor();
    assert.equal(await page.getByText("njump.me").count(), 0); // no viewer outside may learn of it
    await page.keyboard.press("Escape");
    await page.evaluate(() => {
      location.hash = "owl"; // as a link within a text does
    });

    const [probe, ...reads] = privateGraspServer.git.requests;
    assert(probe && reads.length > 0);
    assert(privateGraspServer.git.requests.every((request) => request.authorization?.startsWith("Nostr ")));
    assert(!world.corsProxy.requests.some(({ url }) => url.includes("members-only")));
    assertNobodyElseHeard(world);

    const trail = ["field-notes", "members-only", "next walk", "An owl", "in seed"];
    const meanwhile = await storedText(page);
    assert(meanwhile.includes("private_git_relay_list") && meanwhile.includes("Ben Achterberg"));
    assert.deepEqual(
      trail.filter((trace) => meanwhile.includes(trace)),
      [],
    );

    await issues.click();
    await page.getByRole("button", { name: "New Issue" }).click();
    await page.getByRole("textbox", { name: /Title/ }).fill("Ask the farmer first");
    await page.keyboard.press("Escape");

    await page.getByRole("button", { name: "Account menu" }).click();
    await page.getByRole("menuitem", { name: "Log out" }).click();
    const question = page.getByRole("alertdialog");
    await question.getByText("Ask the farmer first").waitFor();
    await question.getByRole("button", { name: "Log out" }).click();
    await page.waitForURL((url) => url.pathname === "/");
    await eventually(async () => {
      const left = await storedText(page);
      assert(![...trail, "private_git_relay_list", "farmer"].some((trace) => left.includes(trace)));
    });

    // The repository's address stays: it must never be told to others.
    const contents = [firstWords, "places.md", "next walk", "An owl", "in seed"];
    await eventually(async () => {
      const remembered = await rememberedText(page);
      assert.deepEqual(
        contents.filter((secret) => remembered.includes(secret)),
        [],
      );
    });

    const requestCount = privateGraspServer.git.requests.length;
    await page.goBack();
    await page.getByText("Log in to open this private repository.").waitFor();
    await page.reload();
    await page.getByText("Log in to open this private repository.").waitFor();
    await page.getByRole("main").getByRole("button", { name: "Log in", exact: true }).click();
    await logInWithKey(page, chioma.nsec);
    await page.getByText("Log in to open this private repository.").waitFor({ state: "hidden" });
    await page.getByRole("heading", { name: /unavailable|not found/ }).waitFor();
    assert.equal(await issues.count(), 0);
    assert.equal(await page.getByText(firstWords).count(), 0);
    assert.equal(privateGraspServer.git.requests.length, requestCount);
    assertNobodyElseHeard(world);
  },

  "no road to a private repository tells others of it, nor one account's service of the next account":
    async ({ world, visitor }) => {
      await mentionComment(world);
      const { relay } = world.privateGraspServer;
      const [issue] = relay.stored.query([{ kinds: [1621] }]);
      const relays = [`wss://${relay.name}`];
      const issueLink = `/${neventEncode({ id: issue?.id ?? "", relays })}`;
      const page = await visitor({ extension: new ExtensionSigner(ben) });
      const requests = watchRequests(page);
      await signIn(page);
      for (const link of [issueLink, `/${noteEncode(issue?.id ?? "")}`]) {
        await page.goto(link);
        await page.waitForURL(/\/members-only.example\/field-notes\/issues\//);
        await page.getByText("Private", { exact: true }).waitFor();
      }

      await page.goto(fieldNotes);
      await page.waitForURL(/\/members-only.example\/field-notes$/); // as others should get it
      const mention = page.getByRole("link", { name: "Bring boots" });
      const [tab] = await Promise.all([
        page.context().waitForEvent("page"),
        mention.click({ modifiers: ["Control"] }),
      ]);
      await tab.waitForURL(/\/field-notes\/issues\//);
      await tab.getByText("Private", { exact: true }).waitFor();
      await tab.getByRole("article").getByText("Bring boots").waitFor();
      await tab.getByText("Not a day earlier").waitFor();
      const [pullRequest] = relay.stored.query([{ kinds: [1618] }]);
      await tab.goto(`${fieldNotes}/prs/${pullRequest?.id}`);
      await tab.getByText("it was the wrong one").waitFor();
      await tab.getByRole("link", { name: /^Files Changed/ }).click();
      await tab.getByRole("region", { name: "packing.md" }).waitFor();
      await tab.evaluate((path) => {
        history.pushState({}, "", path); // as a link to it with a mistyped repository does
        dispatchEvent(new PopStateEvent("popstate"));
      }, `/${ada.npub}/hedgerow/prs/${pullRequest?.id}`);
      await tab.getByRole("alert").filter({ hasText: "This PR belongs to" }).getByRole("link").click();
      await tab.getByText("it was the wrong one").waitFor();

      await tab.addInitScript(() => {
        const decrypt = crypto.subtle.decrypt.bind(crypto.subtle);
        crypto.subtle.decrypt = async (...request) => {
          await new Promise((resolve) => setTimeout(resolve, 1500)); // a cold phone
          return decrypt(...request);
        };
      });
      await tab.goto(fieldNotes);
      await tab.getByText("Private", { exact: true }).waitFor();
      await tab.close();

      await page.getByRole("button", { name: "Account menu" }).click();
      await page.getByRole("menuitem", { name: "Add another account" }).click();
      await logInWithKey(page, chioma.nsec);
      await page.waitForURL((url) => url.pathname === "/");
      await page.goBack(); // to an address that names the service
      await page.getByRole("heading", { name: "Repository not found" }).waitFor();
      assert(page.url().includes(relay.name) && !relay.heard(chioma.pubkey));

      const stranger = await visitor();
      const strangersRequests = watchRequests(stranger);
      const strangerAt = async (path: string) => {
        await stranger.goto(path);
        await stranger.getByText("Log in to open a repository on a private Git service.").waitFor();
      };
      await strangerAt(
        `/${naddrEncode({ kind: 30617, pubkey: ada.pubkey, identifier: "field-notes", relays })}`,
      );
      await strangerAt(issueLink);
      await stranger.getByRole("main").getByRole("button", { name: "Log in", exact: true }).click();
      await logInWithKey(stranger, ben.nsec);
      await stranger.waitForURL(/\/field-notes\/issues\//);
      assertNobodyElseHeard(world, [...requests, ...strangersRequests]);
      const stored = (await storedText(page)) + (await storedText(stranger));
      assert(!["field-notes", "members-only", "Bring boots"].some((trace) => stored.includes(trace)));
    },

  "whoever opens a private repository while the device still saves who they are is signed in there, and no relay hears of it":
    async ({ world, visitor }) => {
      const signInSlowly = async (page: Page) => {
        await page.context().addInitScript(() => {
          if (!crypto.subtle) return; // an empty page has none
          const encrypt = crypto.subtle.encrypt.bind(crypto.subtle);
          crypto.subtle.encrypt = async (...request) => {
            await new Promise((resolve) => setTimeout(resolve, 1500));
            return encrypt(...request);
          };
        });
        await page.goto("/");
        await page.getByRole("button", { name: "Log in", exact: true }).click();
      };
      const isRemembered = () => localStorage.getItem("active-account") !== "";
      const accountMenu = { name: "Account menu" };

      const page = await visitor({ extension: new ExtensionSigner(ben) });
      await signInSlowly(page);
      await page.getByRole("button", { name: "Log in with Extension" }).click();
      await page.waitForFunction(isRemembered);
      await page.goto(fieldNotes);
      await page.getByText(firstWords).waitFor();

      const keyholder = await visitor();
      await signInSlowly(keyholder);
      await keyholder.getByRole("button", { name: "Secret Key" }).click();
      await keyholder.getByLabel("Your secret key").fill(ada.nsec);
      await keyholder.keyboard.press("Enter");
      await keyholder.waitForFunction(isRemembered);
      const second = await keyholder.context().newPage();
      await second.goto(new URL(fieldNotes, keyholder.url()).href);
      await second.getByText(firstWords).waitFor();
      await keyholder.getByRole("button", accountMenu).waitFor();
      assertNobodyElseHeard(world);
    },

  "what people did in a private repository shows to its members, and no other relay is asked for it, nor will be by its links":
    async ({ world, visitor }) => {
      const page = await visitor({ extension: new ExtensionSigner(ben) });
      await signIn(page);
      for (const path of [`/${ada.npub}`, `/${ben.npub}`, "/"]) {
        await page.goto(path); // anew: nothing is known of the repository yet
        await page.locator("main a[href*=field-notes]:visible").first().waitFor();
        await page.waitForTimeout(2000); // look-ups are gathered before they leave
        assertNobodyElseHeard(world);
        const links = await page.locator("a[href*=field-notes]").evaluateAll((all) => all.map(String));
        assert(links.length > 0 && links.every((link) => link.includes("members-only.example")), `${links}`);
      }
    },

  "nobody outside hears what a maintainer writes and settles in a private repository": async ({
    world,
    visitor,
  }) => {
    const { relay } = world.privateGraspServer;
    const [pullRequest] = relay.stored.query([{ kinds: [1618] }]);
    assert(pullRequest);
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    const requests = watchRequests(page);
    const press = (name: string, options = {}) => page.getByRole("button", { name, ...options }).click();
    const write = (name: string, text: string) => page.getByRole("textbox", { name }).fill(text);

    await page.goto(`${fieldNotes}/issues`);
    await press("New Issue");
    await write("Title", "Hide the badger map");
    await page.getByRole("textbox", { name: "Description" }).pressSequentially("Could you, @Ben");
    await page.getByRole("option", { name: /Ben Achterberg/ }).click();
    await press("Submit issue");
    await page.getByRole("link", { name: "Hide the badger map" }).click();
    await write("Comment", `Like nostr:${noteEncode(pullRequest.id)}`);
    await press("More comment actions");
    await page.getByRole("menuitem", { name: "Comment and resolve" }).click();
    await notice(page, "Comment posted and resolved").waitFor();
    await press("Delete comment");
    await press("Send deletion request");
    await page.getByText("0 comments").waitFor();

    await page.goto(`${fieldNotes}/prs/${noteEncode(pullRequest.id)}/files`);
    const file = page.getByRole("region", { name: "packing.md" });
    await file.getByRole("button", { name: "packing.md" }).click();
    await file.locator("[data-line-number]").first().click();
    await file.getByRole("button", { name: "Add inline comment" }).first().click();
    await file.getByRole("textbox").fill("Two pairs of badger boots");
    await file.getByRole("button", { name: "Comment", exact: true }).click();
    await file.getByRole("textbox").waitFor({ state: "hidden" });

    for (const path of [`/${ben.npub}`, "/notifications", "/"]) {
      await page.goto(path);
      await page.waitForTimeout(2000); // look-ups are gathered before they leave
    }
    assertNobodyElseHeard(world, requests);
    assertNobodyElseHeard(world, requests, "adger");
  },

  "whoever logs out is named to nobody with what they did in a private repository, on whichever page that is":
    async ({ world, visitor }) => {
      const { relay } = world.privateGraspServer;
      const [issue] = relay.stored.query([{ kinds: [1621] }]);
      const [pullRequest] = relay.stored.query([{ kinds: [1618] }]);
      assert(issue && pullRequest);
      for (const { id, kind } of [issue, pullRequest]) {
        const root = [
          ["E", id],
          ["K", `${kind}`],
        ];
        relay.publish(ben.sign({ kind: 1111, content: `So do I, ${kind}`, tags: root }));
      }
      relay.publish(ben.sign({ kind: 7, content: "+", tags: [["e", issue.id]] }));
      const page = await visitor({ extension: new ExtensionSigner(ben) });
      const requests = watchRequests(page);
      await page.goto("/");
      const places: [path: string, shown: string][] = [
        ["/", "So do I, 1618"],
        [`/${ada.npub}`, "field-notes"],
        ["/notifications", "Notifications"],
        [`${fieldNotes}/prs/${noteEncode(pullRequest.id)}`, "So do I, 1618"],
      ];
      for (const [path, shown] of places) {
        await signIn(page);
        await page.goto(`${fieldNotes}/issues`);
        await page.getByText("Private", { exact: true }).waitFor();
        await page.evaluate((address) => {
          history.pushState({}, "", address); // as a link does: what was read stays known
          dispatchEvent(new PopStateEvent("popstate"));
        }, path);
        await page.getByText(shown).first().waitFor();
        await page.getByRole("button", { name: "Account menu" }).click();
        await page.getByRole("menuitem", { name: "Log out" }).click();
        await page.getByRole("button", { name: "Log in", exact: true }).first().waitFor();
        await page.waitForTimeout(2000); // look-ups are gathered before they leave
        assertNobodyElseHeard(world, requests);
      }
    },

  "what happened in a private repository is marked as unread, and no other relay is asked for it": async ({
    world,
    visitor,
  }) => {
    const issue = ben.sign({
      kind: 1621,
      tags: [
        ["a", `30617:${ada.pubkey}:field-notes`],
        ["p", ada.pubkey],
        ["subject", "Owls at noon"],
      ],
    });
    const { relay: service } = world.privateGraspServer;
    service.publish(issue);
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    await page.goto(`${fieldNotes}/issues`);
    await page.getByText("Owls at noon").first().waitFor();
    await page.getByRole("banner").getByRole("link", { name: "Notifications" }).click();
    const row = page
      .getByRole("list", { name: "Notifications" })
      .getByRole("listitem")
      .filter({ hasText: "Owls at noon" });
    for (const mark of ["Mark as read", "Mark as unread"]) {
      await row.hover();
      await row.getByRole("button", { name: mark, exact: true }).click();
    }
    await row.getByRole("button", { name: "Mark as read", exact: true }).waitFor();
    service.down = true; // nothing is left that would tell the event for a private one
    service.dropConnections();
    await page.reload();
    await eventually(() => {
      assertNobodyElseHeard(world);
      assert(world.relay("wss://nos.lol").heard(`"since":${issue.created_at},"until":${issue.created_at}`));
    });
    await page.getByRole("button", { name: "Account menu" }).click();
    await page.getByRole("menuitem", { name: "Log out" }).click();
    await eventually(async () => assert(!(await storedText(page)).includes(issue.id)));
  },

  "a picture for a private repository goes to public media servers only if its author says so, and without its name":
    async ({ world, visitor }) => {
      const page = await visitor({ extension: new ExtensionSigner(ben) });
      await signIn(page);
      const requests = watchRequests(page);
      await page.goto(`${fieldNotes}/issues`);
      await page.getByRole("button", { name: "New Issue" }).click();
      const question = page.getByText("Attached files go to public media servers");
      const countUploads = () =>
        [...world.blossomServers.values()].reduce((count, { blobs }) => count + blobs.size, 0);
      const before = countUploads();
      const choosePicture = (text: string) =>
        page.locator("input[type=file]").setInputFiles({
          name: "owl-nest.svg",
          mimeType: "image/svg+xml",
          buffer: Buffer.from(`<svg><title>${text}</title></svg>`),
        });
      const choose = async () => {
        for (const text of ["one", "two"]) await choosePicture(text);
        await question.waitFor();
      };
      await choose();
      await page.getByRole("button", { name: "Don't attach" }).click();
      await question.waitFor({ state: "hidden" });
      assert.equal(countUploads(), before);
      await choose();
      await page.getByRole("button", { name: "Attach", exact: true }).click();
      const description = page.getByRole("textbox", { name: "Description" });
      await eventually(async () => assert.match(await description.inputValue(), /^https:.*\nhttps:/));
      await choosePicture("three"); // nobody is asked twice about one text
      await eventually(async () => assert.match(await description.inputValue(), /^(https:.*\n){2}https:/));
      assertNobodyElseHeard(world, requests);
      assertNobodyElseHeard(world, requests, "owl-nest");
    },

  "who asked for the checks of a private pull request is learnt from its own service alone": async ({
    world,
    visitor,
  }) => {
    const { relay, git: host } = world.privateGraspServer;
    const tip = await git(await host.repository(`${fieldNotes.slice(1)}.git`), ["rev-parse", "main"]);
    const publish = (author: Person, kind: number, ...tags: string[][]) => {
      const event = author.sign({ kind, tags: [["a", `30617:${ada.pubkey}:field-notes`], ...tags] });
      relay.publish(event);
      return event;
    };
    const pullRequest = publish(ben, 1618, ["c", tip], ["subject", "Pack lighter"]);
    const request = publish(ada, 9843, ["p", ciCoordinator.pubkey]);
    publish(
      ciCoordinator,
      9842,
      ["E", pullRequest.id],
      ["c", tip],
      ["conclusion", "failure"],
      ["q", request.id, "", ada.pubkey, "service-request"],
    );
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    await page.goto(`${fieldNotes}/prs/${noteEncode(pullRequest.id)}`);
    await page.getByText("Service requested").waitFor();
    assertNobodyElseHeard(world);
  },

  "a private repository stays closed to an account that its service doesn't know": async ({
    world,
    visitor,
  }) => {
    const page = await visitor({ extension: new ExtensionSigner(chioma) });
    await signIn(page);
    await page.goto(fieldNotes.replace("/field", "/members-only.example/field"));
    await page.getByText("Private repository unavailable").waitFor();
    assertNobodyElseHeard(world);
  },

  "a private repository is read from its own service or not at all": async ({ world, visitor }) => {
    world.privateGraspServer.git.conduct.allowsOtherOrigins = false;
    const page = await visitor({ extension: new ExtensionSigner(ben) });
    await signIn(page);
    await page.goto(fieldNotes);
    await page.getByText("Private Git access failed").waitFor();
    assert.deepEqual(world.corsProxy.requests, []);
    world.privateGraspServer.git.conduct.allowsOtherOrigins = true;
    await page.getByRole("button", { name: "Retry now" }).click();
    await page.getByText(firstWords).waitFor();
  },

  "a merge in a private repository reaches its own servers, and neither others nor the device": async ({
    world,
    visitor,
  }) => {
    const { relay, git: host } = world.privateGraspServer;
    const [pullRequest] = relay.stored.query([{ kinds: [1618] }]);
    assert(pullRequest);
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    await signIn(page);
    const requests = watchRequests(page);
    await page.goto(`${fieldNotes}/prs/${noteEncode(pullRequest.id)}`);
    await page.getByRole("button", { name: "Merge", exact: true }).click();
    await page.getByRole("button", { name: "Confirm merge" }).click();
    await page.getByText("PR merged into main").waitFor();
    await page.getByText("Pushed to 2/2 Grasp servers.").first().waitFor();
    const repository = await host.repository(`${fieldNotes.slice(1)}.git`);
    const merged = await git(repository, ["rev-parse", "main"]);
    assert.match(await git(repository, ["log", "-1", "main"]), /Merge #/);
    assertNobodyElseHeard(world, requests);
    const stored = await storedText(page);
    assert(!["field-notes", "members-only", merged].some((trace) => stored.includes(trace)));
  },

  "a role that is mended in a private repository is told to its own relays alone": async ({
    world,
    visitor,
  }) => {
    const { relay } = world.privateGraspServer;
    const announcement = () => {
      const filter = { kinds: [30617], authors: [ben.pubkey], "#d": ["field-notes"] };
      const [event] = relay.stored.query([filter]);
      assert(event);
      return event;
    };
    const { tags, ...current } = announcement();
    const created_at = Math.floor(Date.now() / 1000) - 60;
    relay.publish(ben.sign({ ...current, created_at, tags: [...tags, ["m", ben.pubkey, "100", "defer"]] }));
    const page = await visitor({ extension: new ExtensionSigner(ben) });
    await signIn(page);
    const requests = watchRequests(page);
    await page.goto(fieldNotes);
    await page.getByRole("button", { name: "Approve signed repair" }).click();
    await notice(page, "Repair published").waitFor();
    assert(!announcement().tags.flat().includes("defer"));
    assertNobodyElseHeard(world, requests);
    const stored = await storedText(page);
    assert(!["field-notes", "members-only"].some((trace) => stored.includes(trace)));
  },
};
