import type { Locator, Page } from "playwright-core";
import { ciCoordinator, ciProvider } from "../world/ci-coordinator";
import { person } from "../world/people";
import { expectAccessible } from "./accessibility";
import assert from "./assert";
import { ExtensionSigner } from "./extension-signer";
import { eventually, type Journeys, notice } from "./journey";
import { storedText, watchRequests } from "./secrecy";
import { signIn } from "./sign-in";

const [ada, chioma] = [person("ada"), person("chioma")];
const hedgerow = `30617:${ada.pubkey}:hedgerow`;
const kettle = `30617:${chioma.pubkey}:kettle`;
const detailPath = (owner: string, repository: string) =>
  `/${owner}/${repository}/actions/coordinators/${ciCoordinator.npub}`;

/** Not only somewhere on the page. */
const expectInView = (part: Locator) =>
  eventually(async () => {
    const box = await part.boundingBox();
    assert(box && box.y >= 0 && box.y + box.height <= (part.page().viewportSize()?.height ?? 0));
  });

const heading = (page: Page, name: string) => page.getByRole("heading", { name: new RegExp(`^${name}`) });

export const journeys: Journeys = {
  "a maintainer asks a CI service to watch a repository, and takes it back": async ({ world, visitor }) => {
    const { relay } = world.ciCoordinator;
    const page = await visitor({ extension: new ExtensionSigner(chioma) });
    await page.goto(`/${chioma.npub}/kettle/actions/coordinators`);
    await page.getByRole("link", { name: "Open coordinator Windrow CI" }).click();
    await heading(page, "Not maintainer requested").waitFor();
    await page.getByText("Ready for this repo").waitFor();
    const request = page.getByRole("button", { name: "Request coordinator service" });
    assert.equal(await request.count(), 0); // she is a stranger until she signs in

    await signIn(page);
    await page.goto(detailPath(chioma.npub, "kettle"));
    await request.click();
    await notice(page, "Coordinator service requested").first().waitFor();
    await heading(page, "Maintainer requested").waitFor();
    await page.getByText("Watching", { exact: true }).waitFor();
    const [heard] = relay.stored.query([{ kinds: [9843], authors: [chioma.pubkey] }]);
    assert.deepEqual(
      heard?.tags.slice(0, 2).map(([name, value]) => [name, value]),
      [
        ["a", kettle],
        ["p", ciCoordinator.pubkey],
      ],
    );

    await page.getByRole("button", { name: "Stop service request" }).click();
    await heading(page, "Maintainer request stopped").waitFor();
    await page.getByText("Ready for this repo").waitFor();
    await page.getByRole("button", { name: "Request history (2)" }).click();
    await expectAccessible(page);
  },

  "only its recipient ever sees a secret": async ({ world, visitor }) => {
    const { ciCoordinator: service } = world;
    const value = "-----BEGIN KEY-----\nhunter2 hunter2\n-----END KEY-----";
    const page = await visitor({ extension: new ExtensionSigner(ada) });
    const logged: string[] = [];
    page.on("console", (message) => logged.push(message.text()));
    await signIn(page);
    const requests = watchRequests(page);
    await page.goto(detailPath(ada.npub, "hedgerow"));

    const dialog = page.getByRole("dialog", { name: "Repository secrets" });
    const send = dialog.getByRole("button", { name: "Send encrypted update" });
    await page.getByRole("button", { name: "Manage secrets" }).click();
    await dialog.getByLabel("Name", { exact: true }).fill("old_token");
    await dialog.getByLabel("Value", { exact: true }).fill('{"סוד": "hunter1"}');
    const direction = await dialog.locator(":focus").evaluate((field) => getComputedStyle(field).direction);
    assert.equal(direction, "ltr"); // code is not turned around by the words in it
    await page.keyboard.press("Escape"); // by accident: what was typed stays
    service.secretInbox.conduct.answerEvent = () => ({ accepted: false, message: "blocked: full" });
    await send.click();
    await dialog.getByText("No secret inbox accepted the update: blocked: full").first().waitFor();
    service.secretInbox.conduct.answerEvent = undefined;
    await dialog.getByRole("button", { name: "Retry now" }).click();
    await dialog.waitFor({ state: "hidden" });
    await heading(page, "Secrets in use \\(1\\)").waitFor();

    service.isSilent = true;
    await page.getByRole("button", { name: "Manage secrets" }).click();
    await dialog.getByLabel("Name", { exact: true }).fill("DEPLOY_KEY");
    await page.evaluate((text) => navigator.clipboard.writeText(text), value);
    await dialog.getByLabel("Value", { exact: true }).focus();
    await page.keyboard.press("ControlOrMeta+V");
    await dialog.getByRole("button", { name: "Remove OLD_TOKEN" }).click();
    await expectAccessible(page);
    await send.click();
    await dialog.waitFor({ state: "hidden" });
    await page.getByText("Set DEPLOY_KEY · Remove OLD_TOKEN").waitFor();

    const { created_at, ...update } = JSON.parse(service.secretUpdates[1] ?? "");
    assert.deepEqual(update, { author: ada.pubkey, set: { DEPLOY_KEY: value }, remove: ["OLD_TOKEN"] });
    assert(Math.abs(created_at - Date.now() / 1000) < 600);
    assert.deepEqual(
      world.relays.filter((relay) => relay.heard('"kind":29846')),
      [service.secretInbox],
    );
    const everything = [
      ...world.relays.flatMap(({ frames }) => frames.map(({ text }) => text)),
      ...requests,
      ...logged,
      await storedText(page),
      await page.content(),
    ];
    for (const secret of ["hunter1", "hunter2"])
      assert(!everything.some((text) => text.includes(secret)), `${secret} has got out`);
    assert(!(await storedText(page)).includes("DEPLOY_KEY"));

    service.report(hedgerow);
    await page.getByText("Set DEPLOY_KEY · Remove OLD_TOKEN").waitFor({ state: "hidden" });
    await page.getByText("DEPLOY_KEY", { exact: true }).waitFor();

    await page.getByRole("button", { name: "Manage secrets" }).click();
    await dialog.getByLabel("Value", { exact: true }).fill("hunter3");
    const otherWindow = await page.context().newPage();
    await otherWindow.goto("/about");
    await otherWindow.getByRole("button", { name: "Account menu" }).click();
    await otherWindow.getByRole("menuitem", { name: "Log out" }).click();
    await dialog.waitFor({ state: "hidden" });
  },

  "a maintainer sees whose service gets a secret, whatever it calls itself": async ({ world, visitor }) => {
    const impostor = person("somebody's machine");
    const now = Math.floor(Date.now() / 1000);
    const runners = [
      ["W", "linux"],
      ["R", "linux:x64"],
    ];
    const claims = [
      { kind: 0, content: JSON.stringify({ display_name: "Windrow CI" }) },
      {
        kind: 19843,
        tags: [
          ["M", "maintainer-request"],
          ["X", "request-required"],
          ["B", "not-required"],
          ...runners,
          ["secrets-key", "nip44-v2", person("his other key").pubkey, "wss://nos.lol"],
          ["expiration", String(now + 1700)],
        ],
      },
      {
        kind: 39844,
        tags: [
          ["d", hedgerow],
          ["a", hedgerow],
          ["s", "acting"],
          ...runners,
          ["secret", "DEPLOY_TOKEN", ada.pubkey, String(now - 86_400)],
          ["expiration", String(now + 86_000)],
        ],
      },
    ];
    for (const claim of claims)
      for (const relay of world.relays) relay.publish(impostor.sign({ created_at: now, ...claim }));
    const page = await visitor({ phone: true, extension: new ExtensionSigner(ada) });
    await signIn(page);
    const dialog = page.getByRole("dialog", { name: "Repository secrets" });
    const send = dialog.getByRole("button", { name: "Send encrypted update" });
    const warning = dialog.getByText("No maintainer has asked this service to work here.");
    await page.goto(`${detailPath(ada.npub, "hedgerow").replace(ciCoordinator.npub, impostor.npub)}`);
    await page.getByRole("button", { name: "Manage secrets" }).click();
    await dialog.getByText("The service says: from").waitFor();
    await send.scrollIntoViewIfNeeded();
    await expectInView(warning);
    await expectInView(dialog.getByText(impostor.npub));

    await page.goto(detailPath(ada.npub, "hedgerow"));
    await page.getByRole("button", { name: "Manage secrets" }).click();
    await send.scrollIntoViewIfNeeded();
    await expectInView(dialog.getByText("This goes to"));
    await warning.waitFor({ state: "hidden" });

    const stop = ada.sign({
      kind: 9844,
      created_at: now + 1,
      tags: [
        ["a", hedgerow],
        ["p", ciCoordinator.pubkey],
      ],
    });
    for (const { relay } of world.graspServers) relay.publish(stop);
    await expectInView(dialog.getByText("Maintainers no longer ask this service to work here."));
  },

  "secrets that are being typed stay while the CI service falls silent, and reach it once it is back":
    async ({ world, visitor }) => {
      const { ciCoordinator: service } = world;
      const page = await visitor({ extension: new ExtensionSigner(ada) });
      await signIn(page);
      await page.goto(detailPath(ada.npub, "hedgerow"));
      await page.getByRole("button", { name: "Manage secrets" }).click();
      const dialog = page.getByRole("dialog", { name: "Repository secrets" });
      await dialog.getByLabel("Name", { exact: true }).fill("DEPLOY_TOKEN");
      await dialog.getByLabel("Value", { exact: true }).fill("hunter2");

      service.advertise(6);
      await eventually(async () => {
        service.report(hedgerow); // any news has the page look at the clock
        await page.getByText("Offline coordinator", { exact: true }).waitFor({ timeout: 1000 });
      });
      await dialog.getByRole("button", { name: "Send encrypted update" }).click();
      await dialog
        .getByText(/secret recipient has expired/)
        .first()
        .waitFor();
      service.advertise();
      await page.getByText("Coordinator service", { exact: true }).waitFor();
      await dialog.getByRole("button", { name: "Send encrypted update" }).click();
      await dialog.waitFor({ state: "hidden" });
      await eventually(() => assert.match(service.secretUpdates[0] ?? "", /"DEPLOY_TOKEN":"hunter2"/));
    },

  "a CI service goes offline while people read about it": async ({ visitor }) => {
    const page = await visitor();
    await page.clock.install({ time: Date.now() });
    await page.goto(`/coordinator/${ciCoordinator.pubkey.toUpperCase()}`);
    await page.getByText("Live coordinator").waitFor();
    const section = (name: string) => page.getByRole("region", { name: new RegExp(`^${name}`) });
    await section("Acting now")
      .getByRole("link", { name: /hedgerow/ })
      .waitFor();
    await section("Ready to serve")
      .getByRole("link", { name: /kettle/ })
      .waitFor();
    await section("Coordinator infrastructure").getByText("Open GRASP service").waitFor();
    await expectAccessible(page);

    await page.getByRole("link", { name: "Nostr profile" }).click();
    const profileTabs = page.getByRole("navigation", { name: "Parts of the profile" });
    await profileTabs.getByRole("link", { name: "Activity" }).click();
    await profileTabs.getByRole("link", { name: "Overview" }).click();
    await heading(page, "Recent Activity").waitFor();
    await page.goto(`/${ciCoordinator.npub}`);
    await page.getByText("Live coordinator").waitFor();

    await page.clock.fastForward("31:00");
    await page.getByText("Offline coordinator").waitFor();
    await section("Previously reported")
      .getByRole("link", { name: /hedgerow/ })
      .waitFor();
    await section("Ready to serve").getByText("not currently targeting").waitFor();
  },

  "a CI service isn't called offline while no relay can tell": async ({ world, visitor }) => {
    for (const relay of world.relays) relay.down = true;
    const page = await visitor();
    await page.goto(`/coordinator/${ciCoordinator.npub}`);
    await page.getByText("this coordinator may be online all the same").waitFor();
    assert.equal(await page.getByText("Offline").count(), 0);
    assert.equal(await page.getByText("None found, but some relays could not be read.").count(), 3);
    await page.goto(`/provider/${ciCoordinator.npub}`);
    await page.getByText("this key may advertise its capabilities all the same").waitFor();
  },

  "a key that ran jobs is told apart from one that offers to": async ({ world, visitor }) => {
    const runner = person("somebody's machine");
    const job = (number: number) =>
      runner.sign({
        kind: 9841,
        created_at: Math.floor(Date.now() / 1000) - number,
        content: "",
        tags: [
          ["a", hedgerow],
          ["job", `job-${number}`],
          ["conclusion", "success"],
          ["logs", number === 0 ? "javascript:alert(1)" : `https://logs.example/${number}`],
        ],
      });
    const relay = world.relay("wss://jobs.example");
    for (let number = 0; number < 130; number++) relay.publish(job(number));
    const page = await visitor();
    await page.goto(`/provider/${runner.npub}?relay=https://no.example&relay=wss://jobs.example`);
    await page.getByText("Observed provider").waitFor();
    await page.getByText("Showing the latest 25 of 100 Job Results found.").waitFor();
    assert.equal(await page.getByRole("link", { name: "Open full job log" }).count(), 24);
    await page.getByText("No provider advertisement found").waitFor();
    await expectAccessible(page);
  },

  "who follows a maintainer finds their CI's runner seen in their network": async ({ world, visitor }) => {
    const relay = encodeURIComponent(`wss://${world.graspServers[0]?.relay.name}`);
    const page = await visitor({ extension: new ExtensionSigner(chioma) });
    await signIn(page);
    await page.goto(`/provider/${ciProvider.npub}?relay=${relay}`);
    await page.getByRole("button", { name: "Seen in your network. Open CI trust context" }).first().click();
    await page.getByText("Accepted by a coordinator seen in your network").waitFor();
  },

  "a stranger's CI service can't push a page out of shape": async ({ world, visitor }) => {
    const stranger = person("somebody's machine");
    const endless = "x".repeat(300);
    const now = Math.floor(Date.now() / 1000);
    const shared = [
      ["W", endless],
      ["R", `${endless}:${endless}`],
      ["expiration", String(now + 1700)],
    ];
    const policies = [
      ["M", "open"],
      ["X", "automatic"],
      ["software", endless, endless],
    ];
    const claim = [
      ["d", hedgerow],
      ["a", hedgerow],
      ["s", "acting"],
      ["workflow-path", endless],
    ];
    for (const relay of world.relays) {
      relay.publish(stranger.sign({ kind: 19843, created_at: now, tags: [...policies, ...shared] }));
      relay.publish(stranger.sign({ kind: 19845, created_at: now, tags: shared }));
      relay.publish(stranger.sign({ kind: 39844, created_at: now, tags: [...claim, ...shared] }));
    }
    const page = await visitor({ phone: true });
    const places = [
      [`/${ada.npub}/hedgerow/actions/coordinators/${stranger.npub}`, "Runner capabilities"],
      [`/coordinator/${stranger.npub}`, "Runner capabilities"],
      [`/provider/${stranger.npub}`, "Runner families"],
    ] as const;
    for (const [path, title] of places) {
      await page.goto(path);
      await heading(page, title).waitFor();
      assert.equal(await page.evaluate(() => document.documentElement.scrollWidth), 390, path);
    }
  },
};
